/*
 * Sends prompts with a single part through a whole chat, without asking for a reply, and checks
 * what is stored of them. The helper store turns the outcome into plain data: the parts without
 * their ids, and the number of errors that clients hear of, or the number of stored messages if
 * the prompt fails. The cases cover local files, images, pasted text, MCP resources, contents too
 * large for the context, and mentions of subagents.
 */
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { it } from "@effect/vitest"
import { Effect, Exit, Layer } from "effect"
import { expect } from "vitest"
import * as LSP from "../../lsp/lsp.ts"
import * as MCP from "../../mcp/index.ts"
import { chat, type Options } from "../../testing/chat.ts"
import type { PartInput } from "../prompt-input.ts"

const png = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg=="
const lines = Array.from({ length: 30 }, (_, index) => `line ${index + 1}`).join("\n")

const symbols = Layer.mock(LSP.Service, {
  touchFile: () => Effect.void,
  documentSymbol: () => {
    const range = { start: { line: 4, character: 0 }, end: { line: 7, character: 1 } }
    return Effect.succeed([{ name: "f", kind: 12, range, selectionRange: range }])
  },
})

const resource = (contents: ReadonlyArray<object>) =>
  Layer.mock(MCP.Service, {
    clients: () => Effect.succeed({}),
    readResource: () => Effect.succeed({ contents } as never),
  })

/** What is stored of one part of a prompt, and what clients hear of. */
const store = (part: (directory: string) => PartInput, options: Options = {}) =>
  chat({ url: "" }, { files: { "a.ts": lines, "docs/b.md": "B" }, ...options }, ({ say, directory, heard, messages }) =>
    Effect.gen(function* () {
      // The failure is caught as an Exit, so that a test can go on to see whether a failed prompt
      // has left a message behind.
      const stored = yield* Effect.exit(say("", { noReply: true, parts: [part(directory)] }))
      if (Exit.isFailure(stored)) return { stored: (yield* messages).length }
      const parts = stored.value.parts.map((each) => {
        // Ids differ from run to run and are dropped. Synthetic texts shrink to bare strings, with
        // the temporary directory replaced by DIR, so that they can be compared literally.
        const { id: _, messageID: __, sessionID: ___, ...content } = each
        return content.type === "text" && content.synthetic ? content.text.replaceAll(directory, "DIR") : content
      })
      return { parts, errors: heard("session.error").length }
    }),
  )

/** The name may end with a range of lines. */
const file =
  (name: string, mime = "text/plain") =>
  (directory: string) =>
    ({
      type: "file",
      mime,
      filename: name,
      url: `${pathToFileURL(join(directory, name.split("?")[0]!))}${name.replace(/^[^?]*/, "")}`,
    }) as const

const called = (input: object) => `Called the Read tool with the following input: ${JSON.stringify(input)}`
/**
 * Matches a numbered listing that begins with the line from and ends with the line to. The blank
 * line after the last one makes sure that nothing further was read.
 */
const range = (from: number, to: number) =>
  expect.stringMatching(new RegExp(`<content>\n${from}: line ${from}\n(.*\n)*${to}: line ${to}\n\n`))

it.live("files are read when they are attached", () =>
  Effect.gen(function* () {
    const filePath = "DIR/a.ts"
    expect(yield* store(file("a.ts?start=10&end=20"))).toEqual({
      parts: [called({ filePath, offset: 10, limit: 11 }), range(10, 20), expect.objectContaining({ type: "file" })],
      errors: 0,
    })
    expect((yield* store(file("a.ts?start=0"))).parts?.[0]).toBe(called({ filePath, offset: 1 }))

    // A single line means the symbol that begins there.
    const replacements = [[LSP.node, symbols]] as const
    const symbol = yield* store(file("a.ts?start=4&end=4"), { replacements })
    expect(symbol.parts?.[0]).toBe(called({ filePath, offset: 4, limit: 4 }))

    // The part claims to be text/plain, as file does by default. What is found on disk decides,
    // and the stored part carries the directory's type.
    const listing = yield* store(file("docs"))
    expect(listing.parts).toEqual([
      called({ filePath: "DIR/docs" }),
      expect.stringContaining("b.md"),
      expect.objectContaining({ mime: "application/x-directory" }),
    ])
  }),
)

it.live("a file that can't be read doesn't hold up the prompt", () =>
  Effect.gen(function* () {
    const { parts, errors } = yield* store(file("none"))
    // The attached part itself is not stored. The failed call and its reason take its place, and
    // clients hear of one error while the prompt goes on.
    expect(parts).toEqual([
      called({ filePath: "DIR/none" }),
      "Read tool failed to read DIR/none with the following error: File not found: DIR/none",
    ])
    expect(errors).toBe(1)
  }),
)

it.live("images come along as they are, unless somebody would have to fetch them", () =>
  Effect.gen(function* () {
    const image = { type: "file", mime: "image/png", url: `data:image/png;base64,${png}` } as const
    expect(yield* store(() => image)).toEqual({ parts: [image], errors: 0 })
    // Nothing is stored at all here: the prompt fails before its message reaches the session.
    const address = { type: "file", mime: "image/png", url: "http://127.0.0.1:1/c.png" } as const
    expect(yield* store(() => address)).toEqual({ stored: 0 })
  }),
)

it.live("a pasted text is unpacked", () =>
  Effect.gen(function* () {
    // The address is percent-encoded, so "a%20b" is stored as "a b". The pasted part is kept after
    // the text made from it.
    const pasted = { type: "file", mime: "text/plain", filename: "note", url: "data:text/plain,a%20b" } as const
    const { parts } = yield* store(() => pasted)
    expect(parts).toEqual([called({ filePath: "note" }), "a b", pasted])
  }),
)

it.live("of what is too large for the model's context, a part is stored, with word of how to read the rest", () =>
  Effect.gen(function* () {
    // A thousand lines of more than 50 characters each come to over 50,000 characters, which is
    // far beyond the 20,000 that isPart allows.
    const numbers = Array.from({ length: 1000 }, (_, index) => "1234567890".repeat(5) + index)
    const small = { files: { numbers: numbers.join("\n") }, model: { limit: { context: 32_768, output: 8192 } } }
    const isPart = (text: unknown) => {
      expect(text).toMatch(/use offset.*to continue|Read with offset/i)
      expect((text as string).length).toBeLessThan(20_000)
    }
    isPart((yield* store(file("numbers"), small)).parts?.[1])
    // Joined with encoded spaces, the same numbers form one single line, so the cut has to work
    // inside a line too and not just between lines.
    const url = `data:text/plain,${numbers.join("%20")}`
    isPart((yield* store(() => ({ type: "file", mime: "text/plain", filename: "n", url }), small)).parts?.[1])
    // Without the small limits of the model the same file comes through almost whole, which shows
    // that the model's context decides on the cut and not a fixed size.
    const [, whole] = (yield* store(file("numbers"), { ...small, model: {} })).parts!
    expect((whole as string).length).toBeGreaterThan(45_000)
  }),
)

it.live("resources of MCP servers become texts and attachments", () =>
  Effect.gen(function* () {
    const text = { value: "@r", start: 0, end: 2 }
    const source = { type: "resource", clientName: "server", uri: "r://1", text } as const
    const part = { type: "file", mime: "text/plain", filename: "r", url: "r://1", source } as const
    // The last two items carry the same bytes under different types, so the type alone decides
    // that one is attached and the other is left out with a note.
    const contents = [
      { uri: "r://1", text: "Hello" },
      { uri: "r://2", mimeType: "image/png", blob: png },
      { uri: "r://3", mimeType: "video/mp4", blob: png },
    ]
    const { parts } = yield* store(() => part, { replacements: [[MCP.node, resource(contents)]] })
    expect(parts).toEqual([
      "Reading MCP resource: r (r://1)",
      "Hello",
      "[Binary MCP resource attached: r://2 (image/png)]",
      { type: "file", mime: "image/png", filename: "r://2", url: `data:image/png;base64,${png}` },
      "[Binary MCP resource omitted: r://3 (video/mp4, 70 B) is not a supported attachment type]",
    ])
  }),
)

it.live("a subagent that the user names may run whatever the rules say", () =>
  Effect.gen(function* () {
    const mention = () => ({ type: "agent", name: "explore" }) as const
    const hint = "Use the above message and context to generate a prompt and call the task tool with subagent: explore"
    expect((yield* store(mention)).parts).toEqual([mention(), ` ${hint}`])
    // The rule forbids the task tool, so the hint gains a sentence telling the model that the user
    // has asked for this subagent. Without such a rule the sentence is missing.
    const config = { permission: { task: "deny" } } as const
    const denied = yield* store(mention, { config })
    expect(denied.parts).toEqual([mention(), ` ${hint} . Invoked by user; guaranteed to exist.`])
  }),
)

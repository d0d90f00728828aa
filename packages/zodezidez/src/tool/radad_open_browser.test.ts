/*
 * Tests the browser tool from its parts up to a whole chat. The first tables check the one form
 * that addresses are brought into and which printed text counts as evidence for a local page. The
 * next ones call the tool directly for its targets, its permission question and its failures. The
 * last test scripts a model server, because evidence comes from earlier tool results in the same
 * session, which a single call doesn't have.
 */
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { expect, onTestFinished } from "vitest"
import { chat, isStep } from "../testing/chat.ts"
import * as ModelServer from "../testing/model-server.ts"
import { toolContext, toolServices } from "../testing/tool.ts"
import { hasUrlEvidence } from "./open-browser/evidence.ts"
import { normalizeUrl } from "./open-browser/url.ts"
import { OpenBrowserTool } from "./radad_open_browser.ts"
import * as Tool from "./tool.ts"

/**
 * Builds the tool anew for each call. The default context is also made per call, so cases share
 * none.
 */
const call = (args: object, context = toolContext()) =>
  Effect.flatMap(Effect.flatMap(OpenBrowserTool, Tool.init), ({ execute }) => execute(args, context)).pipe(
    Effect.provide(toolServices),
  )

// Without a scheme, loopback and private IPv4 hosts get `http` and others `https`. 172.31 is the
// last private block of its range and 172.32 is just past it. `app.localhost` isn't in the list of
// loopback names, and port 80 disappears because it is the default of `http`.
it.each([
  [" LocalHost:5173 ", "http://localhost:5173/"],
  ["[::1]:80/a", "http://[::1]/a"],
  ["192.168.1.2", "http://192.168.1.2/"],
  ["172.31.0.1", "http://172.31.0.1/"],
  ["172.32.0.1", "https://172.32.0.1/"],
  ["app.localhost", "https://app.localhost/"],
])("reads %s as %s", (text, url) => expect(normalizeUrl(text)).toBe(url))

// Path and loopback name may differ from the target, but scheme and port may not. 51730 shows that
// the port is compared whole and not as a prefix. The colour codes inside a port must be stripped
// before matching, and two addresses joined by a semicolon must be read as two.
it.each([
  ['Local: "HTTP://127.0.0.1:5173/x"\u001b[0m', true],
  ["localhost:5173/app", true],
  ["Running at http://127.0.0.1:5173.", true],
  ["http://localhost:\u001b[1m5173\u001b[22m/", true],
  ["https://localhost:7001;http://localhost:5173", true],
  ["http://127.0.0.1:51730/", false],
  ["https://localhost:5173/", false],
  ["http://example.com:5173/app", false],
  ["", false],
])("%j is evidence for a page on port 5173: %s", (text, expected) =>
  expect(hasUrlEvidence(text, "http://localhost:5173/app")).toBe(expected),
)

it.effect.each([
  [{ project: true, url: "ftp://x" }, "*", { kind: "project" }],
  [{ url: "10.0.0.1" }, "http://10.0.0.1/", { kind: "url", url: "http://10.0.0.1/", source: "agent" }],
  [
    { url: "file:///a b.HTML#c" },
    "file:///a%20b.HTML#c",
    { kind: "static-file", filePath: "/a b.HTML", source: "agent" },
  ],
] as const)("gives a target for %j, if the user allows it", ([args, pattern, browserTarget]) =>
  Effect.gen(function* () {
    expect((yield* call(args)).metadata.browserTarget).toEqual(browserTarget)
    // Fails with what it was asked, so the message reveals both the permission and the pattern.
    const refusing = toolContext({ ask: ({ permission, patterns }) => Tool.fail(`${permission} ${patterns}`) })
    expect((yield* Effect.flip(call(args, refusing))).message).toBe(`open_browser ${pattern}`)
  }),
)

// The file case ends in `.html` only in its query; the path decides, and that is a text file.
it.effect.each([
  [{}, "URL or project is required"],
  [{ url: " " }, "URL is required"],
  [{ url: "ftp://example.com" }, "URL must use http, https, or file"],
  [{ url: "file:///a.txt?b.html" }, "File URL must point to an HTML file"],
  [{ project: false }, "invalid arguments"],
] as const)("fails for %j", ([args, message]) =>
  Effect.map(Effect.flip(call(args)), (error) => expect(error.message).toContain(message)),
)

it("opens a local address only after a command has printed it", async () => {
  const models = await ModelServer.start()
  onTestFinished(() => models.close())
  const open = { tool: "open_browser", input: { url: "localhost:5173" } }
  const print = { tool: "bash", input: { command: "echo http://127.0.0.1:5173/", description: "Serve" } }
  for (const step of [open, open, print, open, { text: "Done." }]) models.reply([step], { matches: isStep })

  const messages = await Effect.runPromise(
    chat(models, {}, ({ say, messages }) => Effect.andThen(say("Show it"), messages)),
  )
  // A refusal is a completed call with an explanation as its output, not an error, so this filter
  // keeps all three attempts.
  const results = messages
    .flatMap(({ parts }) => parts)
    .flatMap((part) =>
      part.type === "tool" && part.tool === open.tool && part.state.status === "completed" ? [part.state] : [],
    )
  const url = "http://localhost:5173/"
  expect(
    results.map(({ output, metadata }) => [output.startsWith(`Did not open ${url}.`), metadata.browserTarget]),
  ).toEqual([
    [true, undefined],
    [true, undefined],
    [false, { kind: "url", url, source: "verified" }],
  ])
})

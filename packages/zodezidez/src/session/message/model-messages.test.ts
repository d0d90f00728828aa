/*
 * Checks how `toModelMessages` turns stored messages and their parts into what is sent to a model.
 * Builders make stored questions, answers and tool calls, and a stub model selects the provider
 * package and model id that the outcome depends on. The tests go from user messages to provider
 * metadata, dropped answers, tool results and the media attached to those. Expected values are
 * mostly whole contents, so extra parts are noticed too.
 */
import { SessionID } from "@zodezidez/schema/session-id"
import type * as V1 from "@zodezidez/schema/v1/session"
import { expect, it } from "vitest"
import type * as Provider from "../../provider/provider.ts"
import { assistantMessage, partOf, userMessage } from "../../testing/session.ts"
import { type Options, toModelMessages } from "./model-messages.ts"

type Content = Parameters<typeof partOf>[1]

const question = userMessage(SessionID.make("ses_1"))
const withParts = (info: V1.Info, parts: ReadonlyArray<Content>): V1.WithParts => ({
  info,
  parts: parts.map((part) => partOf(info, part)),
})
/**
 * The cast lets the stub hold just these fields. `id` and `api.id` are set together, so a test
 * that names another id changes both.
 */
const model = (npm = "@ai-sdk/openai-compatible", id = "model") =>
  ({ providerID: "provider", id, api: { npm, id, url: "" } }) as unknown as Provider.Model
const asked = (...parts: ReadonlyArray<Content>) => withParts(question, parts)
const answered = (fields: Partial<V1.Assistant>, ...parts: ReadonlyArray<Content>) =>
  withParts(assistantMessage(question, fields), parts)

const text = (text: string, more = {}) => ({ type: "text", text, ...more }) as const
const file = (mime: string, url = "data:;base64,AAAA") => ({ type: "file", mime, filename: "a", url }) as const
const time = { start: 1, end: 2 }
/**
 * `metadata` here belongs to the part, next to the state, and is not the `metadata` inside the
 * state.
 */
const call = (state: V1.ToolState, metadata?: Record<string, unknown>) =>
  ({ type: "tool", tool: "read", callID: "call", state, metadata }) as const
/**
 * `more` is spread last, so a case can replace `time` or add attachments.
 */
const completed = (output: string, more: Partial<V1.ToolStateCompleted> = {}) =>
  call({ status: "completed", input: { a: 1 }, output, title: "", metadata: {}, time, ...more })
const attached = (mime: string) => [partOf(question, file(mime)) as V1.FilePart]

/** The result of the only tool call, and what follows it. */
const result = async (part: Content, target = model(), options: Options = {}) => {
  // Skips the assistant message with the call and takes the tool message behind it. Whatever
  // follows stays in `rest`, where media moved out of the result shows up.
  const [, tool, ...rest] = await toModelMessages([answered({}, part)], target, options)
  return [(tool!.content as ReadonlyArray<{ output: unknown }>)[0]!.output, ...rest]
}

it("sends of the user's messages what the model can read", async () => {
  // Ignored text, empty text and the plain text file leave no trace in the expected contents. The
  // message with only an agent part and the one without parts vanish as a whole.
  const messages = [
    asked(text("Hello"), text("no", { ignored: true }), text(""), file("text/plain"), file("application/pdf")),
    asked({ type: "compaction", auto: true }),
    asked({ type: "subtask", prompt: "", description: "", agent: "" }),
    asked({ type: "agent", name: "plan" }),
    asked(),
  ]
  const contents = async (options?: Options) =>
    (await toModelMessages(messages, model(), options)).map(({ content }) => content)
  const pdf = { type: "file", mediaType: "application/pdf", filename: "a", data: "data:;base64,AAAA" }
  // Compactions and subtasks have no text of their own, so a fixed sentence stands in for each.
  const rest = [[text("What did we do so far?")], [text("The following tool was executed by the user")]]
  expect(await contents()).toEqual([[text("Hello"), pdf], ...rest])
  // Without media, the PDF leaves a note with its type and name, so the model still learns that
  // something was attached.
  expect(await contents({ stripMedia: true })).toEqual([
    [text("Hello"), text("[Attached application/pdf: a]")],
    ...rest,
  ])
})

it("hands a model back what its provider added, and other models the words alone", async () => {
  const metadata = { anthropic: { signature: "s" } }
  // Each `step-start` begins a new step. The text is empty but carries metadata, which is the
  // reason it can't simply be dropped.
  const answer = answered(
    {},
    { type: "step-start" },
    { type: "reasoning", text: "Hm", metadata, time },
    text("", { metadata }),
    { type: "step-start" },
    { type: "reasoning", text: " ", time },
    call({ status: "completed", input: {}, output: "ok", title: "", metadata: {}, time }, { ...metadata, other: {} }),
  )
  const own = await toModelMessages([answer], model())
  // The two steps become two assistant messages, and the result of the tool call follows the
  // second as a message of its own.
  expect(own.map(({ role }) => role)).toEqual(["assistant", "assistant", "tool"])
  // The empty text goes out as a single space, which keeps a place for its provider options.
  expect(own[0]!.content).toEqual([
    { type: "reasoning", text: "Hm", providerOptions: metadata },
    { ...text(" "), providerOptions: metadata },
  ])
  expect(own[1]!.content).toMatchObject([{ type: "reasoning" }, { providerOptions: { ...metadata, other: {} } }])
  // The provider is the same and only the model id differs, yet that is enough to lose the
  // metadata: reasoning with words turns into ordinary text.
  const others = await toModelMessages([answer], model(undefined, "another"))
  expect(others[0]!.content).toEqual([text("Hm"), text(" ")])
  // Searches the whole output as JSON, so a signature left anywhere in it, tool messages included,
  // fails the test.
  expect(JSON.stringify(others)).not.toMatch(/signature|reasoning/)
})

it("drops answers that failed or that never got anywhere, and the thoughts of a summary", async () => {
  const aborted = { name: "MessageAbortedError", data: { message: "" } } as const
  const failed = { name: "UnknownError", data: { message: "" } } as const
  const thought = { type: "reasoning", text: "Hm", time } as const
  // An answer with another error is dropped even though it has text, while an aborted one survives
  // if it got as far as text. Reasoning alone, a bare step or an empty text isn't enough.
  const messages = [
    answered({ error: failed }, text("failed")),
    answered({ error: aborted }, { type: "step-start" }, thought),
    answered({}, { type: "step-start" }),
    answered({}, { type: "step-start" }, text("")),
    answered({ error: aborted }, text("kept")),
    answered({ summary: true }, thought, text("summed up")),
  ]
  const kept = await toModelMessages(messages, model())
  // The summary's reasoning is gone although the model is the one that gets reasoning back in the
  // test above.
  expect(kept.map(({ content }) => content)).toEqual([[text("kept")], [text("summed up")]])
})

it("gives every tool call a result", async () => {
  const failure = { status: "error", input: {}, error: "Boom", time } as const
  // Each case holds the part, the options and the expected output. Of 25 characters with a limit
  // of 10, 15 are omitted. In "ab😀c" the emoji takes two of five UTF-16 units, so a cut at 3 would
  // split it; the text ends after 2 and 3 are omitted. An interrupted call with partial output
  // gives that output as normal text, not as an error.
  const cases: ReadonlyArray<readonly [Content, Options, unknown]> = [
    [completed("done"), {}, { type: "text", value: "done" }],
    [
      call({ status: "pending", input: {}, raw: "" }),
      {},
      { type: "error-text", value: "[Tool execution was interrupted]" },
    ],
    [call(failure), {}, { type: "error-text", value: "Boom" }],
    [call({ ...failure, metadata: { interrupted: true, output: "half" } }), {}, { type: "text", value: "half" }],
    [
      completed("0123456789".repeat(2), { time: { ...time, compacted: 3 }, attachments: attached("image/png") }),
      {},
      { type: "text", value: "[Old tool result content cleared]" },
    ],
    [
      completed("0123456789abcdefghijklmno", { attachments: attached("image/png") }),
      { stripMedia: true, toolOutputMaxChars: 10 },
      { type: "text", value: "0123456789\n[Tool output truncated for compaction: omitted 15 chars]" },
    ],
    [
      completed("ab😀c"),
      { toolOutputMaxChars: 3 },
      { type: "text", value: "ab\n[Tool output truncated for compaction: omitted 3 chars]" },
    ],
  ]
  // The list has to hold the output alone, so this also shows that the images of the cleared and
  // the stripped result aren't sent in a message behind it.
  for (const [part, options, output] of cases) expect(await result(part, model(), options)).toEqual([output])
})

it("moves media out of tool results that the provider doesn't take there", async () => {
  // The last column says whether the media may stay in the result. It can depend on the media
  // type, as for xAI, or on the model id, whose capital letter does no harm here. "constructor" is
  // a name that plain objects inherit, so a lookup by package name must not take it for a known
  // entry.
  const cases = [
    ["@ai-sdk/anthropic", "claude", "application/pdf", true],
    ["@ai-sdk/xai", "grok", "image/png", true],
    ["@ai-sdk/xai", "grok", "application/pdf", false],
    ["@ai-sdk/google", "Gemini-3-pro", "image/png", true],
    ["@ai-sdk/google", "gemini-2.5-flash", "image/png", false],
    ["@ai-sdk/openai-compatible", "any", "image/png", false],
    ["constructor", "any", "image/png", false],
  ] as const
  for (const [npm, id, mime, isKept] of cases) {
    const [output, ...rest] = await result(completed("done", { attachments: attached(mime) }), model(npm, id))
    if (isKept) {
      // The data is the bare base64 text, without the `data:;base64,` that the attachment's
      // address begins with.
      expect(output).toEqual({
        type: "content",
        value: [text("done"), { type: "media", mediaType: mime, data: "AAAA" }],
      })
      // Media that stays in the result must not be sent a second time.
      expect(rest).toEqual([])
    } else {
      expect(output).toEqual({ type: "text", value: "done" })
      // The media follows in a user message, led by a sentence that tells the model where it came
      // from.
      expect(rest).toMatchObject([
        { role: "user", content: [text("Attached media from tool result:"), { type: "file", mediaType: mime }] },
      ])
    }
  }
})

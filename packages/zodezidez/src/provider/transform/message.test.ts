/*
 * Runs whole message lists through `message` and compares what comes out for different model
 * families and SDK packages. Small builders make the messages, and `model` makes the target, whose
 * id, provider, package and capabilities decide which repairs apply. The cases follow the stages
 * of the rewriting: unreadable attachments, repairs of the list, cache marks and, last, the keys
 * of provider options. Because each case passes through all stages, an expectation can also depend
 * on a stage that it isn't about.
 */
import type { ModelMessage } from "ai"
import { describe, expect, it } from "vitest"
import { model } from "../../testing/provider.ts"
import { message } from "./message.ts"

const plain = model("plain")
const claude = model("claude-sonnet-4", { providerID: "anthropic", npm: "@ai-sdk/anthropic" })
/**
 * The id alone brings in the Mistral repairs, since "codestral" is one of the family names.
 */
const mistral = model("codestral-latest")

const user = (content: ModelMessage["content"] = "hi") => ({ role: "user", content }) as ModelMessage
const assistant = (...content: ReadonlyArray<object>) => ({ role: "assistant", content }) as ModelMessage
const text = (text: string) => ({ type: "text", text })
const reasoning = (text: string, providerOptions?: object) => ({
  type: "reasoning",
  text,
  ...(providerOptions && { providerOptions }),
})
const call = (toolCallId: string) => ({ type: "tool-call", toolCallId, toolName: "read", input: {} })
/**
 * Must carry the same id as its `call`, because the id is what ties an answer to its question.
 */
const result = (toolCallId: string, value = "") =>
  ({
    role: "tool",
    content: [{ type: "tool-result", toolCallId, toolName: "read", output: { type: "text", value } }],
  }) as ModelMessage
/**
 * Gathers the ids in message order, from calls and results alike. Parts without an id add nothing,
 * so the position in the list tells which call or result an id belongs to.
 */
const ids = (messages: ReadonlyArray<ModelMessage>) =>
  messages.flatMap(({ content }) =>
    typeof content === "string" ? [] : content.flatMap((part) => Object(part).toolCallId ?? []),
  )

describe("attachments", () => {
  const unreadable = (name: string, modality: string) =>
    text(`ERROR: Cannot read ${name} (this model does not support ${modality} input). Inform the user.`)
  const empty = text("ERROR: Image file is empty or corrupted. Please provide a valid image.")
  const image = { type: "image", image: "data:image/png;base64,AAAA" }
  // Holds no data to inspect, and it passes unchanged even to a model that can't read images.
  const remote = { type: "image", image: new URL("https://host/a.png") }
  const pdf = { type: "file", data: "AAAA", mediaType: "application/pdf", filename: "a.pdf" }
  const notes = { type: "file", data: "AAAA", mediaType: "text/plain" }
  // Reads images but not PDFs, so one model serves for both the accepted and the refused
  // attachment.
  const sees = model("sees", {
    capabilities: { input: { text: true, audio: false, image: true, video: false, pdf: false } },
  })

  // An unreadable part is replaced by an error text in its place, not removed, so the model can
  // tell the user. The empty images go to a model that does read images, which shows that
  // emptiness is checked apart from support.
  it.each([
    { name: "an image", part: image, to: plain, becomes: unreadable("image", "image") },
    { name: "a PDF", part: pdf, to: sees, becomes: unreadable('"a.pdf"', "pdf") },
    { name: "an empty image", part: { type: "image", image: "data:image/png;base64," }, to: sees, becomes: empty },
    {
      name: "one that the SDK has read",
      part: { type: "file", data: "", mediaType: "image/png" },
      to: sees,
      becomes: empty,
    },
    { name: "an image that the model reads", part: image, to: sees, becomes: image },
    { name: "an address", part: remote, to: plain, becomes: remote },
    { name: "a text file", part: notes, to: plain, becomes: notes },
  ])("answers for $name", ({ part, to, becomes }) => {
    expect(message([user([part] as never)], to, {})).toEqual([user([becomes] as never)])
  })
})

it("repairs halved characters wherever there is text", () => {
  // The first half of a surrogate pair without its second, as a cut in the middle of an emoji
  // leaves it.
  const cut = "a\ud83d"
  const messages = [
    { role: "system", content: cut } as const,
    user(cut),
    assistant(text(cut), reasoning(cut), call("c")),
    result("c", cut),
    user([text("😀")] as never),
  ]
  const shaped = JSON.stringify(message(messages, plain, {}))
  // Five places hold the cut text: the system message, the user message, the text part, the
  // reasoning part and the tool result. An unrepaired half would be escaped by `JSON.stringify`
  // and not match. The whole emoji must come through intact.
  expect(shaped.match(/a\ufffd/g)).toHaveLength(5)
  expect(shaped).toContain("😀")
})

it("drops what Anthropic refuses as empty or as an answer's end, but keeps signed reasoning", () => {
  const signed = reasoning("", { anthropic: { signature: "s" } })
  const bedrock = model("claude", { npm: "@ai-sdk/amazon-bedrock" })
  // For Claude the first two messages lose their content and vanish, and the third goes as a
  // thought without an answer, signed or not. The fourth loses its empty text but keeps the signed
  // reasoning, because a call follows it.
  const messages = [
    user(""),
    assistant(reasoning(" ")),
    assistant(signed),
    assistant(signed, text(""), call("c")),
    user(),
  ]
  const [kept, last, ...rest] = message(messages, claude, {})
  // Compares contents rather than whole messages, because cache marks may have been added to the
  // messages for this model.
  expect([kept!.content, last!.content, rest]).toEqual([[signed, call("c")], "hi", []])
  // The signature is under another package's key.
  expect(message(messages, bedrock, {}).map(({ content }) => content)).toEqual([[call("c")], "hi"])
  // A thought alone is refused by most.
  expect(message(messages, plain, {}).map(({ content }) => content)).toEqual(["", [signed, text(""), call("c")], "hi"])
})

describe("tool-call ids", () => {
  // Claude's ids get an underscore for each refused character. Mistral's lose such characters and
  // become nine long: "a.b:1" shrinks to "ab1" and is filled with zeros, while "call_0123456789"
  // is cut to "call01234".
  it.each([
    { to: claude, id: "a.b:1", becomes: "a_b_1" },
    { to: mistral, id: "a.b:1", becomes: "ab1000000" },
    { to: mistral, id: "call_0123456789", becomes: "call01234" },
    { to: plain, id: "a.b:1", becomes: "a.b:1" },
  ])("$id becomes $becomes for $to.id", ({ to, id, becomes }) => {
    expect(ids(message([assistant(call(id)), result(id)], to, {}))).toEqual([becomes, becomes])
  })

  it("keep apart in nine characters, from request to request", () => {
    // Both ids shorten to "call12345", so the second needs another one. The results come in
    // reverse order, which shows that an id is matched by its value and not by its position.
    const first = [assistant(call("call_123456"), call("call_123457")), result("call_123457"), result("call_123456")]
    const [a, b, b2, a2] = ids(message(first, mistral, {}))
    expect([a, a2, b2]).toEqual(["call12345", "call12345", b])
    expect(b).toMatch(/^[a-zA-Z0-9]{9}$/)
    expect(b).not.toBe(a)
    // The next request repeats the history with one more colliding call. The id mapping is made
    // anew for each request, so the earlier ids must come out the same without any memory of the
    // first one.
    const second = [...first, assistant(call("call_123458")), result("call_123458")]
    const later = ids(message(second, mistral, {}))
    expect(later.slice(0, 4)).toEqual([a, b, b, a])
    // Six entries, but three calls: each id appears once in a call and once in its result.
    expect(new Set(later).size).toBe(3)
  })
})

it("answers the tools before a user's message for Mistral's models, and leaves their reasoning alone", () => {
  // The interleaved field would move reasoning out of the content for other models, but the
  // Mistral branch returns before that step.
  const interleaved = model("mistral-large", { capabilities: { interleaved: { field: "reasoning_content" } } })
  const messages = [assistant(reasoning("why"), call("123456789")), result("123456789"), user()]
  // The inserted "Done." stands between the tool result and the user message; everything else is
  // unchanged.
  expect(message(messages, interleaved, {})).toEqual([...messages.slice(0, 2), assistant(text("Done.")), messages[2]])
})

it("gives every DeepSeek answer a reasoning", () => {
  const thoughtful = assistant(text("so"), reasoning("why"))
  // Covers content given as a string, which must become a text part before reasoning can join it,
  // and an answer that already has reasoning and stays as it is.
  const messages = [{ role: "assistant", content: "yes" } as const, assistant(text("no")), thoughtful]
  expect(message(messages, model("DeepSeek-V3"), {})).toEqual([
    assistant(text("yes"), reasoning("")),
    assistant(text("no"), reasoning("")),
    thoughtful,
  ])
})

it("sends reasoning back in the field that the provider reads", () => {
  const interleaved = model("m", { capabilities: { interleaved: { field: "reasoning_content" } } })
  // Reasoning on both sides of the text shows that the pieces are joined in order, "a" and "b" to
  // "ab". The option `n` must survive, since the field is merged into the existing options.
  const answer = {
    ...assistant(reasoning("a"), text("x"), reasoning("b")),
    providerOptions: { openaiCompatible: { n: 1 } },
  }
  const [shaped, silent] = message([answer, assistant(text("y"))] as Array<ModelMessage>, interleaved, {})
  expect(shaped).toEqual({
    ...assistant(text("x")),
    providerOptions: { openaiCompatible: { n: 1, reasoning_content: "ab" } },
  })
  // An answer without reasoning still gets the field, as an empty string.
  expect(silent!.providerOptions).toEqual({ openaiCompatible: { reasoning_content: "" } })
})

describe("cache marks", () => {
  const system = { role: "system", content: "s" } as const
  // The copies make each message an object of its own; without them the three system entries would
  // be one and the same object.
  const messages = [system, system, system, user(), user(), user(), user([text("a"), text("b")] as never)].map(
    (message) => ({ ...message }),
  )
  // Looks at the message first and then at its last part alone, so a mark on an earlier part would
  // go unnoticed.
  const marks = (shaped: ReadonlyArray<ModelMessage>) =>
    shaped.map(({ content, providerOptions }) => {
      const part = typeof content === "string" ? undefined : Object(content.at(-1)).providerOptions
      return providerOptions?.anthropic ? "message" : part?.anthropic ? "part" : ""
    })

  // The first two system messages and the last two messages are marked. With the Anthropic package
  // the mark sits on the message; otherwise it goes on the last part, if the content has parts. A
  // `cacheControl` option of the caller's turns the marks off, as the gateway package does.
  it.each([
    { to: claude, options: {}, marked: ["message", "message", "", "", "", "message", "message"] },
    { to: model("claude-4"), options: {}, marked: ["message", "message", "", "", "", "message", "part"] },
    { to: claude, options: { cacheControl: {} }, marked: ["", "", "", "", "", "", ""] },
    { to: model("anthropic/claude-4", { npm: "@ai-sdk/gateway" }), options: {}, marked: ["", "", "", "", "", "", ""] },
    { to: plain, options: {}, marked: ["", "", "", "", "", "", ""] },
  ])("on $to.id with $options: $marked", ({ to, options, marked }) => {
    expect(marks(message(messages, to, options))).toEqual(marked)
  })
})

describe("provider options", () => {
  it.each(["@ai-sdk/google", "@ai-sdk/openai-compatible"])("move from the provider's id to the key of %s", (npm) => {
    const own = model("m", { providerID: "my-claude", npm })
    // Has entries under both keys: the one under the provider's id replaces the one already under
    // "google", and the two aren't merged.
    const part = { ...text("a"), providerOptions: { "my-claude": { a: 1 }, google: { b: 2 } } }
    const [shaped] = message([user([part] as never)], own, {})
    expect(shaped).toEqual(user([{ ...part, providerOptions: { google: { a: 1 } } }] as never))
  })

  // Without `store: true` just the `itemId` is removed; other options under the same key stay.
  it.each([
    { store: undefined, options: { openai: { kept: 1 } } },
    { store: true, options: { openai: { itemId: "i", kept: 1 } } },
  ])("refer to stored items only with store: $store", ({ store, options }) => {
    const openai = model("gpt-5", { providerID: "openai", npm: "@ai-sdk/openai" })
    const answer = assistant({ ...text("a"), providerOptions: { openai: { itemId: "i", kept: 1 } } })
    const [shaped] = message([answer], openai, { store })
    expect(shaped).toEqual(assistant({ ...text("a"), providerOptions: options }))
  })
})

/*
 * Runs the Chat Completions route against a local HTTP server and checks both directions: the body
 * that a request is lowered into, and the events that a scripted answer is read as. The server is
 * shared by the tests, so a test that reads an answer sets it before it collects. Lowering tests
 * compare the body, or the text of the refusal that comes in its place. Reading tests look at
 * events and error apart, since an error told by the provider arrives as an event, while output
 * that can't be decoded arrives as the error.
 */
import type { ServerResponse } from "node:http"
import { afterAll, expect, test } from "vitest"
import { Message } from "../schema/messages.ts"
import { LLMResponse } from "../schema/response.ts"
import { chatChunk } from "../testing/answers.ts"
import { call, failed, image, PNG_URL, pictured, tool, UPDATE, update } from "../testing/parts.ts"
import { collect, type Input, lowered, requestOn, sse, startProvider } from "../testing/provider.ts"
import { route } from "./openai-chat.ts"

const provider = await startProvider()
afterAll(provider.stop)

/**
 * The chunks are framed as one body of server-sent events, and the answer has to be set before the
 * request goes out.
 */
const read = (...chunks: ReadonlyArray<object | string>) => {
  provider.answer(sse(...chunks))
  return collect(requestOn(route, provider.url))
}
/**
 * Empty texts for id and name imitate servers that repeat those fields without a value in later
 * deltas.
 */
const toolDelta = (index: number, id: string, name: string, text: string) =>
  chatChunk({ tool_calls: [{ index, id, function: { name, arguments: text } }] })

test("pictures of tool results follow all tool messages, and system updates join the user's side", async () => {
  const picture = { type: "image_url", image_url: { url: PNG_URL } }
  const { messages } = await lowered(route, {
    system: [Message.text("a"), Message.text("b")],
    messages: [
      ...[Message.user([Message.text("Hel"), Message.text("lo")]), update],
      ...[Message.assistant([call("1"), call("2")]), pictured("1"), failed("2"), update, Message.user(image)],
    ],
  })
  // The two tool messages stay next to each other, and the picture of the first result comes
  // behind both as the user's. The second update joins that picture message, while the user's own
  // picture after it stays a message of its own.
  expect(messages).toEqual([
    { role: "system", content: "a\nb" },
    { role: "user", content: `Hello\n${UPDATE}` },
    {
      role: "assistant",
      content: null,
      tool_calls: ["1", "2"].map((id) => ({
        id,
        type: "function",
        function: { name: "read", arguments: `{"path":"${id}"}` },
      })),
    },
    { role: "tool", tool_call_id: "1", content: "x" },
    { role: "tool", tool_call_id: "2", content: '{"code":1}' },
    { role: "user", content: [picture, { type: "text", text: UPDATE }] },
    { role: "user", content: [picture] },
  ])
})

// The third column holds just the fields that a request adds to the fixed ones. An empty object
// therefore means that the input left no trace in the body.
test.each<[string, Input, object]>([
  ["a tool choice without tools is left out", { toolChoice: "none" }, {}],
  ["so is an answer that was only thought", { messages: [Message.assistant({ type: "reasoning", text: "Hm" })] }, {}],
  [
    "tools",
    { tools: [tool], toolChoice: "read" },
    {
      tools: [{ type: "function", function: { name: "read", description: "Reads", parameters: tool.inputSchema } }],
      tool_choice: { type: "function", function: { name: "read" } },
    },
  ],
  [
    "options",
    {
      generation: { maxTokens: 5, topK: 1, seed: 2 },
      providerOptions: { openai: { store: false, reasoningEffort: "low" } },
    },
    { store: false, reasoning_effort: "low", max_tokens: 5, seed: 2 },
  ],
  ["options of the wrong type", { providerOptions: { openai: { store: "false", reasoningEffort: "huge" } } }, {}],
])("body: %s", async (_, input, fields) => {
  const always = { model: "m", messages: [], stream: true, stream_options: { include_usage: true } }
  // The strict comparison also fails on a key that is present but undefined, and on extra fields,
  // so it proves that topK and the mistyped options are left out.
  expect(await lowered(route, input)).toStrictEqual({ ...always, ...fields })
})

test.each<[Input, string]>([
  [{ providerOptions: { openai: { reasoningEffort: "max" } } }, "does not support reasoning effort max"],
  [{ toolChoice: { type: "tool" } }, "tool choice requires a tool name"],
  [{ prompt: call("1") }, "user messages only support text and media content for now"],
  [
    { messages: [Message.assistant(image)] },
    "assistant messages only support text, reasoning, and tool-call content for now",
  ],
  [{ messages: [Message.system(image)] }, "system messages only support text content for now"],
])("refuses %j", async (input, message) => {
  // For a refused request, lowered gives the text of the failure in place of a body.
  expect(await lowered(route, input)).toBe(`OpenAI Chat ${message}`)
})

test("calls end in the order of their indexes, also when later deltas repeat id and name as empty texts", async () => {
  // Index 1 arrives before index 0, yet call "a" has to be emitted first. The third delta carries
  // an empty id and name, which must not overwrite "a" and "one" while its text completes {"x":1}.
  const { events } = await read(
    toolDelta(1, "b", "two", ""),
    toolDelta(0, "a", "one", '{"x"'),
    toolDelta(0, "", "", ":1}"),
    chatChunk({}, "stop"),
  )
  // Call "b" had no argument text and gets an empty object. The chunk said "stop", but the finish
  // says "tool-calls" because there were calls.
  expect(events.filter(({ type }) => type === "tool-call" || type === "finish")).toEqual([
    { type: "tool-call", id: "a", name: "one", input: { x: 1 } },
    { type: "tool-call", id: "b", name: "two", input: {} },
    { type: "finish", reason: "tool-calls" },
  ])
})

test("calls without ids get some, and a count of tokens needs no choices", async () => {
  // Null counts are read like absent ones, so the total is the 9 input tokens alone.
  const usage = { prompt_tokens: 9, completion_tokens: null, prompt_tokens_details: { cached_tokens: null } }
  const { events, error } = await read(
    toolDelta(0, "", "one", "{"),
    toolDelta(0, "", "", "}"),
    toolDelta(1, "", "two", ""),
    chatChunk({}, "tool_calls"),
    { usage },
  )
  expect(error).toBeUndefined()
  const calls = events.filter((event) => event.type === "tool-call")
  expect(calls).toMatchObject([{ name: "one", input: {} }, { name: "two" }])
  // An empty or missing id becomes undefined, which is then added to the set anyway. The size is 3
  // only if the two calls have two different ids that are not empty.
  expect(new Set(calls.map(({ id }) => id || undefined)).add(undefined).size).toBe(3)
  expect(events.at(-1)).toMatchObject({ type: "finish", usage: { inputTokens: 9, totalTokens: 9 } })
})

test("calls without an index, content as a list and thoughts under either name are read", async () => {
  // An empty id also gives an empty name, as in a delta that goes on with the call before it.
  const call = (id: string, text: unknown) => ({ id, function: { name: id && "read", arguments: text } })
  // The chunks cover thoughts under both names, where the doubled "b" may count once, and thoughts
  // inside a content list. Calls follow without indexes: "1" resumes after "2" has begun, the
  // empty id goes on with "3", "4" has an object for arguments, and "5" has JSON text that was
  // encoded twice.
  const { events } = await read(
    chatChunk({ reasoning: "a" }),
    chatChunk({ reasoning: "b", reasoning_content: "b" }),
    chatChunk({ content: [{ type: "thinking", thinking: [{ type: "text", text: "c" }] }] }),
    chatChunk({
      content: [
        { type: "text", text: "d" },
        { type: "text", text: "e" },
      ],
    }),
    chatChunk({ tool_calls: [call("1", '{"x"'), call("2", "{}")] }),
    chatChunk({ tool_calls: [call("1", ":1}")] }),
    chatChunk({ tool_calls: [call("3", "{"), call("", "}"), call("4", { x: [2] })] }),
    chatChunk({ tool_calls: [call("5", JSON.stringify('{"x":3}'))] }, "tool_calls"),
  )
  const texts = (type: string) => events.flatMap((event) => (event.type === type && "text" in event ? event.text : []))
  // The two text items of one chunk are joined into a single delta, "de".
  expect([texts("reasoning-delta"), texts("text-delta")]).toEqual([["a", "b", "c"], ["de"]])
  expect(events.flatMap((event) => (event.type === "tool-call" ? [[event.id, event.input]] : []))).toEqual([
    ["1", { x: 1 }],
    ["2", {}],
    ["3", {}],
    ["4", { x: [2] }],
    ["5", { x: 3 }],
  ])
})

test("a call's signature goes back with it", async () => {
  const signature = { extra_content: { google: { thought_signature: "S" } } }
  // The signature comes with the first delta only, so it has to survive a second one that lacks
  // it.
  const { events } = await read(
    chatChunk({ tool_calls: [{ index: 0, id: "a", function: { name: "read", arguments: "{" }, ...signature }] }),
    toolDelta(0, "", "", "}"),
    chatChunk({}, "tool_calls"),
  )
  // Makes a message of the events and lowers it again, which proves that reader and request
  // builder agree on where the signature is kept.
  const { message } = LLMResponse.fromEvents(events)!
  expect((await lowered(route, { messages: [message] })).messages).toMatchObject([
    { tool_calls: [{ id: "a", ...signature }] },
  ])
})

test("a chunk's error is told in the provider's words, and no finish follows", async () => {
  const message = "This model's maximum context length is 8192 tokens"
  // The error comes after a chunk that already gave a finish reason, so the finish that was
  // waiting has to be dropped.
  const { events, error } = await read(chatChunk({ content: "a" }, "stop"), { error: { message } })
  expect(error).toBeUndefined()
  // The first three events are the starts of step and text and the text delta. Comparing the whole
  // rest shows that nothing follows the error.
  expect(events.slice(3)).toEqual([{ type: "provider-error", message, classification: "context-overflow" }])
})

test("an error in place of the stream is told in the provider's words", async () => {
  // The indented JSON spans several lines and has no event framing, so the error must be found in
  // a plain body.
  provider.answer(JSON.stringify({ error: { message: "No such model" } }, null, 2))
  const { events, error } = await collect(requestOn(route, provider.url))
  expect([events, error]).toEqual([[{ type: "provider-error", message: "No such model" }], undefined])
})

const half = sse(chatChunk({ content: "a" }))
// The last column is the expected finish reason, and undefined means that no finish may come. The
// function writes to the response itself and destroys it once the data is written, so the reset
// comes behind a complete answer.
test.each<[string, string | ((response: ServerResponse) => unknown), string | undefined]>([
  [
    "in one piece",
    JSON.stringify({ choices: [{ index: 0, message: { content: "a" }, finish_reason: "length" }] }),
    "length",
  ],
  ["without a reason for its end", `${half}data: [DONE]\n\n`, "stop"],
  [
    "with a connection that is reset behind it",
    (response) =>
      response.write(`${sse(chatChunk({ content: "a" }, "stop"))}data: [DONE]\n\n`, () => response.destroy()),
    "stop",
  ],
  ["that only stops", half, undefined],
])("an answer %s", async (_, answer, reason) => {
  provider.answer(answer)
  const { events, error } = await collect(requestOn(route, provider.url))
  expect(error).toBeUndefined()
  expect(events.find(({ type }) => type === "text-delta")).toMatchObject({ text: "a" })
  expect(events.find(({ type }) => type === "finish")).toEqual(reason && { type: "finish", reason })
})

// The three cases fail at different points: on starting a call, on parsing its finished arguments,
// and on decoding a chunk with none of the expected fields.
test.each([
  [[toolDelta(0, "", "", "{}")], "OpenAI Chat tool call delta is missing id or name"],
  [[toolDelta(0, "a", "one", "{"), chatChunk({}, "tool_calls")], "Invalid JSON input for openai-chat tool call one"],
  [[{ id: "x" }], "Invalid openai/openai-chat stream event"],
])("what came before a failure in the same packet is still emitted: %#", async (chunks, message) => {
  const { types, error } = await read(chatChunk({ content: "a" }), ...chunks)
  // The text is sent in the same body as the faulty chunk, so its events must get out before the
  // failure stops the stream.
  expect(types).toMatch(/^step-start text-start text-delta/)
  expect(types).not.toMatch(/tool-call|finish/)
  expect(error?.reason).toMatchObject({ _tag: "InvalidProviderOutput", message })
})

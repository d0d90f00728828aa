// One answer in each protocol's own events: reasoning, a Russian text and two tool calls, with 100 tokens in (30 of
// them cached) and 50 out.
import { sse } from "./provider.ts"

export const THOUGHT = "Сначала прочту"
/**
 * In UTF-8 the Cyrillic letters take two bytes each and the emoji four, so a reader that gets
 * single bytes must join characters across chunks.
 */
export const TEXT = "Привет, мир 🌍"
export const SIGNATURE = "c2lnbmF0dXJl"
/**
 * The line break in the second input is escaped once in the arguments' JSON and again when that
 * JSON is a string inside an event.
 */
export const CALLS = [
  { name: "read", input: { path: "файл.txt" } },
  { name: "grep", input: { pattern: "a\nb" } },
]

/**
 * Cuts after five UTF-16 units: `TEXT` becomes "Приве" and "т, мир 🌍". A text of five units or
 * fewer would leave the second piece empty.
 */
export const halves = (text: string) => [text.slice(0, 5), text.slice(5)]
/**
 * `json` serves the protocols that stream arguments as text. Its first half is `{"pat` for both
 * calls, so neither half can be parsed alone.
 */
const calls = CALLS.map(({ name, input }, index) => ({ index, id: `call_${index}`, name, json: JSON.stringify(input) }))

export const chatChunk = (delta: object, finish_reason: string | null = null) => ({
  choices: [{ index: 0, delta, finish_reason }],
})

/**
 * Only the first chunk of a call has its id and name; the argument chunks have just the `index` to
 * be matched by. Usage follows the finish reason in a chunk without choices, so reading must not
 * stop at the reason. "[DONE]" is a bare string, which `sse` writes without JSON quotes.
 */
export const chat = sse(
  ...halves(THOUGHT).map((text) => chatChunk({ reasoning_content: text })),
  ...halves(TEXT).map((text) => chatChunk({ content: text })),
  ...calls.flatMap(({ index, id, name, json }) => [
    chatChunk({ tool_calls: [{ index, id, type: "function", function: { name, arguments: "" } }] }),
    ...halves(json).map((text) => chatChunk({ tool_calls: [{ index, function: { arguments: text } }] })),
  ]),
  chatChunk({}, "tool_calls"),
  { choices: [], usage: { prompt_tokens: 100, completion_tokens: 50, prompt_tokens_details: { cached_tokens: 30 } } },
  "[DONE]",
)

/**
 * Spread into each summary event, to tie it to the reasoning item `rs` at output index 0.
 */
const thought = { item_id: "rs", output_index: 0, summary_index: 0 }
const item = (state: string, output_index: number, item: object) => ({
  type: `response.output_item.${state}`,
  output_index,
  item,
})

/**
 * Kept as objects, not yet written as SSE. The output index orders the items: reasoning at 0, the
 * message at 1 and the calls at 2 and 3.
 */
export const responsesEvents = [
  { type: "response.created", response: { id: "resp", created_at: 1, model: "m" } },
  item("added", 0, { type: "reasoning", id: "rs", encrypted_content: null }),
  { type: "response.reasoning_summary_part.added", ...thought },
  ...halves(THOUGHT).map((delta) => ({ type: "response.reasoning_summary_text.delta", ...thought, delta })),
  { type: "response.reasoning_summary_part.done", ...thought },
  item("done", 0, { type: "reasoning", id: "rs", encrypted_content: SIGNATURE }),
  item("added", 1, { type: "message", id: "msg" }),
  ...halves(TEXT).map((delta) => ({ type: "response.output_text.delta", item_id: "msg", output_index: 1, delta })),
  item("done", 1, { type: "message", id: "msg" }),
  ...calls.flatMap(({ index, id, name, json }) => {
    // A call has two ids: `fc_0` names the item and is what the argument deltas refer to, while
    // `call_0` names the call itself.
    const call = { type: "function_call", id: `fc_${index}`, call_id: id, name }
    const at = { item_id: call.id, output_index: index + 2 }
    return [
      item("added", index + 2, { ...call, arguments: "" }),
      ...halves(json).map((delta) => ({ type: "response.function_call_arguments.delta", ...at, delta })),
      item("done", index + 2, { ...call, arguments: json, status: "completed" }),
    ]
  }),
  {
    type: "response.completed",
    response: {
      id: "resp",
      usage: { input_tokens: 100, output_tokens: 50, input_tokens_details: { cached_tokens: 30 } },
    },
  },
]

/**
 * The start, the deltas and the stop share one index; without deltas the block opens and closes at
 * once.
 */
export const anthropicBlock = (index: number, content_block: object, deltas: ReadonlyArray<object> = []) => [
  { type: "content_block_start", index, content_block },
  ...deltas.map((delta) => ({ type: "content_block_delta", index, delta })),
  { type: "content_block_stop", index },
]

/**
 * The cached tokens are counted apart from `input_tokens` here, so the 100 are 70 + 30. The output
 * count comes only near the end, in `message_delta`, and a reader has to combine the two usages.
 * The `ping` between blocks carries no content.
 */
export const anthropic = sse(
  { type: "message_start", message: { id: "msg", usage: { input_tokens: 70, cache_read_input_tokens: 30 } } },
  ...anthropicBlock(0, { type: "thinking", thinking: "" }, [
    ...halves(THOUGHT).map((thinking) => ({ type: "thinking_delta", thinking })),
    { type: "signature_delta", signature: SIGNATURE },
  ]),
  { type: "ping" },
  ...anthropicBlock(
    1,
    { type: "text", text: "" },
    halves(TEXT).map((text) => ({ type: "text_delta", text })),
  ),
  ...calls.flatMap(({ index, id, name, json }) =>
    anthropicBlock(
      index + 2,
      { type: "tool_use", id, name, input: {} },
      halves(json).map((partial_json) => ({ type: "input_json_delta", partial_json })),
    ),
  ),
  { type: "message_delta", delta: { stop_reason: "tool_use", stop_sequence: null }, usage: { output_tokens: 50 } },
  { type: "message_stop" },
)

export const geminiChunk = (...parts: ReadonlyArray<object>) => ({
  candidates: [{ content: { role: "model", parts } }],
})

/**
 * Both calls arrive whole in one chunk, with `args` as an object and no ids. The 100 prompt tokens
 * include the 30 cached ones, but the 50 out are split into 40 for the answer and 10 for thoughts.
 */
export const gemini = sse(
  ...halves(THOUGHT).map((text) => geminiChunk({ text, thought: true, thoughtSignature: SIGNATURE })),
  ...halves(TEXT).map((text) => geminiChunk({ text })),
  geminiChunk(...CALLS.map(({ name, input }) => ({ functionCall: { name, args: input } }))),
  {
    candidates: [{ content: { role: "model" }, finishReason: "STOP" }],
    usageMetadata: {
      promptTokenCount: 100,
      cachedContentTokenCount: 30,
      candidatesTokenCount: 40,
      thoughtsTokenCount: 10,
    },
  },
)

const delta = (contentBlockIndex: number, delta: object) => ({ contentBlockDelta: { contentBlockIndex, delta } })
const stop = (contentBlockIndex: number) => ({ contentBlockStop: { contentBlockIndex } })

/**
 * Each record has a single key, which `frames` turns into the event type. Only the tool blocks
 * have a start record, so the reasoning and text blocks begin with their first delta. The total is
 * 70 + 30 + 50 = 150.
 */
export const bedrockRecords = [
  { messageStart: { role: "assistant" } },
  ...halves(THOUGHT).map((text) => delta(0, { reasoningContent: { text } })),
  delta(0, { reasoningContent: { signature: SIGNATURE } }),
  stop(0),
  ...halves(TEXT).map((text) => delta(1, { text })),
  stop(1),
  ...calls.flatMap(({ index, id, name, json }) => [
    { contentBlockStart: { contentBlockIndex: index + 2, start: { toolUse: { toolUseId: id, name } } } },
    ...halves(json).map((input) => delta(index + 2, { toolUse: { input } })),
    stop(index + 2),
  ]),
  { messageStop: { stopReason: "tool_use" } },
  { metadata: { usage: { inputTokens: 70, cacheReadInputTokens: 30, outputTokens: 50, totalTokens: 150 } } },
]

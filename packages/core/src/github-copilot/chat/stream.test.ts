/*
 * Feeds scripted events to the chat model's stream and compares the parts that come out. The tests
 * follow the state that is kept from chunk to chunk: which blocks are open, the opaque value, the
 * unfinished tool calls, the usage and the finish reason. Order matters in most expectations,
 * because a consumer relies on starts, deltas and ends in sequence. The last table covers answers
 * that make the whole stream fail.
 */
import { expect, it } from "vitest"
import { callChunk, chunk } from "../testing/events.ts"
import { copilotMetadata, streamed } from "../testing/scripted.ts"

const sealed = copilotMetadata({ reasoningOpaque: "sealed" })

/** What lies between the response's metadata and the finish. */
const content = async (...events: ReadonlyArray<object>) => (await streamed("chat", events)).slice(2, -1)

// The opaque value shares a chunk with the first text. It must be taken in before that text, or
// the end of the reasoning and the start of the text would go untagged.
it("ends the reasoning where the text begins, and tags what follows the opaque value", async () => {
  const parts = await streamed("chat", [
    chunk({ reasoning_text: "Hm" }),
    chunk({ reasoning_opaque: "sealed", content: "A" }),
    chunk({ reasoning_text: "Wait" }),
    chunk({ content: "B" }),
    callChunk(0, "{}", "c", "read"),
    callChunk(0, "ignored"),
  ])
  // The second reasoning reuses the fixed id and starts while the text is open. Text that goes on
  // doesn't end it, but the tool call does. The text itself ends only with the stream, after the
  // call. The piece "ignored" leaves no part, as its call was already complete with "{}".
  expect(parts).toEqual([
    { type: "stream-start", warnings: [] },
    { type: "response-metadata", id: "chat_1", modelId: "gpt-5", timestamp: new Date(2000) },
    { type: "reasoning-start", id: "reasoning-0" },
    { type: "reasoning-delta", id: "reasoning-0", delta: "Hm" },
    { type: "reasoning-end", id: "reasoning-0", ...sealed },
    { type: "text-start", id: "txt-0", ...sealed },
    { type: "text-delta", id: "txt-0", delta: "A" },
    { type: "reasoning-start", id: "reasoning-0" },
    { type: "reasoning-delta", id: "reasoning-0", delta: "Wait" },
    { type: "text-delta", id: "txt-0", delta: "B" },
    { type: "reasoning-end", id: "reasoning-0", ...sealed },
    { type: "tool-input-start", id: "c", toolName: "read" },
    { type: "tool-input-delta", id: "c", delta: "{}" },
    { type: "tool-input-end", id: "c" },
    { type: "tool-call", toolCallId: "c", toolName: "read", input: "{}", ...sealed },
    { type: "text-end", id: "txt-0" },
    {
      type: "finish",
      finishReason: { unified: "other" },
      usage: expect.objectContaining({ raw: { prompt_tokens: null, completion_tokens: null, total_tokens: null } }),
      providerMetadata: { "github-copilot": {}, ...sealed.providerMetadata },
    },
  ])
})

// The calls arrive with the indexes 2, 1 and 0, so that order of arrival and order of index can be
// told apart.
it("hands on a call when its input is whole, and those cut short at the end", async () => {
  const parts = await content(
    chunk({ reasoning_opaque: "sealed" }),
    callChunk(2, '{"cut', "late", "read"),
    callChunk(1, "", "empty", "read"),
    callChunk(0, ' {"a":"}', "whole", "write"),
    callChunk(0),
    callChunk(0, '"}\n'),
  )
  // The first empty piece of "empty" gives no delta, but the later one of "whole" does. The piece
  // that ends in a brace inside a string looks like a last one, yet the input doesn't parse until
  // the closing quote and brace arrive.
  expect(parts.filter((part) => part.type === "tool-input-delta").map(({ delta }) => delta)).toEqual([
    '{"cut',
    ' {"a":"}',
    "",
    '"}\n',
  ])
  // "whole" comes first because it finished while reading. The other two are handed on at the end,
  // by index and without the opaque tag, their input left as it came.
  expect(parts.filter((part) => part.type === "tool-call")).toEqual([
    { type: "tool-call", toolCallId: "whole", toolName: "write", input: ' {"a":"}"}\n', ...sealed },
    { type: "tool-call", toolCallId: "empty", toolName: "read", input: "" },
    { type: "tool-call", toolCallId: "late", toolName: "read", input: '{"cut' },
  ])
})

it("keeps a detail of the usage that a later chunk doesn't repeat", async () => {
  const first = {
    prompt_tokens: 1,
    total_tokens: 1,
    prompt_tokens_details: { cached_tokens: 30 },
    completion_tokens_details: { reasoning_tokens: 5, rejected_prediction_tokens: 2 },
  }
  // The null must not erase the 5 reasoning tokens told before, and the 30 cached tokens stay as
  // well, though this chunk leaves them out.
  const last = { prompt_tokens: 100, completion_tokens: 20, completion_tokens_details: { reasoning_tokens: null } }
  const parts = await streamed("chat", [
    { ...chunk({}, "content_filter"), usage: first },
    { choices: [], usage: last },
  ])
  // The new total of 100 less the kept 30 gives 70 uncached tokens. The earlier total_tokens of 1
  // isn't kept: totals come from the last usage alone, so it ends as null.
  expect(parts.at(-1)).toMatchObject({
    finishReason: { unified: "content-filter", raw: "content_filter" },
    usage: {
      inputTokens: { total: 100, noCache: 70, cacheRead: 30 },
      outputTokens: { total: 20, reasoning: 5 },
      raw: { total_tokens: null },
    },
    providerMetadata: { "github-copilot": { rejectedPredictionTokens: 2 } },
  })
})

it("reports bad events and reads on, each raw event first", async () => {
  // The extra field isn't in the schema, so it shows that a raw part carries the event as sent and
  // not as parsed.
  const billed = { ...chunk({ content: "A" }), copilot_usage: { total_nano_aiu: 5 } }
  const parts = await streamed("chat", ["{oops", { error: { message: "Busy" } }, billed], { includeRawChunks: true })
  // Broken JSON gives an Error object, while an error event gives the service's message. Neither
  // uses up the response metadata, which waits for the first good chunk. No finish reason follows,
  // so the stream still ends with "error".
  expect(parts.slice(1)).toMatchObject([
    { type: "raw" },
    { type: "error", error: expect.any(Error) },
    { type: "raw" },
    { type: "error", error: "Busy" },
    { type: "raw", rawValue: billed },
    { type: "response-metadata" },
    { type: "text-start" },
    { type: "text-delta" },
    { type: "text-end" },
    { type: "finish", finishReason: { unified: "error" } },
  ])
})

// A second opaque value fails even when it equals the first. The other rows open a call without an
// id or without a name, and neither can be filled in later.
it.each([
  ["Multiple reasoning_opaque values", [chunk({ reasoning_opaque: "a" }), chunk({ reasoning_opaque: "a" })]],
  ["Expected 'id' to be a string.", [callChunk(0, "{}", undefined, "read")]],
  ["Expected 'function.name' to be a string.", [callChunk(0, "{}", "c")]],
])("fails with %j", async (message, events) => {
  await expect(content(...events)).rejects.toThrow(message)
})

/*
 * Feeds wire events to a streamed answer and compares the parts that come out. The first tests
 * follow the kinds of content, namely reasoning, text with its sources, and function calls, and
 * use ids that change between events on purpose. The later ones look at the closing part: the
 * finish reason, the usage and the metadata, after a normal end as well as after errors and
 * incomplete events.
 */
import { expect, it } from "vitest"
import { added, completed, created, done, functionCall, textDelta, usage } from "../testing/events.ts"
import { copilotMetadata, copilotOptions, streamed } from "../testing/scripted.ts"

/**
 * Cuts off the opening part, which comes before those of the events, and the closing `finish`,
 * leaving just the parts of the content.
 */
const content = async (...events: ReadonlyArray<object>) => (await streamed("responses", events)).slice(1, -1)

// The ids "other", "another" and "last" must not show up in any part. The block for summary 0
// starts with the item itself, so the first `summary_index` of 0 starts no second one. Both blocks
// stay open until the item is done, and the events after that give nothing.
it("keeps a reasoning under its first id, whatever later events call it", async () => {
  const summary = (summary_index: number, delta: string) => [
    { type: "response.reasoning_summary_part.added", item_id: "other", summary_index },
    { type: "response.reasoning_summary_text.delta", item_id: "another", summary_index, delta },
  ]
  // The item is added without encrypted content, which the start parts must report as `null`; the
  // end parts carry what came with the done event.
  const tag = (reasoningEncryptedContent: string | null) => copilotMetadata({ itemId: "rs", reasoningEncryptedContent })
  expect(
    await content(
      added({ type: "reasoning", id: "rs" }),
      ...summary(0, "One"),
      ...summary(1, "Two"),
      done({ type: "reasoning", id: "last", encrypted_content: "sealed" }),
      ...summary(2, "Too late"),
    ),
  ).toEqual([
    { type: "reasoning-start", id: "rs:0", ...tag(null) },
    { type: "reasoning-delta", id: "rs:0", delta: "One", ...copilotMetadata({ itemId: "rs" }) },
    { type: "reasoning-start", id: "rs:1", ...tag(null) },
    { type: "reasoning-delta", id: "rs:1", delta: "Two", ...copilotMetadata({ itemId: "rs" }) },
    { type: "reasoning-end", id: "rs:0", ...tag("sealed") },
    { type: "reasoning-end", id: "rs:1", ...tag("sealed") },
  ])
})

// "A" names item x but goes to the open text `msg`, and the done event for y closes that same
// text. When "B" arrives nothing is open, so its own id z opens a text. No event closes z, so the
// end of the stream has to.
it("gives deltas to the open text, or opens one", async () => {
  const annotation = { type: "file_citation", file_id: "f", filename: "a.txt" }
  expect(
    await content(
      added({ type: "message", id: "msg" }),
      textDelta("x", "A"),
      done({ type: "message", id: "y" }),
      textDelta("z", "B"),
      { type: "response.output_text.annotation.added", annotation },
    ),
  ).toMatchObject([
    { type: "text-start", id: "msg", ...copilotMetadata({ itemId: "msg" }) },
    { type: "text-delta", id: "msg", delta: "A" },
    { type: "text-end", id: "msg" },
    { type: "text-start", id: "z", ...copilotMetadata({ itemId: "z" }) },
    { type: "text-delta", id: "z", delta: "B" },
    { type: "source", title: "a.txt", filename: "a.txt" },
    { type: "text-end", id: "z" },
  ])
})

// The piece names item x, yet it reaches `call_1`, because it is matched by its output index 1.
// The same piece after the done event finds no open call and is dropped.
it("streams the input of a call while it is open", async () => {
  const piece = { type: "response.function_call_arguments.delta", item_id: "x", output_index: 1, delta: "{" }
  const call = { toolCallId: "call_1", toolName: "read", input: '{"a":1}' }
  expect(await content(added(functionCall, 1), piece, done(functionCall, 1), piece)).toEqual([
    { type: "tool-input-start", id: "call_1", toolName: "read" },
    { type: "tool-input-delta", id: "call_1", delta: "{" },
    { type: "tool-input-end", id: "call_1" },
    { type: "tool-call", ...call, ...copilotMetadata({ itemId: "fc_1" }) },
  ])
})

// The broken second event doesn't decide the finish reason, since the completed event after it
// sets the reason anew. The total of 120 is the sum of 100 and 20, and `logprobs` holds one inner
// list for each text delta that brought some.
it("finishes with what the last event tells, and hands that on raw", async () => {
  const logprobs = [{ token: "A", logprob: -1, top_logprobs: [] }]
  const last = completed({ service_tier: "flex", copilot_usage: { total_nano_aiu: 5 } })
  const events = [created, "{oops", { ...textDelta("msg", "A"), logprobs }, last]
  const parts = await streamed("responses", events, { includeRawChunks: true, ...copilotOptions({ logprobs: true }) })
  expect(parts).toContainEqual({ type: "raw", rawValue: last })
  expect(parts.at(-1)).toMatchObject({
    finishReason: { unified: "stop" },
    usage: { raw: { input_tokens: 100, output_tokens: 20, total_tokens: 120 } },
    ...copilotMetadata({ responseId: "resp_1", logprobs: [logprobs], serviceTier: "flex" }),
  })
})

const error = { code: "server_error", message: "Broken" }
const cutShort = {
  type: "response.incomplete",
  response: { usage, incomplete_details: { reason: "max_output_tokens" } },
}

// Each row holds a single event, the finish reason and the errors emitted before the finish. An
// `error` event is passed on but leaves the reason at "other", while `response.failed` sets
// "error" and supplies a message if the response has none.
it.each<[object, string, ...Array<unknown>]>([
  [{ type: "response.new" }, "other"],
  [{ type: "response.output_item.done" }, "other"],
  [{ type: "response.completed" }, "stop"],
  [cutShort, "length"],
  [{ type: 1 }, "error", expect.any(Error)],
  [{ type: "error", ...error }, "other", { type: "error", ...error }],
  [{ type: "response.failed", response: { error, usage: null } }, "error", { type: "error", error }],
  [{ type: "response.failed" }, "error", { type: "error", error: { message: "The response failed." } }],
])("after %j finishes as %s", async (event, unified, ...errors) => {
  // `toMatchObject` wants arrays of equal length, so a part too many fails the test too. The
  // response id is `null` because no event told it.
  expect((await streamed("responses", [event])).slice(1)).toMatchObject([
    ...errors.map((error) => ({ type: "error", error })),
    { type: "finish", finishReason: { unified }, ...copilotMetadata({ responseId: null }) },
  ])
})

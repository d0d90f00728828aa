/*
 * Sends scripted answers through `doGenerate` of the Responses model and checks what the caller
 * gets back. One full answer covers content, usage and metadata together, a table covers the
 * finish reasons, and a last table covers answers that must reject. `generate` is the shared path,
 * and it asks for logprobs on each call, without which they would be missing from the metadata.
 */
import { expect, it } from "vitest"
import { answer, functionCall, usage } from "../testing/events.ts"
import { copilotMetadata, copilotOptions, hello, scripted } from "../testing/scripted.ts"

const generate = (body: object) =>
  scripted(body)
    .copilot.responses("gpt-5")
    .doGenerate({ ...hello, ...copilotOptions({ logprobs: 1 }) })

it("reads reasoning, text with its sources, and calls", async () => {
  const logprobs = [{ token: "Yes", logprob: -1, top_logprobs: [] }]
  // The middle annotation has a kind that `source` doesn't turn into a part, so three annotations
  // give two sources.
  const annotations = [
    { type: "url_citation", start_index: 0, end_index: 1, url: "https://example.com", title: "Example" },
    { type: "container_file_citation" },
    { type: "file_citation", file_id: "f" },
  ]
  const content = [{ type: "output_text", text: "Yes", logprobs, annotations }]
  const output = [
    { type: "reasoning", id: "rs", encrypted_content: "sealed", summary: [] },
    { type: "message", role: "assistant", id: "msg", content },
    functionCall,
  ]
  // Of 100 input tokens 30 were cached, which leaves 70. The file citation has neither quote nor
  // file name, so its title falls back to "Document" and its name to the id "f".
  expect(await generate(answer(output, { service_tier: "flex" }))).toMatchObject({
    content: [
      { type: "reasoning", text: "", ...copilotMetadata({ itemId: "rs", reasoningEncryptedContent: "sealed" }) },
      { type: "text", text: "Yes", ...copilotMetadata({ itemId: "msg" }) },
      { type: "source", sourceType: "url", url: "https://example.com", title: "Example" },
      { type: "source", sourceType: "document", title: "Document", filename: "f" },
      { type: "tool-call", toolCallId: "call_1", input: '{"a":1}', ...copilotMetadata({ itemId: "fc_1" }) },
    ],
    usage: { inputTokens: { total: 100, noCache: 70, cacheRead: 30 }, outputTokens: { reasoning: 5 }, raw: usage },
    response: { id: "resp_1", modelId: "gpt-5", timestamp: new Date(2000) },
    ...copilotMetadata({ responseId: "resp_1", logprobs: [logprobs], serviceTier: "flex" }),
  })
})

// The two known reasons win over a call; an unknown one like "new" counts only when there is no
// call.
it.each([
  [undefined, false, "stop"],
  [undefined, true, "tool-calls"],
  ["max_output_tokens", true, "length"],
  ["content_filter", true, "content-filter"],
  ["new", true, "tool-calls"],
  ["new", false, "other"],
])("an answer incomplete for %s, with a call: %s, finishes as %s", async (reason, calls, unified) => {
  const result = await generate(answer(calls ? [functionCall] : [], { incomplete_details: reason && { reason } }))
  expect(result.finishReason).toEqual({ unified, raw: reason })
})

// An error inside an answer is reported as status 400; an item of an unknown type fails the schema
// instead.
it.each([
  [answer([], { error: { code: "x", message: "No" } }), { message: "No", statusCode: 400, isRetryable: false }],
  [answer([{ type: "other" }]), { message: "Invalid JSON response" }],
])("fails on a failed or unreadable answer (%#)", async (body, error) => {
  await expect(generate(body)).rejects.toMatchObject(error)
})

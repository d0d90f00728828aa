/*
 * Checks how a chat answer that arrives whole becomes content, usage and metadata. Each case hands
 * an answer to the scripted provider and runs the model as a caller would, so parsing and mapping
 * are tested together.
 */
import { expect, it } from "vitest"
import { copilotMetadata, hello, scripted } from "../testing/scripted.ts"

const generate = (answer: object) => scripted(answer).copilot.chat("m").doGenerate(hello)

it("reads a whole answer, with the opaque reasoning on every part", async () => {
  const usage = {
    prompt_tokens: 100,
    completion_tokens: 20,
    prompt_tokens_details: { cached_tokens: 30 },
    completion_tokens_details: { reasoning_tokens: 5, accepted_prediction_tokens: 0 },
    billed: 1,
  }
  // The call has no `id`, so one must be made up; the test accepts any string.
  const tool_calls = [{ function: { name: "read", arguments: "{}" } }]
  const message = { content: "Yes", reasoning_text: "Hm", reasoning_opaque: "sealed", tool_calls }
  const result = await generate({ id: "a", created: 2, choices: [{ message, finish_reason: "length" }], usage })

  const tag = copilotMetadata({ reasoningOpaque: "sealed" })
  expect(result.content).toEqual([
    { type: "text", text: "Yes", ...tag },
    { type: "reasoning", text: "Hm", ...tag },
    { type: "tool-call", toolCallId: expect.any(String), toolName: "read", input: "{}", ...tag },
  ])
  // `billed` has to survive in `raw`. `toEqual` passes over undefined fields, such as `noCache`.
  expect(result.usage).toEqual({
    inputTokens: { total: 100, cacheRead: 30 },
    outputTokens: { total: 20, reasoning: 5 },
    raw: usage,
  })
  // Zero accepted tokens must be reported, not left out, and 2 seconds become 2000 milliseconds.
  expect(result).toMatchObject({
    finishReason: { unified: "length", raw: "length" },
    providerMetadata: { "github-copilot": { acceptedPredictionTokens: 0 } },
    response: { id: "a", timestamp: new Date(2000) },
  })
})

it("fails on an answer without a choice", async () => {
  await expect(generate({ choices: [] })).rejects.toThrow("Invalid JSON response")
})

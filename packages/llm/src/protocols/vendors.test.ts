// Our routes and the vendors' SDK packages read the same scripted bytes; what they make of them must mean the same.
import { afterAll, describe, expect, test } from "vitest"
import * as LLM from "../llm.ts"
import * as Answers from "../testing/answers.ts"
import { frames } from "../testing/event-stream.ts"
import { bytewiseFetch, run, sse, startProvider } from "../testing/provider.ts"
import { type Vendor, vendorStream, vendors } from "../testing/vendors.ts"

/**
 * One server for all tests. Each test sets its answer before it calls, so the tests rely on
 * running one after another.
 */
const provider = await startProvider()
afterAll(provider.stop)
/**
 * Shared by both sides, so that they reach the same server.
 */
const settings = { baseURL: provider.url, apiKey: "key" }

const { CALLS, SIGNATURE, TEXT, THOUGHT } = Answers

const ours = (vendor: Vendor, send = fetch) =>
  run(LLM.generate(LLM.request({ model: vendors[vendor].ours(settings), prompt: "Hi" })), send)

/**
 * Folds the SDK's stream into the shape that the test builds from our result, so that toEqual can
 * compare the two.
 */
const theirs = async (vendor: Vendor, send: typeof fetch) => {
  const meaning = { text: "", reasoning: "", calls: [] as Array<object>, reason: "", tokens: [] as Array<unknown> }
  for await (const part of await vendorStream(vendor, { ...settings, fetch: send })) {
    // The SDK delivers an error as a part of the stream; unless thrown, it would show up only as a
    // puzzling difference in meaning.
    if (part.type === "error") throw part.error
    if (part.type === "text-delta") meaning.text += part.delta
    if (part.type === "reasoning-delta") meaning.reasoning += part.delta
    // The input comes as JSON text. Parsing it makes the comparison one of values, not of spacing.
    if (part.type === "tool-call") meaning.calls.push({ name: part.toolName, input: JSON.parse(part.input) })
    if (part.type !== "finish") continue
    const { inputTokens, outputTokens } = part.usage
    meaning.reason = part.finishReason.unified
    // The order is total input, non-cached input, output, and must match `tokens` in the test
    // below.
    meaning.tokens = [inputTokens.total, inputTokens.noCache, outputTokens.total]
  }
  return meaning
}

// Each row holds a vendor, its scripted answer, and the members that must carry the reasoning in a
// later request.
describe.each([
  ["chat", Answers.chat, { reasoning_content: THOUGHT }],
  [
    "responses",
    sse(...Answers.responsesEvents),
    { summary: [{ type: "summary_text", text: THOUGHT }], encrypted_content: SIGNATURE },
  ],
  ["anthropic", Answers.anthropic, { thinking: THOUGHT, signature: SIGNATURE }],
  ["gemini", Answers.gemini, { text: THOUGHT, thought: true, thoughtSignature: SIGNATURE }],
  ["bedrock", frames(Answers.bedrockRecords), { text: THOUGHT, signature: SIGNATURE }],
] as const)("%s", (vendor, answer, replayed) => {
  // The second way shows that the result doesn't depend on where the network happens to cut the
  // answer.
  test.each([
    ["whole", fetch],
    ["byte by byte", bytewiseFetch],
  ])("an answer that comes %s", async (_, send) => {
    provider.answer(answer)
    const { text, reasoning, toolCalls, finishReason, usage, events } = await ours(vendor, send)
    const meaning = {
      text,
      reasoning,
      calls: toolCalls.map(({ name, input }) => ({ name, input })),
      reason: finishReason,
      tokens: [usage?.inputTokens, usage?.nonCachedInputTokens, usage?.outputTokens],
    }
    // Checked against fixed values first: two sides that both read nothing would also be equal.
    expect(meaning).toMatchObject({ text: TEXT, reasoning: THOUGHT, calls: CALLS, reason: "tool-calls" })
    expect(meaning).toEqual(await theirs(vendor, send))
    // Reasoning must be closed before the text starts, and the finish events come last. The `.*`
    // leaves room for the events of the tool calls.
    expect(events.map(({ type }) => type).join(" ")).toMatch(
      /^step-start reasoning-start( reasoning-delta)+ reasoning-end text-start( text-delta)+ .* step-finish finish$/,
    )
  })

  test("the reasoning goes back as history", async () => {
    // The list fills as requests arrive, so index 1 is the second request, the one that carries
    // the history.
    const requests = provider.answer(answer)
    const { message } = await ours(vendor)
    await run(LLM.generate(LLM.request({ model: vendors[vendor].ours(settings), messages: [message] })))
    // The slice cuts off the outer braces, so the members are also found inside a larger object.
    // They must stand side by side in the order given above.
    expect(requests[1]?.body).toContain(JSON.stringify(replayed).slice(1, -1))
  })
})

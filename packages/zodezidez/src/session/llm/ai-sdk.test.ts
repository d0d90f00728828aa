/*
 * Checks how stream parts of the SDK become model events, and how what is carried between parts
 * shapes them. The first test sends a mocked model's answer through the real `streamText`, so the
 * parts are the SDK's own. The others hand-write parts and feed them to the adapter, which lets
 * them cover missing ids, odd orders and bad values.
 */
import type { LanguageModelV3StreamPart } from "@ai-sdk/provider"
import { jsonSchema, type ModelMessage, simulateReadableStream, streamText, tool, wrapLanguageModel } from "ai"
import { MockLanguageModelV3 } from "ai/test"
import { Effect } from "effect"
import { describe, expect, it } from "vitest"
import * as ProviderTransform from "../../provider/transform.ts"
import { model } from "../../testing/provider.ts"
import { adapterState, toLLMEvents } from "./ai-sdk.ts"

type StreamPart = Parameters<typeof toLLMEvents>[1]

/**
 * One state serves all parts of a call, as block ids, tool names, the step number and the billed
 * total carry over from part to part. A part that fails makes `runSync` throw, so tests of
 * failures don't go through here.
 */
const read = (...parts: ReadonlyArray<object>) => {
  const state = adapterState()
  return parts.flatMap((part) => Effect.runSync(toLLMEvents(state, part as StreamPart)))
}

it("reads a call that the SDK streams, of messages shaped for the model", async () => {
  const usage = {
    inputTokens: { total: 10, noCache: 4, cacheRead: 6, cacheWrite: undefined },
    outputTokens: { total: 5, text: 3, reasoning: 2 },
  }
  // The single finish chunk ends up as two events, since the SDK makes both a `finish-step` and a
  // `finish` part of it. The tool's input is JSON text here and reaches the event parsed.
  const chunks: Array<LanguageModelV3StreamPart> = [
    { type: "stream-start", warnings: [] },
    { type: "reasoning-start", id: "r" },
    { type: "reasoning-delta", id: "r", delta: "Hm" },
    { type: "reasoning-end", id: "r", providerMetadata: { anthropic: { signature: "s" } } },
    { type: "text-start", id: "t" },
    { type: "text-delta", id: "t", delta: "Hi" },
    { type: "text-end", id: "t" },
    { type: "tool-call", toolCallId: "c", toolName: "read", input: '{"path":"a"}' },
    { type: "finish", usage, finishReason: { unified: "tool-calls", raw: "tool_use" } },
  ]
  const sdk = new MockLanguageModelV3({ doStream: { stream: simulateReadableStream({ chunks }) } })
  const claude = model("claude-sonnet-4", { npm: "@ai-sdk/anthropic" })
  const messages: Array<ModelMessage> = [
    { role: "user", content: "Read a" },
    { role: "assistant", content: [{ type: "tool-call", toolCallId: "a.b:1", toolName: "read", input: {} }] },
    {
      role: "tool",
      content: [{ type: "tool-result", toolCallId: "a.b:1", toolName: "read", output: { type: "text", value: "x" } }],
    },
  ]
  // The tool has no `execute`, so the SDK stops after the call: no result follows, and there is no
  // second step.
  const { fullStream } = streamText({
    model: wrapLanguageModel({
      model: sdk,
      middleware: {
        specificationVersion: "v3",
        // Runs on the prompt that the SDK has already made from the messages, so the mock records
        // it as reshaped for the model.
        transformParams: async ({ params }) => ({
          ...params,
          prompt: ProviderTransform.message(params.prompt, claude, {}),
        }),
      },
    }),
    messages,
    tools: { read: tool({ inputSchema: jsonSchema({ type: "object" }) }) },
  })

  const events = read(...(await Array.fromAsync(fullStream)))
  // The chunks bring no total: 15 is the sum of 10 and 5.
  const counts = { inputTokens: 10, outputTokens: 5, totalTokens: 15, reasoningTokens: 2, cacheReadInputTokens: 6 }
  expect(events).toMatchObject([
    { type: "step-start", index: 0 },
    { type: "reasoning-start", id: "r" },
    { type: "reasoning-delta", id: "r", text: "Hm" },
    { type: "reasoning-end", id: "r", providerMetadata: { anthropic: { signature: "s" } } },
    { type: "text-start", id: "t" },
    { type: "text-delta", id: "t", text: "Hi" },
    { type: "text-end", id: "t" },
    { type: "tool-call", id: "c", name: "read", input: { path: "a" } },
    { type: "step-finish", index: 0, reason: "tool-calls", usage: counts },
    { type: "finish", reason: "tool-calls", usage: counts },
  ])
  // Skips the user message. The call and its result must get the same new id, or they would no
  // longer belong together.
  const [, call, result] = sdk.doStreamCalls[0]!.prompt
  expect([call, result]).toMatchObject([
    { content: [{ toolCallId: "a_b_1" }] },
    { content: [{ toolCallId: "a_b_1", providerOptions: { anthropic: { cacheControl: { type: "ephemeral" } } } }] },
  ])
})

it("names blocks that come without an id, anew in each call", () => {
  const [start, delta, end] = [{ type: "text-start" }, { type: "text-delta", text: "" }, { type: "text-end" }]
  // The first end closes text-0, so the next delta opens text-1. A part's own id wins and uses up
  // no number. The finish part resets the count, which is why the last start is text-0 again.
  const parts = [start, delta, end, delta, delta, end, { ...start, id: "own" }, delta, end, { type: "finish" }, start]
  const ids = read(...parts).flatMap((event) => ("id" in event ? event.id : []))
  const own = ["own", "own", "own"]
  expect(ids).toEqual(["text-0", "text-0", "text-0", "text-1", "text-1", "text-1", ...own, "text-0"])
})

it("remembers a tool's name until its result", () => {
  const result = { type: "tool-result", toolCallId: "c", output: "x" }
  // The first delta precedes its start, so no name is known yet. The first result forgets the
  // name, which leaves the second one "unknown"; the error falls back on the name it brings
  // itself.
  const events = read(
    { type: "tool-input-delta", id: "c" },
    { type: "tool-input-start", id: "c", toolName: "read" },
    { type: "tool-input-delta", id: "c", delta: "{" },
    { ...result, output: { type: "text", value: "x" } },
    // Looks like a result, but its content isn't any.
    { ...result, output: { type: "content", value: "x" } },
    { type: "tool-error", toolCallId: "d", toolName: "write", error: new Error("full") },
  )
  expect(events).toMatchObject([
    { name: "unknown", text: "" },
    { name: "read" },
    { name: "read", text: "{" },
    { name: "read", result: { type: "text", value: "x" } },
    { name: "unknown", result: { type: "json", value: { type: "content", value: "x" } } },
    { name: "write", message: "full" },
  ])
})

describe("the end of a step", () => {
  const step = (part: object) => read({ type: "finish-step", ...part })[0]
  // The first case needs its raw reason: without one, "other" on a step that has brought nothing
  // is a failure. Of the two cache counts, the detailed 2 beats the 1. One value that is no
  // record, `a: 1`, drops the metadata whole, `b` included.
  it.each([
    [{ finishReason: "other", rawFinishReason: "odd", usage: {} }, { reason: "unknown" }],
    [
      {
        finishReason: "stop",
        usage: { inputTokens: 10, cachedInputTokens: 1, inputTokenDetails: { cacheReadTokens: 2 } },
      },
      { reason: "stop", usage: { inputTokens: 10, cacheReadInputTokens: 2 } },
    ],
    [{ providerMetadata: { a: 1, b: { c: 1 } } }, { reason: "unknown" }],
    [{ providerMetadata: { b: { c: 1 } } }, { reason: "unknown", providerMetadata: { b: { c: 1 } } }],
  ])("%j gives %j", (part, expected) => {
    // Unlike `toMatchObject`, `toEqual` fails on extra fields, so this also proves that empty
    // usage and bad metadata are left out.
    expect({ ...step(part) }).toEqual({ type: "step-finish", index: 0, ...expected })
  })

  it("carries what Copilot bills for it, once", () => {
    const billed = (total_nano_aiu: number) => ({ copilot_usage: { total_nano_aiu } })
    const finish = { type: "finish-step", providerMetadata: { copilot: { id: "r" } } }
    // The negative total is ignored and 1500 stays. The first end of a step takes it and clears
    // it, so the second carries only its id.
    const steps = read(
      { type: "raw", rawValue: { response: billed(1500) } },
      { type: "raw", rawValue: billed(-1) },
      finish,
      finish,
    )
    expect(steps).toMatchObject([{ index: 0 }, { index: 1 }])
    expect(steps.map((event) => Object(event).providerMetadata.copilot)).toEqual([
      { id: "r", totalNanoAiu: 1500 },
      { id: "r" },
    ])
  })
})

it("fails with the error that an error part brings, or that is the reason for the end", () => {
  // Flipping makes the error the result, and a part that succeeds would throw here.
  const failure = (part: object) => Effect.runSync(Effect.flip(toLLMEvents(adapterState(), part as StreamPart)))
  const error = { code: "overloaded" }
  // The very same object must come out, not a wrapped copy.
  expect(failure({ type: "error", error })).toBe(error)
  const end = { type: "finish-step", finishReason: "error", rawFinishReason: "MALFORMED_FUNCTION_CALL" }
  expect(failure(end)).toEqual(new Error("The provider broke its answer off: MALFORMED_FUNCTION_CALL"))
})

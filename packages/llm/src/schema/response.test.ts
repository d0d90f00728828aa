/*
 * Feeds hand-built event lists through the fold and checks the message, finish reason and usage
 * that come out. `LLMResponse.fromEvents` gives undefined while no event has ended the call, so
 * `contentOf` appends `finish` to whatever it is given. The tool call case runs `reduce` from
 * `empty()` by hand instead, because it has to look at the state while the arguments are still
 * pending. The last case tests the guards and constructors of events without any folding.
 */
import { describe, expect, it } from "vitest"
import { LLMEvent, Usage } from "./events.ts"
import { LLMResponse } from "./response.ts"

const { textStart, textDelta, textEnd, reasoningDelta, toolInputStart, toolInputDelta, toolInputEnd } = LLMEvent
const finish = LLMEvent.finish({ reason: "stop" })
const contentOf = (...events: ReadonlyArray<LLMEvent>) => LLMResponse.fromEvents([...events, finish])!.message.content

describe("the message", () => {
  it("keeps each block where it began, however they interleave", () => {
    // The text block and the reasoning block share the id `a` and must still become two parts, as
    // each kind has its own index map.
    const response = LLMResponse.fromEvents([
      textStart({ id: "a" }),
      textStart({ id: "b" }),
      textDelta({ id: "a", text: "1" }),
      reasoningDelta({ id: "a", text: "why" }),
      textDelta({ id: "b", text: "2" }),
      textDelta({ id: "a", text: "3" }),
      finish,
    ])!
    expect(response.message.content).toEqual([
      { type: "text", text: "13" },
      { type: "text", text: "2" },
      { type: "reasoning", text: "why" },
    ])
    // The getters join deltas in order of arrival, across blocks: "1", "2", "3" give "123", though
    // the message holds "13" and "2".
    expect([response.text, response.reasoning]).toEqual(["123", "why"])
  })

  it("keeps the latest metadata of a block", () => {
    const [first, last] = [{ openai: { n: 1 } }, { openai: { n: 2 } }]
    const start = textStart({ id: "a", providerMetadata: first })
    const again = textStart({ id: "a", providerMetadata: last })
    // A second start of a known block is ignored along with its metadata, whereas an end that
    // carries metadata replaces the earlier one.
    expect(contentOf(start, again, textEnd({ id: "a" }))).toEqual([{ type: "text", text: "", providerMetadata: first }])
    expect(contentOf(start, textEnd({ id: "a", providerMetadata: last }))).toEqual([
      { type: "text", text: "", providerMetadata: last },
    ])
    expect(contentOf(textEnd({ id: "unknown" }))).toEqual([])
  })

  it("takes the decoded arguments of a call, and its answer", () => {
    const call = { id: "1", name: "read" }
    const events = [
      toolInputStart(call),
      toolInputDelta({ ...call, text: '{"a"' }),
      toolInputDelta({ ...call, text: ":1}" }),
      toolInputEnd(call),
    ]
    const pending = events.reduce(LLMResponse.reduce, LLMResponse.empty())
    expect(pending.toolInputs.get("1")).toMatchObject({ name: "read", text: '{"a":1}' })

    const answered = [
      LLMEvent.toolCall({ ...call, input: { a: 1 } }),
      LLMEvent.toolError({ ...call, message: "no", error: new Error("no") }),
      LLMEvent.toolResult({ ...call, result: { type: "error", value: "no" }, output: { structured: 1 } }),
    ]
    // The tool-error event adds no part; the answer comes from the tool-result alone, without its
    // `output`.
    const state = answered.reduce(LLMResponse.reduce, pending)
    expect(state.toolInputs.size).toBe(0)
    expect(state.message.content).toStrictEqual([
      { type: "tool-call", ...call, input: { a: 1 } },
      { type: "tool-result", ...call, result: { type: "error", value: "no" } },
    ])
    // Folding further from `pending` must not have changed it, since each step returns a new
    // state.
    expect(pending.message.content).toEqual([])
  })
})

describe("the end", () => {
  const failed = LLMEvent.providerError({ message: "overloaded" })
  // A finish overrides an earlier provider error, but a provider error never overrides a finish.
  it.each([
    { events: [], reason: undefined },
    { events: [textDelta({ id: "a", text: "x" })], reason: undefined },
    { events: [failed], reason: "error" },
    { events: [failed, finish], reason: "stop" },
    { events: [LLMEvent.finish({ reason: "length" }), failed], reason: "length" },
  ])("is $reason", ({ events, reason }) => {
    expect(LLMResponse.fromEvents(events)?.finishReason).toBe(reason)
  })

  it("keeps the last usage that was reported", () => {
    const usage = { outputTokens: 10, reasoningTokens: 25 }
    const response = LLMResponse.fromEvents([LLMEvent.stepFinish({ index: 0, reason: "stop", usage }), finish])!
    expect(response.usage).toEqual(new Usage(usage))
    // 10 output tokens less 25 for reasoning would be negative, and 0 is expected instead.
    expect(response.usage!.visibleOutputTokens).toBe(0)
  })
})

it("tells events apart and refuses malformed ones", () => {
  expect(LLMEvent.is.finish(finish)).toBe(true)
  expect(LLMEvent.is.textDelta(finish)).toBe(false)
  expect(LLMEvent.is.textDelta({ type: "text-delta", id: "a" })).toBe(false)
  expect(() => textDelta({ id: "a" } as never)).toThrow()
})

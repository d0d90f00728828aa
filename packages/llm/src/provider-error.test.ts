import { describe, expect, it } from "vitest"
import { isContextOverflow, isContextOverflowFailure } from "./provider-error.ts"
import { InvalidRequest, LLMError } from "./schema/errors.ts"
import { LLMEvent } from "./schema/events.ts"

describe("isContextOverflow", () => {
  it.each([
    ["This model's maximum context length is 8192 tokens.", true],
    ["prompt is too long: 210000 tokens > 200000 maximum", true],
    ["The input token count (1200000) exceeds the maximum number of tokens allowed", true],
    ["Input length 9000 exceeds the allowed context length of 8000", true],
    ["Input length 9000\nexceeds the allowed context length of 8000", false],
    ["context length exceeds input length", false],
    ["However, the model is loaded with context length of only 4096 tokens, which is not enough.", true],
    ["Input validation error: `inputs` tokens + `max_new_tokens` must be <= 4096.", true],
    ["<400> InternalError.Algo.InvalidParameter: Range of input length should be [1, 129024]", true],
    ["413 status code (no body)", true],
    ["error 413 (no body)", false],
    ["too many tokens", true],
    ["Rate limit reached: too many tokens per minute", false],
    ["Service unavailable: too many tokens", false],
    ["", false],
  ])("%j: %s", (message, overflow) => {
    expect(isContextOverflow(message)).toBe(overflow)
  })

  it("stays fast on a long text", () => {
    // A backtracking pattern would outlast the test's time limit.
    expect(isContextOverflow("input length exceeds ".repeat(50_000))).toBe(false)
  })
})

it("knows an overflow from an error and from an event", () => {
  const classification = "context-overflow"
  const error = (reason: InvalidRequest) => new LLMError({ module: "m", method: "m", reason })
  expect(isContextOverflowFailure(error(new InvalidRequest({ message: "", classification })))).toBe(true)
  expect(isContextOverflowFailure(error(new InvalidRequest({ message: "" })))).toBe(false)
  expect(isContextOverflowFailure(LLMEvent.providerError({ message: "", classification }))).toBe(true)
  expect(isContextOverflowFailure({ classification })).toBe(false)
})

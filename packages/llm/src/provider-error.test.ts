/*
 * Checks how the failures of many providers are sorted by their wording: which ones mean that the
 * context is too long, and which refusals may be the fault of the conversation itself. The tables
 * set near misses beside the hits, so a pattern made too wide fails as surely as one made too
 * narrow. The last test leaves wording aside and looks at the classification that errors and
 * events carry.
 */
import { describe, expect, it } from "vitest"
import { isContextOverflow, isContextOverflowFailure } from "./provider-error.ts"
import { InvalidRequest, LLMError } from "./schema/errors.ts"
import { LLMEvent } from "./schema/events.ts"
import { mayBlameConversation } from "./utils/refusal-words.ts"

describe("isContextOverflow", () => {
  // Some pairs differ in one detail. A line break between "Input length" and "exceeds" breaks the
  // match, and so does the reverse order. "too many tokens" counts alone, but not in a message
  // about a rate limit or an unavailable service.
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
    ["Reached context length of 4096 tokens with model (arch: qwen3) that does not currently support", true],
    ["Context size has been exceeded.", true],
    ["Input length (9000 tokens) exceeds the maximum allowed length (8000 tokens).", true],
    ["Prompt exceeds max length", true],
    ["413 status code (no body)", true],
    ["error 413 (no body)", false],
    ["too many tokens", true],
    ["Rate limit reached: too many tokens per minute", false],
    ["Service unavailable: too many tokens", false],
    ["", false],
  ])("%j: %s", (message, overflow) => {
    expect(isContextOverflow(message)).toBe(overflow)
  })

  // The text has 1,050,000 characters and keeps starting a phrase that it never completes, which
  // gives a pattern the most chances to try again.
  it("stays fast on a long text", () => {
    // A backtracking pattern would outlast the test's time limit.
    expect(isContextOverflow("input length exceeds ".repeat(50_000))).toBe(false)
  })
})

// The same words about ashes give true with 400 but false with 503 and 404, so the status counts
// as well as the text. In the 422 row "API key" appears only inside the echoed input, after 300
// filler letters, and must not be read as a problem with the key. String.raw keeps the
// backslashes, so that row arrives with its JSON escapes still undecoded.
it.each([
  [400, "Ashes must not be posted", true],
  [200, "Invalid request: the message at position 2 with role 'assistant' must not be empty", true],
  [400, "An assistant message with 'tool_calls' must be followed by tool messages", true],
  [422, `[{"loc":["messages",3],"msg":"Bad","input":"${"x".repeat(300)} API key"}]`, true],
  [500, "mmproj: no encoder", true],
  [503, "Ashes must not be posted", false],
  [404, "Ashes must not be posted", false],
  [400, "API key not valid. Please pass a valid API key.", false],
  [400, "Your credit balance is too low to access the API.", false],
  [400, "Model Not Exist", false],
  [400, "The requested model 'x' does not exist.", false],
  [400, "x/y is not a valid model ID", false],
  [400, '{"error":{"message":"Slow down","code":"rate_limit_exceeded"}}', false],
  [400, '{"error":{"message":"No models loaded","code":"model_not_found"}}', false],
  [400, "Token expired", false],
  [400, "模型不存在，请检查模型代码。", false],
  [400, String.raw`{"error":{"code":"1113","message":"\u4f59\u989d\u4e0d\u8db3"}}`, false],
  [400, "Ihr Guthaben reicht nicht aus.", false],
  [400, "Слишком много запросов", false],
  [400, "Исключение в шаблоне", true],
  [400, "输入内容过长，超出模型上下文窗口", true],
  [400, "Invalid schema for function 'search': None is not of type 'array'.", false],
])("a refusal may blame the conversation: %i %s", (status, words, expected) => {
  expect(mayBlameConversation(status, words, { hasTools: true })).toBe(expected)
})

// Identical words and status, with only `hasTools` changed: the conversation may be blamed just
// when the request defined no tools.
it("a request without tools isn't refused for them", () => {
  const words = "Requests which include `tool_use` or `tool_result` blocks must define tools"
  expect([true, false].map((hasTools) => mayBlameConversation(400, words, { hasTools }))).toEqual([false, true])
})

// The messages are empty, so only the classification can decide.
it("knows an overflow from an error and from an event", () => {
  const classification = "context-overflow"
  const error = (reason: InvalidRequest) => new LLMError({ module: "m", method: "m", reason })
  expect(isContextOverflowFailure(error(new InvalidRequest({ message: "", classification })))).toBe(true)
  expect(isContextOverflowFailure(error(new InvalidRequest({ message: "" })))).toBe(false)
  expect(isContextOverflowFailure(LLMEvent.providerError({ message: "", classification }))).toBe(true)
  // A bare object with the right classification is neither an error nor an event, so it doesn't
  // count.
  expect(isContextOverflowFailure({ classification })).toBe(false)
})

// Tells from a provider's own words whether a call failed because the prompt doesn't fit the model's context window.
import { LLMError } from "./schema/errors.ts"
import { LLMEvent } from "./schema/events.ts"

const exclusions = [/^(throttling error|service unavailable):/i, /rate limit/i, /too many requests/i]

const overflows = [
  /prompt is too long/i,
  /request_too_large/i,
  /input is too long for requested model/i,
  /exceeds the context window/i,
  /exceeds (?:the )?(?:model'?s )?maximum context length(?: of [\d,]+ tokens?|\s*\([\d,]+\))/i,
  /tokens in request more than max tokens allowed/i,
  /maximum prompt length is \d+/i,
  /reduce the length of the messages/i,
  /maximum context length is \d+ tokens/i,
  /exceeds (?:the )?maximum allowed input length of [\d,]+ tokens?/i,
  /input \(\d+ tokens\) is longer than the model'?s context length \(\d+ tokens\)/i,
  /exceeds the limit of \d+/i,
  /exceeds the available context size/i,
  /greater than the context length/i,
  /context window exceeds limit/i,
  /exceeded model token limit/i,
  /context[_ ]length[_ ]exceeded/i,
  /request entity too large/i,
  /context length (?:is|of) only \d+ tokens/i,
  /`inputs` tokens \+ `max_new_tokens` must be/i,
  /range of input length should be/i,
  /prompt too long; exceeded (?:max )?context length/i,
  /too large for model with \d+ maximum context length/i,
  /prompt has [\d,]+ tokens?, but the configured context size is [\d,]+ tokens?/i,
  /model_context_window_exceeded/i,
  /too many tokens/i,
  /token limit exceeded/i,
  /^4(00|13)\s*(status code)?\s*\(no body\)/i,
]

// Phrases with anything between them on one line. Searched one after the other, because a regular expression that
// does the same can take minutes on a long text.
const phrases = [
  ["input token count", "exceeds the maximum"],
  ["input length", "exceeds", "context length"],
]

const inOrder = (line: string, parts: ReadonlyArray<string>) => {
  let from = 0
  return parts.every((part) => {
    const at = line.indexOf(part, from)
    from = at + part.length
    return at >= 0
  })
}

export const isContextOverflow = (message: string): boolean => {
  if (exclusions.some((pattern) => pattern.test(message))) return false
  if (overflows.some((pattern) => pattern.test(message))) return true
  const lines = message.toLowerCase().split(/[\n\r\u2028\u2029]/)
  return phrases.some((parts) => lines.some((line) => inOrder(line, parts)))
}

/** Takes whatever a call failed with or streamed. */
export const isContextOverflowFailure = (value: unknown): boolean => {
  if (value instanceof LLMError) {
    return value.reason._tag === "InvalidRequest" && value.reason.classification === "context-overflow"
  }
  return LLMEvent.is.providerError(value) && value.classification === "context-overflow"
}

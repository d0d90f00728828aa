// The words by which a model server's failure is taken for a passing one, and its request is repeated.

const RETRYABLE_MESSAGE_PATTERNS = [
  // Numbers of their own, not digits of a longer one.
  /(?<!\d|\d[.,])(?:429|500|502|503|504|524)(?!\d|[.,]\d)/,
  /rate increased too quickly|rate limit|rate-limit|rate_limit|too many requests/i,
  /overloaded|service unavailable|service_unavailable|service-unavailable|internal error|internal_error|internal server error|server error|server_error|server-error|provider returned error|provider_returned_error|provider-returned-error/i,
  /terminated|fetch failed|failed to fetch|network error|upstream connect|connection error|connection refused|connection lost|socket connection was closed|socket hang up|reset before headers|getaddrinfo|enotfound|eai_again|econnrefused|econnreset|etimedout/i,
  /^timeout$|\b(?:request|response|connection|network|stream|read) (?:timeout|timed out|time out)\b/i,
  /try your request again|retry your request|resource exhausted|resource_exhausted/i,
  /stream ended without/i,
]

export const soundsTransient = (text: unknown) =>
  typeof text === "string" && RETRYABLE_MESSAGE_PATTERNS.some((pattern) => pattern.test(text))

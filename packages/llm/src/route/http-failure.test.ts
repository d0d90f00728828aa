/*
 * Checks how the headers, the status and the body of an error answer become a wait, a set of
 * limits, a request id and a reason. The functions are called directly with made-up input, so no
 * server is needed. The current time is passed in as a constant, which makes the waits computed
 * from dates exact.
 */
import { Headers } from "effect/http"
import { expect, it } from "vitest"
import { HttpContext, HttpRateLimitDetails, HttpRequestDetails } from "../schema/errors.ts"
import { classify, rateLimit, requestId, retryAfter } from "./http-failure.ts"

/**
 * Months count from zero, so this is midnight UTC on 1 January 2030.
 */
const now = Date.UTC(2030, 0, 1)

// Milliseconds win over seconds unless they can't be read. A wait that is negative or already over
// becomes 0, while unreadable text gives undefined, as 0 would mean that the provider asked for no
// wait.
it.each([
  [{ "retry-after": "2" }, 2000],
  [{ "retry-after": "0.5" }, 500],
  [{ "retry-after": "-1" }, 0],
  [{ "retry-after-ms": "1500", "retry-after": "60" }, 1500],
  [{ "retry-after-ms": "soon", "retry-after": "1" }, 1000],
  [{ "retry-after": "Tue, 01 Jan 2030 00:00:05 GMT" }, 5000],
  [{ "retry-after": "Mon, 31 Dec 2029 00:00:00 GMT" }, 0],
  [{ "retry-after": "soon" }, undefined],
  [{ "retry-after": "" }, undefined],
  [{}, undefined],
])("%j asks to wait %s ms", (headers, wait) => {
  expect(retryAfter(Headers.fromInput(headers), now)).toBe(wait)
})

it("collects the limits of both header families", () => {
  // Names may contain dashes, as "input-tokens" does. The last header has nothing after its final
  // dash and is left out.
  const headers = Headers.fromInput({
    "x-ratelimit-limit-requests": "60",
    "x-ratelimit-reset-requests": "1s",
    "anthropic-ratelimit-input-tokens-remaining": "5",
    "x-ratelimit-limit-": "1",
  })
  expect(rateLimit(headers, undefined)).toEqual(
    new HttpRateLimitDetails({
      limit: { requests: "60" },
      remaining: { "input-tokens": "5" },
      reset: { requests: "1s" },
    }),
  )
  // A wait of 0 is still something to tell, unlike undefined.
  expect(rateLimit(Headers.empty, 0)).toEqual(new HttpRateLimitDetails({ retryAfterMs: 0 }))
  expect(rateLimit(Headers.empty, undefined)).toBeUndefined()
})

it("finds the request's id", () => {
  // The order of the known names decides, not the order of the headers.
  expect(requestId(Headers.fromInput({ "cf-ray": "ray", "request-id": "id" }))).toBe("id")
})

// Some bodies outweigh their status: words about safety or context size turn a 500 into a reason
// that isn't retried. For a 429 only the code `insufficient_quota` means a used-up account; the
// sentence "Quota exceeded" remains a rate limit.
it.each([
  [500, "blocked for safety reasons", { _tag: "ContentPolicy", retryable: false }],
  [401, "", { _tag: "Authentication", kind: "invalid" }],
  [403, "", { _tag: "Authentication", kind: "insufficient-permissions" }],
  [429, '{"code":"insufficient_quota"}', { _tag: "QuotaExceeded", retryable: false }],
  [429, "Quota exceeded for metric: requests. Please retry in 30s.", { _tag: "RateLimit" }],
  [429, "slow down", { _tag: "RateLimit", retryable: true, retryAfterMs: 7 }],
  [400, "maximum context length is 8192 tokens", { _tag: "InvalidRequest", classification: "context-overflow" }],
  [500, "Context size has been exceeded.", { _tag: "InvalidRequest", classification: "context-overflow" }],
  [500, '{"error":"could not decode the image"}', { _tag: "InvalidRequest", retryable: false }],
  [500, '{"error":{"message":"Assistant response prefill is odd"}}', { _tag: "InvalidRequest", retryable: false }],
  [413, "", { _tag: "InvalidRequest", message: "Provider request failed with HTTP 413" }],
  [503, "x".repeat(500), { _tag: "ProviderInternal", status: 503, retryAfterMs: 7, retryable: true }],
  [418, "teapot", { _tag: "UnknownProvider", status: 418, message: "Provider request failed with HTTP 418: teapot" }],
])("status %s with %j", (status, body, reason) => {
  const request = new HttpRequestDetails({ method: "POST", url: "", headers: {} })
  // The 7 ms should come back in the reasons that carry a wait, here those for 429 and 503.
  const http = new HttpContext({ request, body, rateLimit: new HttpRateLimitDetails({ retryAfterMs: 7 }) })
  expect(classify(status, http)).toMatchObject(reason)
})

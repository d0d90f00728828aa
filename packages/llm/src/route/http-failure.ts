// Says what an error status means: reads the headers and the body of the answer and chooses the reason.
import { DateTime, Result } from "effect"
import { Headers } from "effect/http"
import {
  Authentication,
  ContentPolicy,
  type HttpContext,
  HttpRateLimitDetails,
  InvalidRequest,
  type LLMErrorReason,
  ProviderInternal,
  QuotaExceeded,
  RateLimit,
  UnknownProvider,
} from "../schema/errors.ts"
import { isContextOverflow, isTemplateRefusal } from "../utils/refusal-words.ts"

/**
 * `Number("")` is 0, so blank text is turned into NaN first; otherwise an empty header would read
 * as a wait of zero.
 */
const decimal = (text: string | undefined) => (text?.trim() ? Number(text) : Number.NaN)

/** How long the provider asks to wait, in milliseconds. */
export const retryAfter = (headers: Headers.Headers, now: number): number | undefined => {
  const milliseconds = decimal(headers["retry-after-ms"])
  // A value that isn't a number falls through to `retry-after` instead of ending the search.
  if (Number.isFinite(milliseconds)) return Math.max(0, milliseconds)
  const text = headers["retry-after"]
  if (!text) return undefined
  const seconds = decimal(text)
  if (Number.isFinite(seconds)) return Math.max(0, seconds * 1000)
  // What isn't a number of seconds may be an HTTP date, which is turned into its distance from
  // `now`: five seconds ahead gives 5000, a past date 0.
  const date = Headers.parseHttpDate(text)
  return Result.isSuccess(date) ? Math.max(0, DateTime.toEpochMillis(date.success) - now) : undefined
}

/**
 * The two families put the kind on different sides of the name. In the second, the greedy name
 * gives back just the ending, so "anthropic-ratelimit-input-tokens-remaining" splits into
 * "input-tokens" and "remaining".
 */
const limitHeaders = [
  /^x-ratelimit-(?<kind>limit|remaining|reset)-(?<name>.+)$/,
  /^anthropic-ratelimit-(?<name>.+)-(?<kind>limit|remaining|reset)$/,
]

export const rateLimit = (
  headers: Headers.Headers,
  retryAfterMs: number | undefined,
): HttpRateLimitDetails | undefined => {
  const found = Object.entries(headers).flatMap(([header, value]) => {
    const groups = limitHeaders.map((pattern) => pattern.exec(header)?.groups).find((match) => match !== undefined)
    return groups ? [{ kind: groups.kind, name: groups.name!, value }] : []
  })
  // Compared with undefined because a wait of 0 has to be kept.
  if (retryAfterMs === undefined && found.length === 0) return undefined
  // A kind without headers stays undefined instead of becoming an empty object.
  const valuesOf = (kind: string) => {
    const entries = found.filter((each) => each.kind === kind).map(({ name, value }) => [name, value])
    return entries.length > 0 ? Object.fromEntries(entries) : undefined
  }
  return new HttpRateLimitDetails({
    retryAfterMs,
    limit: valuesOf("limit"),
    remaining: valuesOf("remaining"),
    reset: valuesOf("reset"),
  })
}

/**
 * In order of preference: `cf-ray` counts only when none of the others is present.
 */
const requestIdHeaders = [
  "x-request-id",
  "request-id",
  "x-amzn-requestid",
  "x-amz-request-id",
  "x-goog-request-id",
  "cf-ray",
]

export const requestId = (headers: Headers.Headers): string | undefined =>
  requestIdHeaders.map((name) => headers[name]).find((value) => value !== undefined)

/**
 * A body of exactly 500 characters is still quoted. A longer one is left out of the message but
 * stays available in `http`.
 */
const LONGEST_BODY_IN_MESSAGE = 500

const contentPolicy = /content[-_\s]?policy|content_filter|safety/i
/** The code of an account that is used up. Providers use the same sentences for limits that pass within a minute. */
const quota = /insufficient_quota/

/**
 * The order of the checks decides. Words about content policy come before any status, so a 500
 * that mentions safety doesn't become a `ProviderInternal`, which may be retried.
 */
export const classify = (status: number, http: HttpContext): LLMErrorReason => {
  const body = http.body ?? ""
  const detail = body && body.length <= LONGEST_BODY_IN_MESSAGE ? `: ${body}` : ""
  const common = { message: `Provider request failed with HTTP ${status}${detail}`, http }
  const retryAfterMs = http.rateLimit?.retryAfterMs

  if (contentPolicy.test(body)) return new ContentPolicy(common)
  if (status === 401) return new Authentication({ ...common, kind: "invalid" })
  if (status === 403) return new Authentication({ ...common, kind: "insufficient-permissions" })
  if (status === 429) {
    return quota.test(body)
      ? new QuotaExceeded(common)
      : new RateLimit({ ...common, retryAfterMs, rateLimit: http.rateLimit })
  }
  // The words alone don't make a request invalid: a 503 that mentions an overflow still ends up as
  // `ProviderInternal`.
  const isOverflow = isContextOverflow(body)
  // llama.cpp gives 500 for both.
  const isRefused = status === 500 && (isOverflow || isTemplateRefusal(body))
  if (isRefused || [400, 404, 409, 413, 422].includes(status)) {
    // Spreading `false` adds nothing, so `classification` is absent unless the context overflowed.
    return new InvalidRequest({ ...common, ...(isOverflow && { classification: "context-overflow" }) })
  }
  // A 500 gets here only when its body doesn't blame the request. Other statuses that no check
  // caught, such as 418, are left for the last line.
  if (status >= 500) return new ProviderInternal({ ...common, status, retryAfterMs })
  return new UnknownProvider({ ...common, status })
}

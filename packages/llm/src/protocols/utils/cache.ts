// The budget of cache marks of one request, for the providers that take only a few: first come, first served.
import { Effect } from "effect"
import type { CacheHint } from "../../schema/options.ts"

export interface Breakpoints {
  readonly cap: number
  remaining: number
  dropped: number
}

export const newBreakpoints = (cap: number): Breakpoints => ({ cap, remaining: cap, dropped: 0 })

export const ttlBucket = (ttlSeconds = 0) => (ttlSeconds >= 3600 ? "1h" : undefined)

/** The lifetime of the mark that a hint is granted; nothing without a hint, or once the budget is used up. */
export const takeBreakpoint = (budget: Breakpoints, hint: CacheHint | undefined): { ttl?: "1h" } | undefined => {
  if (!hint) return undefined
  if (budget.remaining <= 0) {
    budget.dropped++
    return undefined
  }
  budget.remaining--
  const ttl = ttlBucket(hint.ttlSeconds)
  return ttl ? { ttl } : {}
}

export const warnOfDropped = (label: string, { dropped, cap }: Breakpoints) =>
  dropped > 0
    ? Effect.logWarning(`${label}: dropped ${dropped} cache breakpoint(s); the API allows at most ${cap} per request.`)
    : Effect.void

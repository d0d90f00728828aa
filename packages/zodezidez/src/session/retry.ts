// Decides which failures of a model call are worth another attempt, and when it is made. A provider that turns requests
// away for now is asked again for a minute, or after the few minutes for which it asks itself; one whose answers break off,
// three times; one that is broken or out of reach, until it answers or the user stops the work; one that a gateway has lost,
// for a minute in the middle of a turn. Clients hear what is being waited for as the session's status.

import * as Address from "@zodezidez/core/provider/addresses"
import { soundsTransient } from "@zodezidez/core/util/transient-text"
import * as SessionV1 from "@zodezidez/core/v1/session"
import { isRecord } from "@zodezidez/llm/utils/record"
import { Cause, Duration, Effect, Schedule } from "effect"
import { json } from "../provider/error.ts"
import type * as SessionStatus from "./status.ts"

export const RETRY_INITIAL_DELAY = 2000
export const RETRY_BACKOFF_FACTOR = 2
export const RETRY_MAX_DELAY_NO_HEADERS = 30_000
/** The pauses, all together, before a call that is turned away ends with the provider's words. */
const RETRY_REFUSED_TIME = 60_000
/** The same for one whose answer breaks off each time. Each part of an answer costs the user as much as a whole one. */
const RETRY_BROKEN_TIME = 14_000
/** Some ask for a few milliseconds, also while they turn everything away. */
const RETRY_SHORTEST_REQUEST = 1000
/** A provider that asks for a longer pause is not waited for. */
const RETRY_LONGEST_REQUEST = 10 * 60_000
/** The longest that a timer can run. */
export const RETRY_MAX_DELAY = 2 ** 31 - 1

export interface Verdict {
  readonly message: string
  /** A way out that the user is offered meanwhile. */
  readonly action?: SessionStatus.RetryAction | undefined
}

type APIError = typeof SessionV1.APIError.Schema.Type

/** Nothing when another attempt is pointless. */
export const retryable = (error: SessionV1.AssistantError, provider: string): Verdict | undefined => {
  // An overflow needs a compaction, not another attempt.
  if (SessionV1.ContextOverflowError.isInstance(error)) return undefined
  if (SessionV1.APIError.isInstance(error)) return retryableAnswer(error, provider)

  const message = "message" in error.data ? error.data.message : undefined
  if (typeof message !== "string") return undefined
  const lower = message.toLowerCase()
  if (lower.includes("too_many_requests")) return { message: "Too Many Requests" }
  if (lower.includes("exhausted") || lower.includes("unavailable")) return { message: "Provider is overloaded" }
  return soundsTransient(message) ? { message } : undefined
}

/** The codes with which a provider refuses a request for good, also when it has begun to answer. */
const FINAL = /"code"\s*:\s*"?(?:4(?!08|29)\d\d\b|insufficient_quota|usage_not_included|invalid_prompt)/

/** An answer that ends early is the same event to the user, whatever words come with it. */
const afterBrokenAnswer = (error: SessionV1.AssistantError): Verdict | undefined => {
  if (error.name === "UnknownError") return { message: error.data.message }
  if (!SessionV1.APIError.isInstance(error) || isRefusal(error)) return undefined
  const { message, responseBody = "" } = error.data
  return FINAL.test(responseBody) ? undefined : { message }
}

/** A provider that has no answer, or only a 5xx, is waited for. */
const isOutOfReach = (error: SessionV1.AssistantError) =>
  SessionV1.APIError.isInstance(error) && (error.data.statusCode ?? 500) >= 500

const isRefusal = ({ data: { statusCode = 0 } }: APIError) => statusCode >= 400 && statusCode < 500

const retryableAnswer = (error: APIError, provider: string): Verdict | undefined => {
  const { data } = error
  const { message, statusCode = 0, isRetryable, responseBody } = data
  // The words of a refusal may sound passing: "can only afford 500 tokens". Its status tells.
  const soundsPassing = !isRefusal(error) && [message, responseBody].some(soundsTransient)
  if (!isRetryable && statusCode < 500 && !soundsPassing) return undefined
  if (responseBody?.includes("FreeUsageLimitError")) return freeLimit(provider)
  if (responseBody?.includes("BriskUsageLimitError")) {
    return planLimit(provider, responseBody, data.responseHeaders?.["retry-after"])
  }
  return { message: message.includes("Overloaded") ? "Provider is overloaded" : message }
}

const freeLimit = (provider: string): Verdict => {
  const link = Address.subscription()
  return {
    message: "Free usage exceeded, subscribe to Brisk",
    action: {
      reason: "free_tier_limit",
      provider,
      title: "Free limit reached",
      message: "A paid ZodezIdez Brisk plan is available.",
      label: "subscribe",
      ...(link && { link }),
    },
  }
}

const planLimit = (provider: string, responseBody: string, retryAfter: string | undefined): Verdict => {
  const metadata = json(responseBody)?.metadata
  const text = (key: string) => (isRecord(metadata) ? String(metadata[key] ?? "") : "")
  const limit = text("limitName") ? `${text("limitName")} usage limit` : "Usage limit"
  const message = `${limit} reached. It will reset in ${resetText(retryAfter)}. To continue using this model now, enable usage from your available balance`
  const website = Address.website()
  const link = website && `${website}/workspace/${encodeURIComponent(text("workspace"))}/brisk`
  return {
    message: link ? `${message} - ${link}` : message,
    action: {
      reason: "account_rate_limit",
      provider,
      title: "Brisk limit reached",
      message,
      label: "open settings",
      ...(link && { link }),
    },
  }
}

/** A header's number; a blank text is none. */
const toNumber = (text: string | undefined) => (text?.trim() ? Number(text) : Number.NaN)

/** A header's seconds in words, in full minutes. */
export const resetText = (header: string | undefined): string => {
  const total = Math.ceil(Math.max(0, toNumber(header)) / 60)
  if (Number.isNaN(total)) return ""
  const days = amount(Math.floor(total / 1440), "day")
  const hours = amount(Math.floor((total % 1440) / 60), "hour")
  const minutes = amount(total % 60, "minute")
  return (days ? [days, hours] : [hours, minutes]).filter(Boolean).join(" ") || "less than a minute"
}

const amount = (count: number, unit: string) => (count === 0 ? "" : `${count} ${unit}${count === 1 ? "" : "s"}`)

/** The milliseconds before the attempt after the given one, counted from 1. */
export const delay = (attempt: number, error?: APIError, now = Date.now()): number => {
  const headers = error?.data.responseHeaders
  const backoff = RETRY_INITIAL_DELAY * RETRY_BACKOFF_FACTOR ** (attempt - 1)
  const wait = headers ? (requested(headers, now) ?? backoff) : Math.min(backoff, RETRY_MAX_DELAY_NO_HEADERS)
  return Math.min(wait, RETRY_MAX_DELAY)
}

/** What the provider asks for, if that is a wait at all. */
const requested = (headers: Readonly<Record<string, string>>, now: number) => {
  const after = headers["retry-after"]
  const seconds = toNumber(after)
  const pause = [
    toNumber(headers["retry-after-ms"]),
    Math.ceil(seconds * 1000),
    Number.isNaN(seconds) ? Math.ceil(Date.parse(after ?? "") - now) : Number.NaN,
  ].find((wait) => wait > 0)
  return pause && Math.max(pause, RETRY_SHORTEST_REQUEST)
}

export interface Status extends Verdict {
  readonly attempt: number
  /** When the next attempt is made, in epoch milliseconds. */
  readonly next: number
}

interface Task {
  readonly parse: (failure: unknown) => SessionV1.AssistantError
  readonly set: (status: Status) => Effect.Effect<void>
}

/** So a gateway tells that it can't reach the provider behind it, which may be back in a moment. */
const isLost = (error: SessionV1.AssistantError): error is APIError =>
  SessionV1.APIError.isInstance(error) &&
  error.data.statusCode === 424 &&
  error.data.responseHeaders?.["retry-after"] !== undefined

/** Repeats a task while its provider is lost, if that has answered in this turn. A first prompt fails at once. */
export const reconnection = ({ parse, isUnderway, set }: Task & { readonly isUnderway: Effect.Effect<boolean> }) =>
  Schedule.fromStepWithMetadata(
    Effect.succeed(
      Effect.fnUntraced(function* ({ input, attempt, now, elapsed }: Schedule.InputMetadata<unknown>) {
        const error = parse(input)
        // By the clock: it can take long to find that nobody answers.
        const left = RETRY_REFUSED_TIME - elapsed
        if (!isLost(error) || left <= 0 || !(yield* isUnderway)) return yield* Cause.done(attempt)
        const wait = Math.min(delay(attempt, error, now), left)
        yield* set({ attempt, message: error.data.message, next: now + wait })
        return [attempt, Duration.millis(wait)] as [number, Duration.Duration]
      }),
    ),
  )

/** Repeats a failing task for as long as its failures are worth it and its time is not up. */
export const policy = ({
  provider,
  parse,
  hasBegun = () => false,
  set,
}: Task & {
  readonly provider: string
  /** Whether the task has brought a part of its answer. */
  readonly hasBegun?: () => boolean
}) =>
  Schedule.fromStepWithMetadata(
    Effect.sync(() => {
      let waited = 0
      return ({ input, attempt, now }: Schedule.InputMetadata<unknown>) => {
        const error = parse(input)
        const answer = SessionV1.APIError.isInstance(error) ? error : undefined
        const isLimited = hasBegun() || !isOutOfReach(error)
        const left = (hasBegun() ? RETRY_BROKEN_TIME : RETRY_REFUSED_TIME) - waited
        const verdict = retryable(error, provider) ?? (hasBegun() ? afterBrokenAnswer(error) : undefined)
        if (!verdict || (isLimited && left <= 0)) return Cause.done(attempt)
        const pause = requested(answer?.data.responseHeaders ?? {}, now)
        if (pause !== undefined && pause > RETRY_LONGEST_REQUEST) return Cause.done(attempt)
        // Before its time is up, the provider would only refuse again.
        const wait = pause ?? Math.min(delay(attempt, answer, now), isLimited ? left : RETRY_MAX_DELAY)
        if (isLimited) waited += wait
        return Effect.as(set({ attempt, ...verdict, next: now + wait }), [attempt, Duration.millis(wait)] as [
          number,
          Duration.Duration,
        ])
      }
    }),
  )

/*
 * Checks when a failed model call is tried again, how long the pauses are and when the attempts
 * end. The first tables call `retryable`, `resetText` and `delay` directly. The later ones run a
 * whole schedule through `repeatBy`, which retries a task that fails on purpose while the test
 * clock moves on. The statuses that the schedule sets are gathered in `told`, so its `next` values
 * are the times of the attempts, counted from the clock's zero.
 */
import { it } from "@effect/vitest"
import type * as SessionV1 from "@zodezidez/core/v1/session"
import { type Duration, Effect, Exit, type Schedule } from "effect"
import { TestClock } from "effect/testing"
import { afterEach, describe, expect, vi } from "vitest"
import { delay, policy, reconnection, resetText, retryable, type Status } from "./retry.ts"

type APIError = typeof SessionV1.APIError.Schema.Type
/**
 * Neither retryable nor with a status by default, so a case has to name whatever is to earn
 * another attempt.
 */
const answer = (data: Partial<APIError["data"]> = {}): APIError => ({
  name: "APIError",
  data: { message: "No", isRetryable: false, ...data },
})
const unknown = (message: string): SessionV1.AssistantError => ({ name: "UnknownError", data: { message } })

afterEach(() => vi.unstubAllEnvs())

describe("another attempt", () => {
  // The second value is the verdict's message, and undefined stands for no further attempt. A
  // status of 500 is enough although `isRetryable` is false, while the "overloaded" in the body of
  // a 400 doesn't count: words are weighed only outside the range from 400 to 499. An answer
  // without a status has 0 and is judged by its words.
  it.each<[SessionV1.AssistantError, string | undefined]>([
    [answer({ isRetryable: true }), "No"],
    [answer({ statusCode: 500 }), "No"],
    [answer({ statusCode: 400, message: "Provider returned error", responseBody: "overloaded" }), undefined],
    [answer({ statusCode: 402, message: "You can only afford 500" }), undefined],
    [answer({ message: "Overloaded" }), "Provider is overloaded"],
    [answer({ responseBody: '{"error":"rate_limit"}' }), "No"],
    [answer({ responseBody: '{"status":503}' }), "No"],
    // Digits of a longer number say nothing about the status.
    [answer({ message: "Pass at most 15000 or 1,500 or 500.5 words" }), undefined],
    [{ name: "ContextOverflowError", data: { message: "rate limit" } }, undefined],
    [{ name: "MessageOutputLengthError", data: {} }, undefined],
    [unknown("Temporarily Unavailable"), "Provider is overloaded"],
    [unknown("too_many_requests"), "Too Many Requests"],
    [unknown("read ECONNRESET"), "read ECONNRESET"],
    [unknown("The user dismissed this question"), undefined],
  ])("after %j: %s", (error, message) => {
    expect(retryable(error, "provider")?.message).toBe(message)
  })

  it("offers a way out of a plan's limit", () => {
    vi.stubEnv("ZODEZIDEZ_WEBSITE_URL", "https://web.test")
    const responseBody = JSON.stringify({
      type: "BriskUsageLimitError",
      metadata: { workspace: "wrk/1", limitName: "Weekly" },
    })
    // A 429 is a refusal, so its words don't count and `isRetryable` has to let it through. The
    // 3601 seconds are rounded up to 61 minutes, hence "1 hour 1 minute".
    const error = answer({
      statusCode: 429,
      isRetryable: true,
      responseBody,
      responseHeaders: { "retry-after": "3601" },
    })
    // The slash of the workspace is encoded, or it would split the path in two.
    const link = "https://web.test/workspace/wrk%2F1/brisk"
    const message =
      "Weekly usage limit reached. It will reset in 1 hour 1 minute. To continue using this model now, enable usage from your available balance"
    expect(retryable(error, "zodezidez")).toEqual({
      message: `${message} - ${link}`,
      action: {
        reason: "account_rate_limit",
        provider: "zodezidez",
        title: "Brisk limit reached",
        message,
        label: "open settings",
        link,
      },
    })
    // Holds the name of the limit but isn't JSON. Without metadata the message falls back to
    // "Usage limit" instead of failing.
    const broken = answer({ isRetryable: true, responseBody: "BriskUsageLimitError" })
    expect(retryable(broken, "zodezidez")?.message).toMatch(/^Usage limit reached\./)
  })
})

// Minutes are rounded up before they are split: 3599 seconds make 60 minutes, which is "1 hour"
// with the empty minutes left out. From a day on the minutes are dropped. A header that is no
// number gives an empty text.
it.each([
  ["0", "less than a minute"],
  ["59.5", "1 minute"],
  ["3599", "1 hour"],
  ["7200", "2 hours"],
  ["90000", "1 day 1 hour"],
  ["soon", ""],
  [undefined, ""],
])("a limit that ends after %s seconds resets in '%s'", (header, text) => {
  expect(resetText(header)).toBe(text)
})

describe("the wait", () => {
  // A whole second, since the dates in the headers carry no milliseconds and the waits are
  // compared exactly.
  const now = Date.UTC(2030, 0, 1)
  // Without an error the backoff stops at 30 seconds; headers lift that cap even when they are
  // empty, so the fifth wait is 32 seconds. A date in the past is a negative wait and falls back
  // to the backoff. A request for 5 ms is raised to 1000, and 99999999 seconds are cut to what a
  // timer can hold.
  it.each<[Record<string, string> | undefined, Array<number>]>([
    [undefined, [2000, 4000, 8000, 16_000, 30_000, 30_000]],
    [{}, [2000, 4000, 8000, 16_000, 32_000, 64_000]],
    [{ "retry-after": "120", "retry-after-ms": "1500" }, [1500, 1500]],
    [{ "retry-after": "1.0001" }, [1001]],
    [{ "retry-after": new Date(now + 5000).toUTCString() }, [5000]],
    [{ "retry-after": new Date(now - 5000).toUTCString() }, [2000, 4000]],
    // Zero would call a provider in trouble as fast as it can answer.
    [{ "retry-after": "0", "retry-after-ms": "-1" }, [2000, 4000]],
    [{ "retry-after-ms": "5" }, [1000, 1000]],
    [{ "retry-after": "99999999" }, [2 ** 31 - 1]],
  ])("with the headers %j is %j", (responseHeaders, waits) => {
    const error = responseHeaders && answer({ responseHeaders })
    // Attempts count from 1, the index from 0.
    expect(waits.map((_, index) => delay(index + 1, error, now))).toEqual(waits)
  })
})

/** Runs a task that ends with these failures, one after another, and the last of them again and again. */
const repeatBy = Effect.fnUntraced(function* (
  scheduleFor: (task: Parameters<typeof reconnection>[0]) => Schedule.Schedule<number, unknown>,
  failures: ReadonlyArray<SessionV1.AssistantError>,
  time: Duration.Input,
) {
  // Also the counter of the failures: the schedule sets one status before each retry, so its
  // length is the index of the next failure.
  const told: Array<Status> = []
  // Suspended so that the length is read anew at each attempt; otherwise the first failure would
  // come every time.
  const task = Effect.suspend(() => Effect.fail(failures[told.length] ?? failures.at(-1)!))
  // The flip turns the last failure into a success, which is why the tests expect `Exit.succeed`
  // of an error. The task runs in a fiber of its own because it sleeps until the clock below is
  // moved.
  const running = yield* task.pipe(
    Effect.retry(
      scheduleFor({
        parse: (failure) => failure as SessionV1.AssistantError,
        isUnderway: Effect.succeed(true),
        set: (status) => Effect.sync(() => void told.push(status)),
      }),
    ),
    Effect.flip,
    Effect.forkChild,
  )
  yield* TestClock.adjust(time)
  // Undefined as long as the task still waits for its next attempt.
  return { told, end: running.pollUnsafe() }
})

const repeat = (failures: ReadonlyArray<SessionV1.AssistantError>, time: Duration.Input, hasBegun = false) =>
  repeatBy((task) => policy({ ...task, provider: "provider", hasBegun: () => hasBegun }), failures, time)

it.effect("repeats a task until a failure isn't worth it, and tells when the next attempt is made", () =>
  Effect.gen(function* () {
    const seven = answer({ isRetryable: true, responseHeaders: { "retry-after": "7" } })
    // The first failure waits 2000 ms, the second is made at that time and asks for 7000 more, so
    // the third comes at 9000, just when the clock stops. It has no verdict and ends the run.
    const { told, end } = yield* repeat([unknown("rate limit"), seven, unknown("gone for good")], "9 seconds")
    expect(end).toEqual(Exit.succeed(unknown("gone for good")))
    expect(told).toEqual([
      { attempt: 1, message: "rate limit", next: 2000 },
      { attempt: 2, message: "No", next: 9000 },
    ])
  }),
)

it.effect.each<SessionV1.AssistantError>([
  answer({ isRetryable: true }),
  answer({ statusCode: 200 }),
  unknown("Nobody knows these words"),
])("asks a provider three times more that breaks off in mid-answer each time: %j", (broken) =>
  Effect.gen(function* () {
    const { told, end } = yield* repeat([broken], "1 hour", true)
    // The pauses of 2000, 4000 and 8000 use up the 14,000 ms for broken answers, so the fourth
    // failure is the last.
    expect(told.map(({ next }) => next)).toEqual([2000, 6000, 14_000])
    expect(end).toEqual(Exit.succeed(broken))
  }),
)

it.effect(
  "waits without end for a provider that has not begun to answer, and not for one that refuses in mid-answer",
  () =>
    Effect.gen(function* () {
      // No status counts as out of reach, for which no time limit holds, so the task is still
      // waiting after an hour.
      expect((yield* repeat([answer({ isRetryable: true })], "1 hour")).end).toBeUndefined()
      // The status is 200 because the answer had begun. The code in the body is what marks it as
      // final.
      const refused = answer({ statusCode: 200, responseBody: '{"error":{"code":402}}' })
      expect((yield* repeat([refused], "1 hour", true)).told).toEqual([])
    }),
)

// Without headers the pauses are 2, 4, 8, 16 and 30 seconds, which add up to the minute. A
// requested pause isn't shortened to the time left: after 50 seconds another 25 are granted, and
// only then is the minute over. 600 seconds are just allowed, 601 end the run at once.
it.effect.each<readonly [number, APIError["data"]["responseHeaders"], ReadonlyArray<number>]>([
  [429, undefined, [2000, 6000, 14_000, 30_000, 60_000]],
  [429, { "retry-after": "25" }, [25_000, 50_000, 75_000]],
  [429, { "retry-after": "600" }, [600_000]],
  [429, { "retry-after": "601" }, []],
  // The stream had begun, and then brought an error.
  [200, undefined, [2000, 6000, 14_000, 30_000, 60_000]],
])("asks a provider that turns it away for a minute: %j", ([statusCode, responseHeaders, times]) =>
  Effect.gen(function* () {
    const busy = answer({ statusCode, isRetryable: true, responseHeaders })
    const { told, end } = yield* repeat([busy], "10 minutes")
    expect(told.map(({ next }) => next)).toEqual(times)
    expect(end).toEqual(Exit.succeed(busy))
  }),
)

// Here the pause is shortened: after two of 25 seconds only 10 of the minute are left, so the last
// attempt is made at 60,000. Both the status 424 and a `retry-after` are needed, or nothing is
// repeated.
it.effect.each<readonly [APIError["data"]["statusCode"], APIError["data"]["responseHeaders"], ReadonlyArray<number>]>([
  [424, { "retry-after": "25" }, [25_000, 50_000, 60_000]],
  [424, { "retry-after": "3600" }, [60_000]],
  [424, {}, []],
  [403, { "retry-after": "25" }, []],
])("waits a minute for a provider that a gateway has lost: %j", ([statusCode, responseHeaders, times]) =>
  Effect.gen(function* () {
    const lost = answer({ statusCode, responseHeaders })
    const { told, end } = yield* repeatBy(reconnection, [lost], "10 minutes")
    expect(told.map(({ next }) => next)).toEqual(times)
    expect(end).toEqual(Exit.succeed(lost))
  }),
)

/*
 * Drives `trackCalls` through its hooks on a test clock, collecting each published list to check
 * how often it publishes and what comes last.
 */
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { TestClock } from "effect/testing"
import { expect } from "vitest"
import { type DisplayedCall, trackCalls } from "./progress.ts"

it.effect("publishes a few times a second however many calls there are, and the last state always", () =>
  Effect.gen(function* () {
    const published: Array<ReadonlyArray<DisplayedCall>> = []
    yield* Effect.scoped(
      Effect.gen(function* () {
        const { hooks } = yield* trackCalls((calls) => Effect.sync(() => void published.push(calls)))
        for (let index = 0; index < 100; index++) {
          const call = { index, name: "a.b", input: [index] }
          yield* hooks.onToolCallStart!(call)
          yield* TestClock.adjust(10)
          yield* hooks.onToolCallEnd!({ ...call, durationMs: 10, outcome: "success" })
        }
      }),
    )
    // The calls take 100 × 10 ms, one second, which at one update per 250 ms makes about five with
    // the final one.
    expect(published.length).toBeGreaterThan(2)
    expect(published.length).toBeLessThan(7)
    // An input that is no record is shown wrapped in `input`.
    expect(published.at(-1)![99]).toEqual({ tool: "a.b", status: "completed", input: { input: [99] } })
  }),
)

/*
 * Follows background jobs from their start to completion, failure, cancellation, promotion and the
 * end of their registry. Most runs are held by a gate that the test opens or fails, and a shared
 * log shows which runs began and which were interrupted. Time comes from the test clock, which
 * stands at 0 and moves only through `adjust`; that makes the timestamps exact and also gives
 * forked fibers their turn.
 */
import { it } from "@effect/vitest"
import { Deferred, Effect, Exit, Fiber, Scope } from "effect"
import { TestClock } from "effect/testing"
import { describe, expect } from "vitest"
import * as BackgroundJob from "./background-job.ts"

const text = (value: string) => Effect.succeed(value)

/** A run that waits for its gate, and notes when it starts and when it is interrupted. */
const gated = (name: string, log: Array<string>) => {
  // Made without an effect, so that the helper can return the gate and the run together from a
  // plain function.
  const gate = Deferred.makeUnsafe<string, Error>()
  // The start is logged when the run is executed, not when it is built, so a run that a job never
  // reaches leaves no line.
  const run = Effect.andThen(
    Effect.sync(() => log.push(`${name} starts`)),
    Effect.onInterrupt(Deferred.await(gate), () => Effect.sync(() => log.push(`${name} is interrupted`))),
  )
  return { gate, run }
}

/**
 * Waits without a limit and keeps the job's info alone.
 */
const ended = (jobs: BackgroundJob.Interface, id: string) => Effect.map(jobs.wait({ id }), ({ info }) => info)

describe("a job", () => {
  it.effect("runs what it is given in turn, and keeps the last output", () =>
    Effect.gen(function* () {
      const jobs = yield* BackgroundJob.make
      const log: Array<string> = []
      const first = gated("first", log)
      const metadata = { sessionId: "ses_1" }
      const info = yield* jobs.start({ id: "job_1", type: "task", title: "t", metadata, run: first.run })
      expect(info).toEqual({ id: "job_1", type: "task", title: "t", metadata, status: "running", started_at: 0 })
      // The id belongs to a running job, so the call returns that job unchanged. The log below
      // shows that the new run was dropped.
      expect(yield* jobs.start({ id: "job_1", type: "other", run: gated("dropped", log).run })).toEqual(info)
      const more = Effect.andThen(
        Effect.sync(() => log.push("second starts")),
        text("second"),
      )
      // True means that the run was queued. It begins only after the first one is over, as the log
      // shows while the gate is still shut.
      expect(yield* jobs.extend({ id: "job_1", run: more })).toBe(true)
      yield* TestClock.adjust(5)
      expect(log).toEqual(["first starts"])
      yield* Deferred.succeed(first.gate, "first")
      // The second output has replaced the first, and the job ends at 5, where the clock was left.
      expect(yield* ended(jobs, "job_1")).toEqual({ ...info, status: "completed", output: "second", completed_at: 5 })
      expect(log).toEqual(["first starts", "second starts"])

      // A job that has ended takes no more runs, but its id can be started afresh, with a new
      // start time.
      expect(yield* jobs.extend({ id: "job_1", run: more })).toBe(false)
      const again = yield* jobs.start({ id: "job_1", type: "task", run: Effect.never })
      expect(again).toMatchObject({ status: "running", started_at: 5 })
      expect((yield* jobs.start({ type: "task", run: text("") })).id).toMatch(/^job_/)
    }),
  )

  it.effect("ends with the first run that fails", () =>
    Effect.gen(function* () {
      const jobs = yield* BackgroundJob.make
      const log: Array<string> = []
      const second = gated("second", log)
      yield* jobs.start({ id: "a", type: "task", run: text("first") })
      yield* jobs.extend({ id: "a", run: second.run })
      yield* jobs.extend({ id: "a", run: gated("third", log).run })
      yield* Deferred.fail(second.gate, new Error("no network"))
      // The output of the last successful run survives the failure, and the error is reduced to
      // its message. The third run is missing from the log, so a failure drops what is queued
      // behind it.
      expect(yield* ended(jobs, "a")).toMatchObject({ status: "error", error: "no network", output: "first" })
      expect(log).toEqual(["second starts"])
      // A run that interrupts itself counts as cancelled, not as failed.
      yield* jobs.start({ id: "b", type: "task", run: Effect.interrupt })
      expect(yield* ended(jobs, "b")).toMatchObject({ status: "cancelled" })
    }),
  )

  it.effect("is cancelled, also by its own clean-up, and those who wait are told", () =>
    Effect.gen(function* () {
      const jobs = yield* BackgroundJob.make
      const log: Array<string> = []
      // The clean-up cancels the very job whose cancellation set it off. If that inner call waited
      // for the job to end, each would wait for the other and the test would hang.
      const run = Effect.onInterrupt(gated("run", log).run, () => jobs.cancel("a"))
      yield* jobs.start({ id: "a", type: "task", run })
      // Forked before the job is cancelled, so it is the cancellation that has to wake it.
      const waiting = yield* Effect.forkChild(ended(jobs, "a"))
      yield* TestClock.adjust(3)
      const info = yield* jobs.cancel("a")
      expect(info).toMatchObject({ status: "cancelled", completed_at: 3 })
      expect(log).toEqual(["run starts", "run is interrupted"])
      expect(yield* Fiber.join(waiting)).toEqual(info)
      // Cancelling an ended job returns its info with the old completion time; an unknown id gives
      // undefined.
      expect([yield* jobs.cancel("a"), yield* jobs.get("a"), yield* jobs.cancel("b")]).toEqual([info, info, undefined])
    }),
  )

  it.effect("is sent to the background once", () =>
    Effect.gen(function* () {
      const jobs = yield* BackgroundJob.make
      let told = 0
      // Suspended, so that the counter rises at each execution and not when the effect is built.
      // It also fails, which must not make the promotion fail.
      const onPromote = Effect.suspend(() => Effect.fail(new Error(`no ${++told}`)))
      yield* jobs.start({ id: "a", type: "task", metadata: { sessionId: "s" }, run: Effect.never, onPromote })
      // Starts at once, so that it is already waiting when the promotion comes.
      const promotion = yield* Effect.forkChild(jobs.waitForPromotion("a"), { startImmediately: true })
      const info = yield* jobs.promote("a")
      expect(info?.metadata).toEqual({ sessionId: "s", background: true })
      // The counter is read after the second promotion and is still 1: repeating it returns the
      // same info without telling anyone again.
      expect([yield* Fiber.join(promotion), yield* jobs.promote("a"), told]).toEqual([info, info, 1])
      // After the promotion there is nothing to wait for, so the info comes back directly.
      expect(yield* jobs.waitForPromotion("a")).toEqual(info)
      yield* jobs.cancel("a")
      expect(yield* jobs.promote("a")).toBeUndefined()
    }),
  )
})

it.effect("waiting has a limit", () =>
  Effect.gen(function* () {
    const jobs = yield* BackgroundJob.make
    const info = yield* jobs.start({ id: "a", type: "task", run: Effect.delay(text("done"), 20) })
    // A limit of 0 returns the current state without any movement of the clock.
    expect(yield* jobs.wait({ id: "a", timeout: 0 })).toEqual({ info, timedOut: true })
    // Both waits begin at 0 and run side by side; one after the other, the second would start only
    // when the first had ended.
    const waiting = yield* Effect.forkChild(
      Effect.all(
        [10, 30].map((timeout) => jobs.wait({ id: "a", timeout })),
        { concurrency: "unbounded" },
      ),
    )
    // Passes the limit of 10 and reaches the end of the job at 20, but not the limit of 30. So the
    // first wait times out and the second sees the job complete.
    yield* TestClock.adjust(20)
    expect(yield* Fiber.join(waiting)).toMatchObject([
      { info: { status: "running" }, timedOut: true },
      { info: { status: "completed" }, timedOut: false },
    ])
    // An unknown job has no info, and that is not reported as a timeout.
    expect(yield* jobs.wait({ id: "b" })).toEqual({ timedOut: false })
  }),
)

it.effect("the end of the registry interrupts every job", () =>
  Effect.gen(function* () {
    // A scope apart from the test's own, so that the registry can be ended here and still be
    // questioned afterwards.
    const scope = yield* Scope.make()
    const jobs = yield* Scope.provide(BackgroundJob.make, scope)
    const log: Array<string> = []
    for (const id of ["a", "b"]) {
      // A subagent's session cancels the session's jobs when it stops.
      yield* jobs.start({ id, type: "task", run: Effect.onInterrupt(gated(id, log).run, () => jobs.cancel(id)) })
    }
    // Lets both runs reach their gates; a run that was interrupted before that would log nothing.
    yield* TestClock.adjust(1)
    yield* Scope.close(scope, Exit.void)
    // Two lines for two jobs: the cancellation from within each clean-up does not interrupt a run
    // twice.
    expect(log.filter((line) => line.endsWith("interrupted"))).toHaveLength(2)
    expect((yield* jobs.list()).map(({ id, status }) => [id, status])).toEqual([
      ["a", "cancelled"],
      ["b", "cancelled"],
    ])
  }),
)

/*
 * Runs the coordinator with drains that the tests end by hand, so no timing is guessed. A drain
 * queues its `force` flag and its `end`, then blocks on `end`. A test takes these with `next`,
 * wakes, joins or interrupts meanwhile, and checks what follows once the drain has ended.
 */
import { expect, it } from "@effect/vitest"
import { Deferred, Effect, Exit, Fiber, Queue } from "effect"
import * as Coordinator from "./run-coordinator.ts"

/** `next` gives each drain as it begins, with the means to end it. `release` holds a drain that is being stopped. */
const start = Effect.fnUntraced(function* (release: Effect.Effect<void> = Effect.void) {
  const begun = yield* Queue.unbounded<{ force: boolean; end: Deferred.Deferred<void, string> }>()
  const drain = Effect.fnUntraced(function* (_: string, force: boolean) {
    const end = yield* Deferred.make<void, string>()
    yield* Effect.onInterrupt(Effect.andThen(Queue.offer(begun, { force, end }), Deferred.await(end)), () => release)
  })
  return { ...(yield* Coordinator.make({ drain })), next: Queue.take(begun) }
})
/**
 * Runs a forked task up to its first wait before the fork returns. Otherwise `wake("b")` could
 * come before `interrupt("b")`, which would then forget it.
 */
const now = { startImmediately: true }

// Three wakes set one flag, so one unforced drain follows in the same entry, whose `done` stays
// open until that ends too.
it.live("follows a drain with one more for any number of wakes, and those who joined wait for both", () =>
  Effect.gen(function* () {
    const { run, wake, next, active } = yield* start()
    const joined = yield* Effect.forkChild(run("a"), now)
    const first = yield* next
    for (const _ of [1, 2, 3]) yield* wake("a")
    yield* Deferred.succeed(first.end, undefined)
    const second = yield* next
    expect([first.force, second.force, joined.pollUnsafe()]).toEqual([true, false, undefined])
    yield* Deferred.succeed(second.end, undefined)
    yield* Fiber.join(joined)
    expect((yield* active).size).toBe(0)
  }),
)

// After a failure `settle` opens a new entry for the pending wake and ends the old `done` with
// "broken", so the joined task doesn't wait for the next drain.
it.live("tells those who joined of a failure, and still follows a wake", () =>
  Effect.gen(function* () {
    const { run, wake, next } = yield* start()
    yield* wake("a")
    const joined = yield* Effect.forkChild(run("a"), now)
    const first = yield* next
    yield* wake("a")
    yield* Deferred.fail(first.end, "broken")
    expect(yield* Fiber.await(joined)).toEqual(Exit.fail("broken"))
    expect([first.force, (yield* next).force]).toEqual([false, false])
  }),
)

it.live("forgets a wake from before an interrupt, and keeps one that comes while the drain stops", () =>
  Effect.gen(function* () {
    // Holds both drains in their interrupt handler, so the wake of "b" surely comes while it
    // stops.
    const stopped = yield* Deferred.make<void>()
    const { wake, interrupt, next, active } = yield* start(Deferred.await(stopped))
    for (const key of ["a", "b"]) yield* Effect.andThen(Effect.andThen(wake(key), next), wake(key))
    const stopping = yield* Effect.forEach(["a", "b"], (key) => Effect.forkChild(interrupt(key), now))
    yield* wake("b")
    yield* Deferred.succeed(stopped, undefined)
    yield* Fiber.joinAll(stopping)
    expect([...(yield* active)]).toEqual(["b"])
    yield* next
  }),
)

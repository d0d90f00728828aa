/*
 * Counts runs to show who shares one. A single permit makes work queue, and since forks start
 * immediately, each `ask` has registered or joined a run before the next line goes on.
 */
import { it } from "@effect/vitest"
import { Effect, Fiber, Semaphore } from "effect"
import { expect } from "vitest"
import * as SharedRun from "./shared-run.ts"

/** Work that takes turns and tells how often it was done. */
const counting = Effect.gen(function* () {
  const turn = yield* Semaphore.make(1)
  const share = SharedRun.make<number, never>()
  let runs = 0
  const count = Effect.andThen(
    Effect.yieldNow,
    Effect.sync(() => ++runs),
  )
  // `begin` comes inside the permit: called before it, the run would stop taking in others while
  // still queued.
  const ask = share("key", (begin) => turn.withPermit(Effect.andThen(begin, count)))
  return { ask: Effect.forkChild(ask, { startImmediately: true }), turn }
})

it.effect("who asks while the work waits for its turn shares it, who asks later does not", () =>
  Effect.gen(function* () {
    const { ask } = yield* counting
    const first = yield* ask
    const others = [yield* ask, yield* ask, yield* ask]
    expect(yield* Fiber.join(first)).toBe(1)
    // The first run had its permit and had begun, so the second asker starts run 2 and the next
    // two join it.
    expect(yield* Effect.forEach(others, Fiber.join)).toEqual([2, 2, 2])
    expect(yield* Effect.flatMap(ask, Fiber.join)).toBe(3)
  }),
)

it.effect("the others get their answer when the one who asked first gives up", () =>
  Effect.gen(function* () {
    const { ask, turn } = yield* counting
    yield* turn.take(1)
    const first = yield* ask
    const others = [yield* ask, yield* ask]
    // Interrupted while queued, it never counted. The others wake without an outcome and ask
    // again, sharing run 1.
    yield* Fiber.interrupt(first)
    yield* turn.release(1)
    expect(yield* Effect.forEach(others, Fiber.join)).toEqual([1, 1])
  }),
)

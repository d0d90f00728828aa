/*
 * Holds one key's lock open with a deferred while other tasks queue or use another key. A shared
 * log records the order, and the mutex's size shows which keys it still remembers.
 */
import { it } from "@effect/vitest"
import { Deferred, Effect, Fiber } from "effect"
import { expect } from "vitest"
import * as KeyedMutex from "./keyed-mutex.ts"

it.effect("runs one task at a time for a key, others beside it, and forgets keys without users", () =>
  Effect.gen(function* () {
    const mutex = yield* KeyedMutex.make
    const open = yield* Deferred.make<void>()
    const log: Array<string> = []
    const task = (key: string, name: string) =>
      mutex.withLock(key)(
        Effect.gen(function* () {
          log.push(`${name} in`)
          if (key === "a") yield* Deferred.await(open)
          log.push(`${name} out`)
        }),
      )
    // Starting immediately runs each task up to its first wait, which fixes the queue as first,
    // second, third.
    const first = yield* Effect.forkChild(task("a", "first"), { startImmediately: true })
    const second = yield* Effect.forkChild(task("a", "second"), { startImmediately: true })
    const third = yield* Effect.forkChild(task("a", "third"), { startImmediately: true })
    yield* task("b", "other")
    expect(log).toEqual(["first in", "other in", "other out"])
    // The key b is forgotten already; a still has a holder and two waiters.
    expect(mutex.size).toBe(1)

    // A waiter that gives up must leave the queue without running and without blocking the third.
    yield* Fiber.interrupt(second)
    yield* Deferred.succeed(open, undefined)
    yield* Fiber.join(first)
    yield* Fiber.join(third)
    expect(log.slice(3)).toEqual(["first out", "third in", "third out"])
    expect(mutex.size).toBe(0)
  }),
)

/*
 * Exercises the per-directory state through a counting builder, whose values number the builds and
 * whose finalizers record the released directories. Tasks get their instance from `at`, whereas
 * disposal goes through the registry that the whole module shares. The last test uses that
 * registry alone, so it has to take its own disposers out again.
 */
import { it } from "@effect/vitest"
import { Cause, Deferred, Effect, Exit, Fiber, Scope } from "effect"
import { describe, expect } from "vitest"
import type { InstanceContext } from "./instance-context.ts"
import { InstanceRef } from "./instance-ref.ts"
import { disposeInstance, registerDisposer } from "./instance-registry.ts"
import * as InstanceState from "./instance-state.ts"

const at = (directory: string) =>
  Effect.provideService(InstanceRef, { directory, worktree: "/", project: {} } as InstanceContext)

/** A state that counts how often it was built, and which directories were let go. */
const counted = (before: Effect.Effect<void, string> = Effect.void) =>
  Effect.gen(function* () {
    const released: Array<string> = []
    let built = 0
    const state = yield* InstanceState.make(({ directory }) =>
      Effect.gen(function* () {
        // Counts attempts, not successes: a build that fails has used up its number, so the retry
        // after one failure yields 2.
        const number = ++built
        // Registered ahead of `before`, so that an attempt which fails there already has something
        // to release.
        yield* Effect.addFinalizer(() => Effect.sync(() => released.push(directory)))
        yield* before
        return number
      }),
    )
    return { state, released }
  })

describe("InstanceState", () => {
  it.effect("builds one value for each directory and shares it among concurrent first users", () =>
    Effect.gen(function* () {
      const gate = yield* Deferred.make<void>()
      const { state } = yield* counted(Deferred.await(gate))
      const get = InstanceState.get(state).pipe(at("/a"))
      const waiting = yield* Effect.forkChild(Effect.all([get, get], { concurrency: "unbounded" }))
      // Lets the forked task start and block on the gate. Without this step the gate could be open
      // before the two users overlap.
      yield* Effect.yieldNow
      yield* Deferred.succeed(gate, undefined)
      expect(yield* Fiber.join(waiting)).toEqual([1, 1])
      expect(yield* get).toBe(1)
      expect(yield* InstanceState.get(state).pipe(at("/b"))).toBe(2)
    }),
  )

  it.effect("lets go of a disposed directory only, and builds it anew", () =>
    Effect.gen(function* () {
      const { state, released } = yield* counted()
      yield* InstanceState.get(state).pipe(at("/a"))
      yield* InstanceState.get(state).pipe(at("/b"))
      yield* Effect.promise(() => disposeInstance("/a"))
      // The entry is gone by now, so a second disposal must not release "/a" again.
      yield* Effect.promise(() => disposeInstance("/a"))
      expect(released).toEqual(["/a"])
      expect(yield* InstanceState.has(state).pipe(at("/a"))).toBe(false)
      // "/a" took number 1 and "/b" number 2, so the rebuilt "/a" gets 3.
      expect(yield* InstanceState.get(state).pipe(at("/a"))).toBe(3)
      yield* InstanceState.invalidate(state).pipe(at("/b"))
      expect(released).toEqual(["/a", "/b"])
    }),
  )

  it.effect("releases what a failed attempt opened, and tries again", () =>
    Effect.gen(function* () {
      let broken = true
      // Suspended, so that each attempt reads `broken` anew and the retry can succeed.
      const { state, released } = yield* counted(Effect.suspend(() => (broken ? Effect.fail("broken") : Effect.void)))
      const get = InstanceState.get(state).pipe(at("/a"))
      expect(yield* Effect.flip(get)).toBe("broken")
      expect(released).toEqual(["/a"])
      broken = false
      expect(yield* get).toBe(2)
      // Still one entry: the second attempt succeeded, and its scope stays open.
      expect(released).toEqual(["/a"])
    }),
  )

  it.effect("ends with the service that owns it", () =>
    Effect.gen(function* () {
      const scope = yield* Scope.make()
      // The state belongs to this scope instead of the test's own, so that the test can close it
      // and look at the result.
      const { state, released } = yield* Scope.provide(counted(), scope)
      yield* InstanceState.get(state).pipe(at("/a"))
      yield* Scope.close(scope, Exit.void)
      expect(released).toEqual(["/a"])
    }),
  )

  it.effect("needs an instance", () =>
    Effect.gen(function* () {
      // A missing instance is a defect, not a typed error, so `Effect.flip` would not catch it;
      // the exit exposes its cause.
      const exit = yield* Effect.exit(InstanceState.directory)
      expect(Exit.isFailure(exit) && Cause.squash(exit.cause)).toEqual(new Error("InstanceRef not provided"))
    }),
  )
})

it("waits for every disposer, whatever some of them do", async () => {
  const done: Array<string> = []
  const unregister = [
    registerDisposer(() => {
      throw new Error("at once")
    }),
    registerDisposer(() => Promise.reject(new Error("later"))),
    registerDisposer(async (directory) => {
      await new Promise((resolve) => setTimeout(resolve, 5))
      done.push(directory)
    }),
  ]
  await disposeInstance("/a")
  for (const each of unregister) each()
  // Nobody is registered any more, so "/b" must not turn up in `done`.
  await disposeInstance("/b")
  expect(done).toEqual(["/a"])
})

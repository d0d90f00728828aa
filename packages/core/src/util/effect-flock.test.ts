/*
 * Runs the Effect lock service on real temporary folders but on the test clock, so five minutes of
 * waiting pass quickly. The promise-style functions of `Flock` play the other party, and edits to
 * the files inside a lock directory stand in for a dead holder, a silent heartbeat and a lost
 * lock. Since file work takes real time and the pauses take virtual time, the loops have to let
 * both go on in turn.
 */
import { spawnSync } from "node:child_process"
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { Cause, Clock, Effect, Exit, Fiber, Scope } from "effect"
import { TestClock } from "effect/testing"
import { expect } from "vitest"
import * as LayerNode from "../effect/layer-node.ts"
import * as EffectFlock from "./effect-flock.ts"
import * as Flock from "./flock.ts"

const provide = Effect.provide(LayerNode.compile(EffectFlock.node))
const folder = () => mkdtempSync(join(tmpdir(), "locks-"))

it.effect("excludes those who use the promise-style functions", () =>
  Effect.gen(function* () {
    const flock = yield* EffectFlock.Service
    // Each run of this effect makes a new attempt, and a refusal becomes text instead of a
    // failure. The second run gets the lock because `withLock` has given it back by then.
    const other = Effect.promise(() => Flock.acquire("key", { timeoutMs: 0 }).then(() => "taken", String))
    expect(yield* flock.withLock(other, "key")).toBe("Error: Timed out waiting for lock: key")
    expect(yield* other.pipe(flock.withLock("another key"))).toBe("taken")
  }).pipe(provide),
)

it.effect("doesn't wait for a process that was killed", () =>
  Effect.gen(function* () {
    const dir = folder()
    yield* Effect.promise(() => Flock.acquire("key", { dir }))
    const meta = join(dir, readdirSync(dir)[0]!, "meta.json")
    // `spawnSync` returns after its child has exited, so this pid belongs to no running holder.
    // The other metadata stays as it was.
    writeFileSync(meta, JSON.stringify({ ...JSON.parse(readFileSync(meta, "utf8")), pid: spawnSync("true").pid }))
    yield* EffectFlock.use.acquire("key", dir)
    expect(JSON.parse(readFileSync(meta, "utf8")).pid).toBe(process.pid)
  }).pipe(Effect.scoped, provide),
)

/** Time for the work that a task does between its waits. */
const realPause = Effect.promise(() => new Promise((resolve) => setTimeout(resolve, 1)))

it.effect("gives up after five minutes", () =>
  Effect.gen(function* () {
    const flock = yield* EffectFlock.Service
    const dir = folder()
    yield* flock.acquire("key", dir)
    // `flip` turns the expected error into the fiber's result, so that joining returns it.
    const waiting = yield* Effect.forkChild(Effect.flip(Effect.scoped(flock.acquire("key", dir))))
    const start = yield* Clock.currentTimeMillis
    // An attempt has to finish its file work before the next pause is registered with the test
    // clock, hence a real pause before each step of two seconds.
    while (!waiting.pollUnsafe()) {
      yield* realPause
      yield* TestClock.adjust("2 seconds")
    }
    expect(yield* Fiber.join(waiting)).toEqual(new EffectFlock.LockTimeoutError({ key: "key" }))
    expect((yield* Clock.currentTimeMillis) - start).toBeGreaterThanOrEqual(300_000)
  }).pipe(Effect.scoped, provide),
)

it.effect("keeps the heartbeat going until the scope closes, and reports a lock that was lost", () =>
  Effect.gen(function* () {
    const dir = folder()
    // A scope of its own lets the test close it at a chosen moment and look at the outcome of the
    // release.
    const scope = yield* Scope.make()
    yield* EffectFlock.use.acquire("key", dir).pipe(Scope.provide(scope))
    const directory = join(dir, readdirSync(dir)[0]!)
    const heartbeat = join(directory, "heartbeat")
    for (let beat = 0; beat < 2; beat++) {
      // Only a new touch can move the time away from zero, so the inner loop ends at a heartbeat.
      // The second round shows that it repeats.
      utimesSync(heartbeat, 0, 0)
      while (statSync(heartbeat).mtimeMs === 0) {
        yield* TestClock.adjust("20 seconds")
        yield* realPause
      }
    }
    rmSync(join(directory, "meta.json"))
    const exit = yield* Effect.exit(Scope.close(scope, Exit.void))
    // The release dies rather than fails, so the error has to be taken out of the cause as a
    // defect.
    const error = Exit.isFailure(exit) && Cause.squash(exit.cause)
    expect(error).toMatchObject({ _tag: "ReleaseError", message: "metadata missing" })
  }).pipe(provide),
)

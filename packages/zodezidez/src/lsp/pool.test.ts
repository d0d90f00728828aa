/*
 * Checks what the pool does while a server's `spawn` is still pending. Both tests keep `spawn`
 * waiting on a deferred and look up a file's clients in a child fiber. One then closes the pool's
 * scope, the other moves the test clock past the start limit. `until` waits for what happens in
 * plain promises.
 */
import { it } from "@effect/vitest"
import { Deferred, Effect, Exit, Fiber, Scope } from "effect"
import { TestClock } from "effect/testing"
import { expect } from "vitest"
import type { InstanceContext } from "../effect/instance-context.ts"
import { fakeServer, until } from "../testing/lsp/client.ts"
import * as Pool from "./pool.ts"
import type { LSPServer } from "./server.ts"

/** A pool with one server, which is up once it is installed. */
const slowPool = Effect.gen(function* () {
  const installed = yield* Deferred.make<void>()
  const fake = fakeServer()
  const state = { isInstalling: false }
  const server: LSPServer = {
    id: "slow",
    extensions: [],
    root: async () => "/p",
    spawn: async () => {
      state.isInstalling = true
      // A separate run: interrupting the pool's fibers leaves this promise pending until `install`
      // runs.
      await Effect.runPromise(Deferred.await(installed))
      return fake.handle
    },
  }
  const pool = yield* Pool.make({
    servers: new Map([[server.id, server]]),
    instance: { directory: "/p", worktree: "/" } as InstanceContext,
    flags: { disableLspDownload: false, experimentalLspTy: false },
    updated: Effect.void,
  })
  return { pool, process: fake.handle.process, state, install: Deferred.succeed(installed, undefined) }
})

it.effect("a server whose installation ends after its instance did is stopped", () =>
  Effect.gen(function* () {
    const scope = yield* Scope.make()
    const { pool, process, state, install } = yield* Scope.provide(slowPool, scope)
    const search = yield* Effect.forkChild(pool.clientsFor("/p/a"))
    // The scope must close during `spawn`, or there would be no late process to stop.
    yield* Effect.promise(() => until(() => state.isInstalling))
    yield* Scope.close(scope, Exit.void)
    // Closing interrupts the server's fiber, whose observer completes the attempt with
    // `undefined`.
    expect(yield* Fiber.join(search)).toEqual([])
    yield* install
    yield* Effect.promise(() => until(() => process.signalCode !== null))
    // Whoever still held the pool then waits for nobody.
    expect(yield* pool.clientsFor("/p/b")).toEqual([])
  }),
)

it.effect("a file does without a server whose installation takes long, until it is there", () =>
  Effect.gen(function* () {
    const { pool, install } = yield* slowPool
    const search = yield* Effect.forkChild(pool.clientsFor("/p/a"))
    // Repeated steps, because the timeout may not be registered yet at the first one.
    yield* Effect.repeat(TestClock.adjust("10 seconds"), { until: () => search.pollUnsafe() !== undefined })
    expect(yield* Fiber.join(search)).toEqual([])
    // The attempt is over 60 seconds old, so the remaining wait is 0.
    expect(yield* pool.clientsFor("/p/a")).toEqual([])
    yield* install
    yield* Effect.promise(() => until(() => pool.clients.length > 0))
    expect(yield* pool.clientsFor("/p/a")).toEqual(pool.clients)
  }),
)

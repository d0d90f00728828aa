import { it } from "@effect/vitest"
import { Deferred, Effect, Exit, Fiber, Scope } from "effect"
import { expect } from "vitest"
import type { InstanceContext } from "../project/instance-context.ts"
import * as Pool from "./pool.ts"
import type { LSPServer } from "./server.ts"
import { fakeServer, until } from "./testing.ts"

it.effect("a server whose installation ends after its instance did is stopped", () =>
  Effect.gen(function* () {
    const installed = yield* Deferred.make<void>()
    const process = fakeServer()
    let isInstalling = false
    const server: LSPServer = {
      id: "slow",
      extensions: [],
      root: async () => "/p",
      spawn: async () => {
        isInstalling = true
        await Effect.runPromise(Deferred.await(installed))
        return process.handle
      },
    }
    const scope = yield* Scope.make()
    const pool = yield* Pool.make({
      servers: new Map([[server.id, server]]),
      instance: { directory: "/p", worktree: "/" } as InstanceContext,
      flags: { disableLspDownload: false, experimentalLspTy: false },
      updated: Effect.void,
    }).pipe(Scope.provide(scope))
    const search = yield* Effect.forkChild(pool.clientsFor("/p/a"))
    yield* Effect.promise(() => until(() => isInstalling))
    yield* Scope.close(scope, Exit.void)
    expect(yield* Fiber.join(search)).toEqual([])
    yield* Deferred.succeed(installed, undefined)
    yield* Effect.promise(() => until(() => process.handle.process.signalCode !== null))
    // Whoever still held the pool then waits for nobody.
    expect(yield* pool.clientsFor("/p/b")).toEqual([])
  }),
)

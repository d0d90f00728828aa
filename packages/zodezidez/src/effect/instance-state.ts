// State that a process-wide service keeps for each project directory: built on first use, dropped when the
// directory's instance is disposed.
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Effect, Exit, Scope, ScopedCache } from "effect"
import type { InstanceContext } from "./instance-context.ts"
import { InstanceRef, WorkspaceRef } from "./instance-ref.ts"
import { registerDisposer } from "./instance-registry.ts"
import { WorkspaceContext } from "./workspace-context.ts"

const TypeId = "~zodezidez/InstanceState"

export interface InstanceState<A, E = never> {
  readonly [TypeId]: typeof TypeId
  readonly cache: ScopedCache.ScopedCache<string, A, E>
}

/** The current instance. Work that needs one and runs without it is a mistake of the program. */
export const context: Effect.Effect<InstanceContext> = Effect.withFiber((fiber) => {
  const instance = fiber.getRef(InstanceRef)
  return instance ? Effect.succeed(instance) : Effect.die(new Error("InstanceRef not provided"))
})

export const directory: Effect.Effect<string> = Effect.map(context, (instance) => instance.directory)

export const workspaceID: Effect.Effect<WorkspaceID | undefined> = Effect.map(
  WorkspaceRef,
  (workspace) => workspace ?? WorkspaceContext.workspaceID,
)

/**
 * Declares the state while the owning service is built. `init` runs in a scope of its own, which closes when the state
 * is dropped; it takes the services that it needs from its surroundings. When it fails, the next use tries again.
 */
export const make = Effect.fnUntraced(function* <A, E = never>(
  init: (instance: InstanceContext) => Effect.Effect<A, E, Scope.Scope>,
): Effect.fn.Return<InstanceState<A, E>, never, Scope.Scope> {
  const cache = yield* ScopedCache.makeWith({
    capacity: Number.POSITIVE_INFINITY,
    timeToLive: (exit) => (Exit.isSuccess(exit) ? Number.POSITIVE_INFINITY : 0),
    lookup: (_directory: string) => releaseOnFailure(Effect.flatMap(context, init)),
  })
  const run = Effect.runPromiseWith(yield* Effect.context<never>())
  const unregister = registerDisposer((directory) => run(ScopedCache.invalidate(cache, directory)))
  yield* Effect.addFinalizer(() => Effect.sync(unregister))
  return { [TypeId]: TypeId, cache }
})

/** What a failed attempt has opened is closed at once, not when somebody asks again. */
const releaseOnFailure = <A, E>(build: Effect.Effect<A, E, Scope.Scope>) =>
  Effect.gen(function* () {
    const scope = yield* Scope.fork(yield* Effect.scope)
    return yield* Scope.provide(build, scope).pipe(Effect.onError((cause) => Scope.close(scope, Exit.failCause(cause))))
  })

/** The state of the current instance. Those who ask while it is being built share that one attempt. */
export const get = <A, E>({ cache }: InstanceState<A, E>): Effect.Effect<A, E> =>
  Effect.flatMap(directory, (key) => ScopedCache.get(cache, key))

export const use = <A, E, B>(self: InstanceState<A, E>, select: (state: A) => B): Effect.Effect<B, E> =>
  Effect.map(get(self), select)

export const useEffect = <A, E, B, E2, R>(
  self: InstanceState<A, E>,
  select: (state: A) => Effect.Effect<B, E2, R>,
): Effect.Effect<B, E | E2, R> => Effect.flatMap(get(self), select)

export const has = <A, E>(self: InstanceState<A, E>): Effect.Effect<boolean> =>
  Effect.flatMap(directory, (key) => ScopedCache.has(self.cache, key))

export const invalidate = <A, E>(self: InstanceState<A, E>): Effect.Effect<void> =>
  Effect.flatMap(directory, (key) => ScopedCache.invalidate(self.cache, key))

// Loads and unloads the plugins of a location. Each has a scope of its own, so closing it undoes all that it registered.
import { Event as Events, ID } from "@zodezidez/schema/plugin"
import { type Cause, Context, Deferred, Effect, Exit, Layer, Scope } from "effect"
import * as Agent from "./agent.ts"
import * as AISDK from "./aisdk.ts"
import * as Catalog from "./catalog.ts"
import * as Command from "./command.ts"
import { makeLocationNode } from "./effect/app-node.ts"
import * as Event from "./event.ts"
import * as Integration from "./integration.ts"
import * as PluginHost from "./plugin/host.ts"
import * as Reference from "./reference.ts"
import * as Skill from "./skill.ts"
import * as State from "./state.ts"
import * as KeyedMutex from "./util/keyed-mutex.ts"

export { Event, ID } from "@zodezidez/schema/plugin"

/** To add or remove a plugin while it is loading is a defect. */
export interface Interface {
  /** Unloads the plugin of that id first, if there is one. */
  readonly add: (id: ID, load: PluginHost.Load) => Effect.Effect<void, unknown>
  readonly remove: (id: ID) => Effect.Effect<void>
  /** Ends when the plugin is loaded, or with the failure of its load. */
  readonly wait: (id: ID) => Effect.Effect<void, unknown>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/Plugin") {}

const make = Effect.gen(function* () {
  const events = yield* Event.Service
  const root = yield* Scope.make()
  const locks = KeyedMutex.makeUnsafe()
  const active = new Map<ID, Scope.Closeable>()
  const loading = new Set<ID>()
  const failures = new Map<ID, Cause.Cause<unknown>>()
  const waiters = new Map<ID, Deferred.Deferred<void, unknown>>()

  yield* Effect.addFinalizer((exit) => {
    active.clear()
    return Effect.catchDefect(State.batch(Scope.close(root, exit)), (error) =>
      Effect.logWarning("failed to unload plugins", { error }),
    )
  })

  const wake = (id: ID, outcome: Exit.Exit<void, unknown>) =>
    Effect.suspend(() => {
      const waiting = waiters.get(id)
      waiters.delete(id)
      return waiting ? Deferred.done(waiting, outcome) : Effect.void
    })

  const unload = (id: ID) =>
    Effect.suspend(() => {
      const scope = active.get(id)
      active.delete(id)
      failures.delete(id)
      // The plugin is gone all the same.
      return scope ? Effect.ignoreCause(Scope.close(scope, Exit.void)) : Effect.void
    })

  const replace = Effect.fnUntraced(function* (id: ID, load: PluginHost.Load) {
    yield* unload(id)
    const scope = yield* Scope.fork(root)
    yield* Effect.suspend(() => load(host)).pipe(
      Scope.provide(scope),
      Effect.withSpan("Plugin.load", { attributes: { "plugin.id": id } }),
      Effect.onError((cause) => Scope.close(scope, Exit.failCause(cause))),
    )
    active.set(id, scope)
    yield* events.publish(Events.Added, { id })
    yield* wake(id, Exit.void)
  })

  const add: Interface["add"] = Effect.fn("Plugin.add")(function* (id, load) {
    // Before the lock: a load that adds itself would wait for it for ever.
    if (loading.has(id)) return yield* Effect.die(new Error(`Plugin load cycle detected for ${id}`))
    yield* Effect.suspend(() => {
      loading.add(id)
      return State.batch(replace(id, load))
    }).pipe(
      Effect.onError((cause) => {
        failures.set(id, cause)
        return wake(id, Exit.failCause(cause))
      }),
      Effect.ensuring(Effect.sync(() => loading.delete(id))),
      locks.withLock(id),
    )
  })

  const remove: Interface["remove"] = Effect.fn("Plugin.remove")(function* (id) {
    if (loading.has(id)) return yield* Effect.die(new Error(`Cannot remove plugin ${id} while it is loading`))
    yield* locks.withLock(id)(State.batch(unload(id)))
  })

  const outcomeOf = (id: ID): Effect.Effect<void, unknown> => {
    if (active.has(id)) return Effect.void
    const failure = failures.get(id)
    if (failure) return Effect.failCause(failure)
    const waiting = waiters.get(id) ?? Deferred.makeUnsafe<void, unknown>()
    waiters.set(id, waiting)
    return Deferred.await(waiting)
  }

  const host: PluginHost.Host = yield* PluginHost.make({
    add: (plugin) => add(ID.make(plugin.id), plugin.effect),
    remove: (id) => remove(ID.make(id)),
  })

  return Service.of({
    add,
    remove,
    // Decided under the lock, so that it sees the outcome of a load that is running.
    wait: Effect.fn("Plugin.wait")((id) => Effect.flatten(locks.withLock(id)(Effect.sync(() => outcomeOf(id))))),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({
  service: Service,
  layer,
  deps: [Event.node, Agent.node, AISDK.node, Catalog.node, Command.node, Integration.node, Reference.node, Skill.node],
})

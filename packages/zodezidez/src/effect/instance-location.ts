// The way from a project instance to the services of its location, such as its terminals. They end with the instance.
import { makeGlobalNode } from "@zodezidez/core/effect/app-node"
import * as LocationServiceMap from "@zodezidez/core/location-service-map"
import type { LocationServices, LocationServicesError } from "@zodezidez/core/location-services"
import { AbsolutePath } from "@zodezidez/schema/base"
import { Context, Effect, Layer } from "effect"
import { registerDisposer } from "./instance-registry.ts"
import * as InstanceState from "./instance-state.ts"

export interface Interface {
  /** Runs a task with the services of the current instance's directory, which it holds no longer than it runs. */
  readonly provide: <A, E, R>(
    task: Effect.Effect<A, E, R>,
  ) => Effect.Effect<A, E | LocationServicesError, Exclude<R, LocationServices>>
  /** Keeps the services of the current instance's directory up for as long as it runs. */
  readonly hold: Effect.Effect<never, LocationServicesError>
  /** The next task for the directory, written just so, gets new services. */
  readonly invalidate: (directory: string) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/InstanceLocation") {}

const reference = (directory: string) => ({ directory: AbsolutePath.make(directory) })

const make = Effect.gen(function* () {
  const locations = yield* LocationServiceMap.Service
  const run = Effect.runPromiseWith(yield* Effect.context<never>())
  const invalidate = (directory: string) => locations.invalidate(reference(directory))
  const unregister = registerDisposer((directory) => run(invalidate(directory)))
  yield* Effect.addFinalizer(() => Effect.sync(unregister))
  return Service.of({
    invalidate,
    hold: Effect.flatMap(InstanceState.directory, (directory) => locations.hold(reference(directory))),
    provide: (task) =>
      Effect.flatMap(InstanceState.directory, (directory) => Effect.provide(task, locations.get(reference(directory)))),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({ service: Service, layer, deps: [LocationServiceMap.node] })

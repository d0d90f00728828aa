// The way to the services of a location: one set for each directory, and workspace, that is in use.
import { Context, Effect, Layer } from "effect"
import * as LayerNode from "./effect/layer-node.ts"
import type * as Location from "./location.ts"
import type { LocationServices, LocationServicesError } from "./location-service-list.ts"

export { Invalidated, Keep } from "./location/keep.ts"

export interface Interface {
  /**
   * The services of a location, to be provided to a task. They are built when they are first asked for, shared by all
   * who name the same location, and stay while a task has them.
   */
  readonly get: (reference: Location.Ref) => Layer.Layer<LocationServices, LocationServicesError>
  /** Keeps the location up for as long as it runs: in place of services that were invalidated come new ones. */
  readonly hold: (reference: Location.Ref) => Effect.Effect<never, LocationServicesError>
  /** Whether the location is up. Builds nothing. */
  readonly has: (reference: Location.Ref) => Effect.Effect<boolean>
  /** The next `get` builds new services. The old ones are released once the tasks that have them are done. */
  readonly invalidate: (reference: Location.Ref) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/example/LocationServiceMap") {}

export const node = LayerNode.unbound(Service, "global")

export const get = (reference: Location.Ref) =>
  Layer.unwrap(Effect.map(Effect.service(Service), (map) => map.get(reference)))

// How a location's own set of services is built and released.

import { Context, Effect, Exit, Latch, Layer, RcMap, Scope } from "effect"
import * as LayerNode from "./effect/layer-node.ts"
import * as Location from "./location.ts"
import { type LocationServices, type LocationServicesError, locationServices } from "./location-service-list.ts"
import * as LocationServiceMap from "./location-service-map.ts"

export { type LocationServices, type LocationServicesError, locationServices } from "./location-service-list.ts"

type Replacements = ReadonlyArray<LayerNode.Replacement>

export interface Options {
  readonly services: LayerNode.Node
  /** The node that stands in for `Location` in the set of one location. */
  readonly bind: (reference: Location.Ref) => LayerNode.Node<Location.Service>
}

// One directory with and without a workspace are two locations; a workspace that is undefined is none.
const keyOf = ({ directory, workspaceID }: Location.Ref) => JSON.stringify({ directory, workspaceID })

// The types of the services are lost when a tree is taken apart.
const compile = LayerNode.compile as (node: LayerNode.Node) => Layer.Layer<any, LocationServicesError>

const make = ({ services, bind }: Options, replacements: Replacements) =>
  Effect.gen(function* () {
    const surroundings = yield* Effect.context<Scope.Scope>()
    const memoMap = Context.getUnsafe(surroundings, Layer.CurrentMemoMap)
    // Every location needs the same global services. They come from the runtime's own cache, and this scope, older than
    // the sets, keeps them until the last set is gone.
    const sharedScope = yield* Scope.fork(yield* Effect.scope)
    let shared: Context.Context<never> | undefined

    /** What the services of each location hold on their own set. */
    const holds = new Map<string, Scope.Closeable>()
    const keeper = (key: string): typeof LocationServiceMap.Keep.Service => {
      const all = Scope.makeUnsafe()
      holds.set(key, all)
      return Effect.gen(function* () {
        const hold = yield* Scope.fork(all)
        yield* Effect.ignore(Scope.provide(RcMap.getOption(sets, key), hold))
        // Not in the task of the service that lets go: this may end the service.
        return Effect.asVoid(Effect.forkIn(Scope.close(hold, Exit.void), sharedScope))
      })
    }

    /** Each is opened when its location is invalidated. */
    const endings = new Map<string, Latch.Latch>()

    const build = Effect.fnUntraced(function* (reference: Location.Ref) {
      const [key, ending] = [keyOf(reference), Latch.makeUnsafe()]
      endings.set(key, ending)
      const bound = [...replacements, [Location.node, bind(reference)] as const]
      const { node, hoisted } = LayerNode.hoist(services, "global", bound)
      shared ??= yield* Layer.buildWithMemoMap(compile(hoisted), memoMap, sharedScope)
      const own = Layer.buildWithMemoMap(Layer.fresh(compile(node)), memoMap, yield* Effect.scope)
      const set: Context.Context<LocationServices> = yield* own.pipe(
        Effect.provideService(LocationServiceMap.Keep, keeper(key)),
        Effect.provideService(LocationServiceMap.Invalidated, ending.await),
        Effect.provideContext(shared),
      )
      yield* Effect.logInfo("booting location services", {
        directory: reference.directory,
        workspaceID: reference.workspaceID,
      })
      return set
    })

    const sets: RcMap.RcMap<string, Context.Context<LocationServices>, LocationServicesError> = yield* RcMap.make({
      idleTimeToLive: "60 minutes",
      lookup: (key: string) =>
        build(JSON.parse(key)).pipe(
          // A set outlives the request that asks for it first, so it takes nothing from that request but its own scope.
          Effect.updateContext((context: Context.Context<Scope.Scope>) =>
            Context.add(surroundings, Scope.Scope, Context.get(context, Scope.Scope)),
          ),
          // A set that could not be built is not kept: the next request tries again.
          Effect.onError(() => RcMap.invalidate(sets, key)),
        ),
    })

    return LocationServiceMap.Service.of({
      get: (reference) => Layer.effectContext(RcMap.get(sets, keyOf(reference))),
      hold: (reference) => {
        const key = keyOf(reference)
        const invalidated = Effect.suspend(() => endings.get(key)?.await ?? Effect.void)
        return Effect.scoped(Effect.andThen(RcMap.get(sets, key), invalidated)).pipe(
          // Building takes the processor for a while. A holder that has just come may have more urgent work, and one whose
          // services were invalidated is mostly about to end too.
          Effect.delay("1 second"),
          Effect.forever,
        )
      },
      has: (reference) => RcMap.has(sets, keyOf(reference)),
      invalidate: (reference) => {
        const key = keyOf(reference)
        const held = holds.get(key)
        const forget = Effect.andThen(RcMap.invalidate(sets, key), Effect.asVoid(endings.get(key)?.open ?? Effect.void))
        return held ? Effect.andThen(forget, Scope.close(held, Exit.void)) : forget
      },
    })
  })

/** Each layer that the resulting function returns is a map with sets of its own. */
export const locationServiceMapBuilder =
  (options: Options) =>
  (replacements: Replacements = []) =>
    Layer.effect(LocationServiceMap.Service, make(options, replacements))

/** For the locations of the server itself. */
export const buildLocationServiceMap = locationServiceMapBuilder({
  services: locationServices,
  bind: Location.boundNode,
})

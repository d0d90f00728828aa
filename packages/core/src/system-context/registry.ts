// The contributors to the system context of a location.
import { Context, Effect, Layer, type Scope } from "effect"
import { makeLocationNode } from "../effect/app-node.ts"
import * as SystemContext from "../system-context.ts"

export interface Entry {
  readonly key: SystemContext.Key
  /** May give several sources, or none. */
  readonly load: Effect.Effect<SystemContext.SystemContext>
}

export interface Interface {
  /** For as long as the caller's scope lasts. A key that is taken is a defect. */
  readonly register: (entry: Entry) => Effect.Effect<Entry, never, Scope.Scope>
  /** In the order of the entries' keys. */
  readonly load: () => Effect.Effect<SystemContext.SystemContext>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/SystemContextRegistry") {}

const make = Effect.sync(() => {
  const entries = new Map<string, Entry>()

  const add = (entry: Entry) => {
    if (entries.has(entry.key)) throw new Error(`Duplicate system context entry key: ${entry.key}`)
    entries.set(entry.key, entry)
    return entry
  }

  return Service.of({
    register: Effect.fn("SystemContextRegistry.register")((entry) =>
      Effect.acquireRelease(
        Effect.sync(() => add(entry)),
        () => Effect.sync(() => entries.delete(entry.key)),
      ),
    ),
    load: Effect.fn("SystemContextRegistry.load")(function* () {
      const loads = [...entries.keys()].sort().map((key) => entries.get(key)!.load)
      return SystemContext.combine(yield* Effect.all(loads, { concurrency: "unbounded" }))
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [] })

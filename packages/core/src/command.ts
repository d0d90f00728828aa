// The slash commands of a location. Plugins fill the registry.
import type { Info } from "@zodezidez/schema/command"
import { Context, Effect, Layer } from "effect"
import { makeLocationNode } from "./effect/app-node.ts"
import { type Records, records } from "./state/records.ts"
import * as State from "./state.ts"

export { Info } from "@zodezidez/schema/command"

export type Editable = State.Mutable<Info>
export type Draft = Records<string, Editable>

export interface Interface extends State.Registry<Draft> {
  /**
   * Undefined for a name that isn't registered.
   */
  readonly get: (name: string) => Effect.Effect<Info | undefined>
  readonly list: () => Effect.Effect<ReadonlyArray<Info>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/Command") {}

/**
 * Needs no other service, hence a plain `sync`; each run makes a store of its own.
 */
const make = Effect.sync(() => {
  // The map itself is the stored value, keyed by command name. Unlike the catalogue, it passes no
  // `finalize`, so no policy removes commands here.
  const store = State.create<Map<string, Editable>, Draft>({
    initial: () => new Map(),
    // The last argument builds a command from nothing but its name, with an empty template.
    draft: (commands) => records(commands, "name", (name) => ({ name, template: "" })),
  })
  return Service.of({
    ...State.registry(store),
    get: Effect.fn("CommandV2.get")((name) => Effect.map(store.read, (commands) => commands.get(name))),
    list: Effect.fn("CommandV2.list")(() => Effect.map(store.read, (commands) => [...commands.values()])),
  })
})

export const layer = Layer.effect(Service, make)
/**
 * Empty because `make` takes nothing from its context.
 */
export const node = makeLocationNode({ service: Service, layer, deps: [] })

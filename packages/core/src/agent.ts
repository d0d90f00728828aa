// The agents that a location offers, and which of them runs when a session names none. Plugins fill the registry.
import { ID, Info } from "@zodezidez/schema/agent"
import { Context, Effect, Layer } from "effect"
import { makeLocationNode } from "./effect/app-node.ts"
import { type Records, records } from "./state/records.ts"
import * as State from "./state.ts"

export { Color, ID, Info } from "@zodezidez/schema/agent"

export const defaultID = ID.make("build")

export type Editable = State.Mutable<Info>

export interface Draft extends Records<ID, Editable> {
  /** Without an id, no default is configured. */
  readonly default: (id?: ID) => void
}

export interface Interface extends State.Registry<Draft> {
  readonly get: (id: ID) => Effect.Effect<Info | undefined>
  /** The configured one, else "build", else the first; never a hidden agent or a subagent. */
  readonly default: () => Effect.Effect<Info | undefined>
  /** The one that is named, whatever its kind; without a name, the default. */
  readonly resolve: (id?: string) => Effect.Effect<Info | undefined>
  /** Like `resolve`, but there is always an id. */
  readonly select: (id?: string) => Effect.Effect<{ readonly id: ID; readonly info: Info | undefined }>
  readonly all: () => Effect.Effect<ReadonlyArray<Info>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/Agent") {}

interface Value {
  readonly agents: Map<ID, Editable>
  default?: ID | undefined
}

const isSelectable = (agent: Info | undefined) => agent !== undefined && agent.mode !== "subagent" && !agent.hidden

const find = ({ agents, default: configured = defaultID }: Value, id?: string): Info | undefined =>
  id === undefined
    ? [agents.get(configured), agents.get(defaultID), ...agents.values()].find(isSelectable)
    : agents.get(ID.make(id))

const make = Effect.sync(() => {
  const store = State.create<Value, Draft>({
    initial: () => ({ agents: new Map() }),
    draft: (value) => ({
      ...records(value.agents, "id", (id) => Info.empty(id) as Editable),
      default: (id) => {
        value.default = id
      },
    }),
  })
  const resolve = (id?: string) => Effect.map(store.read, (value) => find(value, id))

  return Service.of({
    ...State.registry(store),
    get: Effect.fn("AgentV2.get")(resolve),
    default: Effect.fn("AgentV2.default")(() => resolve()),
    resolve: Effect.fn("AgentV2.resolve")(resolve),
    select: Effect.fn("AgentV2.select")(function* (id) {
      const info = yield* resolve(id)
      return { id: ID.make(id ?? info?.id ?? defaultID), info }
    }),
    all: Effect.fn("AgentV2.all")(() => Effect.map(store.read, ({ agents }) => [...agents.values()])),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [] })

// Each project instance's own environment: a copy of the process's, which configuration may extend for one directory
// without touching the process or other directories.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import { isCredential } from "@zodezidez/core/util/child-environment"
import { Context, Effect, Layer } from "effect"
import * as InstanceState from "../effect/instance-state.ts"

export type Variables = Record<string, string | undefined>

/** Every operation is about the current instance. */
export interface Interface {
  readonly get: (name: string) => Effect.Effect<string | undefined>
  /** The record itself: later changes show in it. */
  readonly all: () => Effect.Effect<Variables>
  readonly set: (name: string, value: string) => Effect.Effect<void>
  readonly remove: (name: string) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Env") {}

/** Without the credentials that this server itself put there: they may change while the copy is in use. */
const copy = (): Variables => {
  const variables = Object.entries(process.env).filter(([name, value]) => !isCredential(name, value))
  // Without a prototype, so that no name finds anything but a variable.
  return Object.assign(Object.create(null), Object.fromEntries(variables))
}

export const make = Effect.gen(function* () {
  const state = yield* InstanceState.make(() => Effect.sync(copy))
  return Service.of({
    get: Effect.fn("Env.get")((name) => InstanceState.use(state, (variables) => variables[name])),
    all: Effect.fn("Env.all")(() => InstanceState.get(state)),
    set: Effect.fn("Env.set")((name, value) =>
      InstanceState.use(state, (variables) => {
        variables[name] = value
      }),
    ),
    remove: Effect.fn("Env.remove")((name) =>
      InstanceState.use(state, (variables) => {
        delete variables[name]
      }),
    ),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [] })
export const use = serviceUse(Service)

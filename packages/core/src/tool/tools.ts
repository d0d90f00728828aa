// What a tool sees of its location's registry: the way to register.
import { Context, Effect, Layer } from "effect"
import { makeLocationNode } from "../effect/app-node.ts"
import * as ToolRegistry from "./registry.ts"
import type * as Tool from "./tool.ts"

export class Service extends Context.Service<Service, Pick<ToolRegistry.Interface, "register">>()(
  "@zodezidez/v2/Tools",
) {}

export const layer = Layer.effect(
  Service,
  ToolRegistry.Service.useSync(({ register }) => ({ register })),
)
export const node = makeLocationNode({ service: Service, layer, deps: [ToolRegistry.node] })

/** The layer of a tool's node: the tool is registered for as long as the node lives. */
export const registered = <R>(name: string, make: Effect.Effect<Tool.Tool, never, R>) =>
  Layer.effectDiscard(
    Effect.gen(function* () {
      const { register } = yield* Service
      yield* Effect.orDie(register({ [name]: yield* make }))
    }),
  )

// Decides what may be used in a location, by an ordered list of statements that the location's configuration loads.
import { Context, Layer, Schema, Effect as Task } from "effect"
import { PolicyEffect } from "./config/experimental.ts"
import { makeLocationNode } from "./effect/app-node.ts"
import * as Location from "./location.ts"
import * as Wildcard from "./util/wildcard.ts"

export { PolicyEffect as Effect } from "./config/experimental.ts"

/** `action` and `resource` are wildcard patterns. */
export const Info = Schema.Struct({
  action: Schema.String,
  effect: PolicyEffect,
  resource: Schema.String,
}).annotate({ identifier: "Policy.Info" })
export type Info = typeof Info.Type

export interface Interface {
  /** Replaces all statements. */
  readonly load: (statements: ReadonlyArray<Info>) => Task.Effect<void>
  readonly hasStatements: () => boolean
  /** The effect of the last statement that matches, or the fallback. */
  readonly evaluate: (action: string, resource: string, fallback: PolicyEffect) => Task.Effect<PolicyEffect>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/Policy") {}

export const make = Task.gen(function* () {
  // Nothing of it is read: asking for it makes every location have statements of its own.
  yield* Location.Service
  let statements: ReadonlyArray<Info> = []

  return Service.of({
    load: Task.fn("Policy.load")(function* (next) {
      statements = [...next]
    }),
    hasStatements: () => statements.length > 0,
    evaluate: Task.fn("Policy.evaluate")(function* (action, resource, fallback) {
      const decisive = statements.findLast(
        (each) => Wildcard.match(action, each.action) && Wildcard.match(resource, each.resource),
      )
      return decisive?.effect ?? fallback
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [Location.node] })

// What each session of a project instance is doing right now. It is kept in memory only: after a restart all are idle.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import type { SessionID } from "@zodezidez/schema/session-id"
import { Event, type Info } from "@zodezidez/schema/v1/session-status"
import { Context, Effect, Layer } from "effect"
import * as InstanceState from "../effect/instance-state.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"

export { Info, type RetryAction } from "@zodezidez/schema/v1/session-status"

export interface Interface {
  readonly get: (sessionID: SessionID) => Effect.Effect<Info>
  /** The sessions that are not idle, as they are at this moment. */
  readonly list: () => Effect.Effect<ReadonlyMap<SessionID, Info>>
  /** Announces the status, also when it is what it was. */
  readonly set: (sessionID: SessionID, status: Info) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/SessionStatus") {}

const make = Effect.gen(function* () {
  const events = yield* EventV2Bridge.Service
  const state = yield* InstanceState.make(() => Effect.sync(() => new Map<SessionID, Info>()))

  return Service.of({
    get: Effect.fn("SessionStatus.get")((sessionID) =>
      InstanceState.use(state, (statuses) => statuses.get(sessionID) ?? { type: "idle" as const }),
    ),
    list: Effect.fn("SessionStatus.list")(() => InstanceState.use(state, (statuses) => new Map(statuses))),
    set: Effect.fn("SessionStatus.set")(function* (sessionID, status) {
      const statuses = yield* InstanceState.get(state)
      yield* events.publish(Event.Status, { sessionID, status })
      if (status.type === "idle") {
        yield* events.publish(Event.Idle, { sessionID })
        statuses.delete(sessionID)
      } else statuses.set(sessionID, status)
    }, Effect.uninterruptible),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [EventV2Bridge.node] })
export const use = serviceUse(Service)

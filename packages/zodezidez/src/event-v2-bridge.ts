// Publishes for the first-generation engine: its events get the location of the instance that a task works for. Every
// event of the event service, whoever published it, goes on to the process's bus.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as EventV2 from "@zodezidez/core/event"
import { AbsolutePath } from "@zodezidez/schema/base"
import type { Envelope } from "@zodezidez/schema/event"
import type * as Location from "@zodezidez/schema/location"
import * as SessionEvent from "@zodezidez/schema/session-event"
import { Context, Effect, Layer, Schema } from "effect"
import { GlobalBus } from "./bus/global.ts"
import type { InstanceContext } from "./effect/instance-context.ts"
import { InstanceRef, WorkspaceRef } from "./effect/instance-ref.ts"

export class Service extends Context.Service<Service, EventV2.Interface>()("@zodezidez/EventV2Bridge") {}

const locationOf = ({ directory, worktree, project }: InstanceContext): Location.Info => ({
  directory: AbsolutePath.make(directory),
  project: { id: project.id, directory: AbsolutePath.make(worktree) },
})

/** These events hold their times as objects, which would go out as text. */
const encoders = new Map<string, (data: unknown) => unknown>(
  SessionEvent.Definitions.map(({ type, data }) => [type, Schema.encodeUnknownSync(data)]),
)

/** An event's data as clients get it. That of a durable event was encoded for the log already. */
export const propertiesOf = ({ type, data }: Envelope, serialized?: EventV2.SerializedEvent) => {
  const encode = encoders.get(type)
  return encode ? (serialized?.data ?? encode(data)) : data
}

/** Runs in the publisher's task, so it sees the instance and the workspace that the event was published for. */
const mirror: EventV2.Listener = (event, serialized) =>
  Effect.withFiber((fiber) => {
    const instance = fiber.getRef(InstanceRef)
    const frame = {
      directory: event.location?.directory ?? instance?.directory,
      project: instance?.project.id,
      workspace: fiber.getRef(WorkspaceRef) ?? event.location?.workspaceID,
    }
    const properties = propertiesOf(event, serialized)
    GlobalBus.emit("event", { ...frame, payload: { id: event.id, type: event.type, properties } })
    if (serialized) GlobalBus.emit("event", { ...frame, payload: { type: "sync", syncEvent: serialized } })
    return Effect.void
  })

const make = Effect.gen(function* () {
  const events = yield* EventV2.Service
  yield* Effect.acquireRelease(events.listen(mirror), (remove) => remove)

  const publish: EventV2.Interface["publish"] = (definition, data, options) =>
    Effect.withFiber((fiber) => {
      const instance = fiber.getRef(InstanceRef)
      if (options?.location || !instance) return events.publish(definition, data, options)
      const workspaceID = fiber.getRef(WorkspaceRef)
      const location = { ...locationOf(instance), ...(workspaceID && { workspaceID }) }
      return events.publish(definition, data, { ...options, location })
    })

  return Service.of({ ...events, publish })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [EventV2.node] })

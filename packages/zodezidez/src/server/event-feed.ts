// Hands events to the clients that follow them. An event is encoded once, however many streams it goes to.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import type { SerializedEvent } from "@zodezidez/core/event"
import * as Event from "@zodezidez/schema/event"
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { EventStream, encode, respond } from "@zodezidez/server/event-stream"
import { Context, Effect, Layer } from "effect"
import type { HttpServerRequest } from "effect/http/HttpServerRequest"
import type * as HttpServerResponse from "effect/http/HttpServerResponse"
import { type Frame, GlobalBus } from "../bus/global.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"

/**
 * An effect and not a finished response: each run opens a stream of its own for the request at
 * hand.
 */
type Response = Effect.Effect<HttpServerResponse.HttpServerResponse, never, HttpServerRequest>

export interface Interface {
  /** Follows the current instance until it is disposed. */
  readonly instance: Response
  /** Follows everything in this process. */
  readonly global: Response
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/EventFeed") {}

/** What the stream of an instance is about. */
interface Subject {
  readonly directory: string
  readonly workspaceID: WorkspaceID | undefined
}

/**
 * An event without a location concerns no instance. One without a workspace concerns every stream
 * of its directory, whereas one with a workspace needs a stream of that same workspace; a stream
 * without any gets only the former kind.
 */
const concerns = ({ location }: Event.Envelope, { directory, workspaceID }: Subject) =>
  location?.directory === directory && (!location.workspaceID || location.workspaceID === workspaceID)

const notice = (type: string) => ({ id: Event.ID.create(), type, properties: {} })

const send = (streams: ReadonlyArray<EventStream>, frame: unknown) => {
  // Spares the encoding when nobody listens.
  if (streams.length === 0) return
  try {
    const bytes = encode(frame)
    for (const stream of streams) stream.send(bytes)
  } catch (error) {
    // The publisher is not to blame, but these clients miss something.
    for (const stream of streams) stream.destroy(error as Error)
  }
}

/** `notice` makes the frames that the server sends of its own accord. */
const open = (notice: (type: string) => unknown) =>
  new EventStream({
    opening: [encode(notice("server.connected"))],
    heartbeat: { every: 10_000, frame: () => encode(notice("server.heartbeat")) },
  })

/**
 * Keeps the open streams in two collections and feeds them from two sources: the event service
 * serves the streams of instances, the global bus serves the global ones and tells when an
 * instance ends. Both listeners belong to the scope of the layer and are removed when it closes.
 */
const make = Effect.gen(function* () {
  const events = yield* EventV2Bridge.Service
  const instances = new Map<EventStream, Subject>()
  const globals = new Set<EventStream>()

  // Gives a new array, so streams may leave the map while a caller goes through the result.
  const about = (matches: (subject: Subject) => boolean) =>
    [...instances].flatMap(([stream, subject]) => (matches(subject) ? [stream] : []))

  const onEvent = (event: Event.Envelope, serialized?: SerializedEvent) => {
    const streams = about((subject) => concerns(event, subject))
    // Comes before the properties are worked out, which is needless for an event that nobody
    // follows.
    if (streams.length === 0) return
    send(streams, { id: event.id, type: event.type, properties: EventV2Bridge.propertiesOf(event, serialized) })
  }
  yield* Effect.acquireRelease(
    events.listen((event, serialized) => Effect.sync(() => onEvent(event, serialized))),
    (remove) => remove,
  )

  const onFrame = (frame: Frame) => {
    // Global streams get the whole frame, with its directory; streams of an instance get the bare
    // payload below.
    send([...globals], frame)
    const { type } = frame.payload as { readonly type?: unknown }
    if (type !== "server.instance.disposed") return
    // Goes by directory alone: the streams of all its workspaces end together.
    const ending = about(({ directory }) => directory === frame.directory)
    // The notice must go out before `finish`, as the clients are to see it as their last frame.
    send(ending, frame.payload)
    for (const stream of ending) stream.finish()
  }
  yield* Effect.acquireRelease(
    Effect.sync(() => GlobalBus.on("event", onFrame)),
    () => Effect.sync(() => GlobalBus.off("event", onFrame)),
  )

  return Service.of({
    instance: Effect.gen(function* () {
      // Read once, in the context of the request. Later events arrive outside it and are compared
      // with this record.
      const subject = { directory: yield* InstanceState.directory, workspaceID: yield* InstanceState.workspaceID }
      const stream = open(notice)
      instances.set(stream, subject)
      // However the stream comes to its end, closing takes it out of the map, which would
      // otherwise keep it and go on sending to it.
      stream.once("close", () => instances.delete(stream))
      return yield* respond("event", stream, () => {
        // Meant for this client only, so it bypasses the map. It precedes `finish` for the same
        // reason as the notice of disposal.
        send([stream], notice("server.request.aborted"))
        stream.finish()
      })
    }),
    global: Effect.gen(function* () {
      // Wrapped in `payload` to match the frames from the bus, so that a client reads one shape
      // throughout.
      const stream = open((type) => ({ payload: notice(type) }))
      globals.add(stream)
      stream.once("close", () => globals.delete(stream))
      return yield* respond("global event", stream, () => stream.finish())
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [EventV2Bridge.node] })

// The stream of all locations' events. An event is encoded once, however many clients follow.
import * as Event from "@zodezidez/core/event"
import { type Envelope, latest } from "@zodezidez/schema/event"
import { ServerDefinitions } from "@zodezidez/schema/event-manifest"
import { Connected } from "@zodezidez/schema/server-event"
import { Effect, Option, Schema } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { Api } from "../api.ts"
import { EventStream, encode, respond } from "../event-stream.ts"

const subscriberCapacity = 256
const heartbeat = Buffer.from(": heartbeat\n\n")

const definitions = latest(ServerDefinitions)

const open = () =>
  new EventStream({
    opening: [encode({ id: Event.ID.create(), type: Connected.type, data: {} }), heartbeat],
    heartbeat: { every: 15_000, frame: () => heartbeat },
    capacity: subscriberCapacity,
  })

export const EventHandler = HttpApiBuilder.group(
  Api,
  "server.event",
  Effect.fnUntraced(function* (handlers) {
    const events = yield* Event.Service
    const streams = new Set<EventStream>()

    const forward = (event: Envelope) => {
      // Other types never reach a client's queue: the deltas of one chat would overflow it.
      const definition = streams.size > 0 && definitions.get(event.type)
      if (!definition) return Effect.void
      const frame = Schema.encodeUnknownOption(definition)(event)
      if (Option.isNone(frame)) return Effect.logWarning("event does not match its schema", { type: event.type })
      const bytes = encode(frame.value)
      for (const stream of streams) stream.send(bytes)
      return Effect.void
    }
    yield* Effect.acquireRelease(events.listen(forward), (remove) => remove)

    return handlers.handle("event.subscribe", () =>
      Effect.suspend(() => {
        const stream = open()
        streams.add(stream)
        stream.once("close", () => streams.delete(stream))
        return respond("location event", stream, () => stream.finish())
      }),
    )
  }),
)

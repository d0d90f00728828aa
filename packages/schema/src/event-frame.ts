// What clients read on the event streams: one JSON object for each event, smaller than the envelope in which the server
// itself passes events on. These schemas describe the frames; nothing is checked against them on its way out.
import { Schema } from "effect"
import { optional } from "./base.ts"
import { type AnyDefinition, ID, versionedType } from "./event.ts"
import { Latest } from "./event-manifest.ts"
import { InstanceDisposed } from "./server-event.ts"

const payload = ({ type, data }: AnyDefinition) =>
  Schema.Struct({ id: ID, type: Schema.Literal(type), properties: data })

/** The copy of a committed event with which other servers keep their own event log up to date. */
const syncPayload = ({ type, data }: AnyDefinition, version: number) =>
  Schema.Struct({
    type: Schema.Literal("sync"),
    id: ID,
    syncEvent: Schema.Struct({
      type: Schema.Literal(versionedType(type, version)),
      id: ID,
      seq: Schema.Finite,
      aggregateID: Schema.String,
      data,
    }),
  }).annotate({ identifier: `SyncEvent.${type}` })

const definitions = [...Latest.values()]

/** A frame of the stream of one project directory. */
export const EventSchema = Schema.Union([
  ...definitions.map((definition) => payload(definition).annotate({ identifier: `Event.${definition.type}` })),
  InstanceDisposed,
]).annotate({ identifier: "Event" })

export const SyncEvent = Schema.Union(
  definitions.flatMap((definition) =>
    definition.durable ? [syncPayload(definition, definition.durable.version)] : [],
  ),
)

/** A frame of the stream of the whole server. The first frame and the heartbeats carry the payload alone. */
export const GlobalEvent = Schema.Struct({
  directory: Schema.String,
  project: optional(Schema.String),
  workspace: optional(Schema.String),
  payload: Schema.Union([...definitions.map(payload), InstanceDisposed, ...SyncEvent.members]),
}).annotate({ identifier: "GlobalEvent" })

// The form in which durable events are stored and travel between servers.
import * as Durable from "@zodezidez/schema/durable-event-manifest"
import * as Event from "@zodezidez/schema/event"
import { Schema } from "effect"
import { InvalidDurableEvent } from "./errors.ts"

export interface SerializedEvent {
  readonly id: Event.ID
  readonly aggregateID: string
  readonly seq: number
  /** The event's type with the version of its data. */
  readonly type: string
  /** Encoded by the schema of that version. */
  readonly data: Readonly<Record<string, unknown>>
}

export const serialize = (
  { type, data }: Event.AnyDefinition,
  event: Event.Envelope,
  { aggregateID, seq, version }: NonNullable<Event.Envelope["durable"]>,
): SerializedEvent => ({
  id: event.id,
  aggregateID,
  seq,
  type: Event.versionedType(type, version),
  data: Schema.encodeUnknownSync(data)(event.data),
})

export const definitionOf = (type: string): Event.AnyDefinition => {
  const definition = Durable.Durable.get(type)
  if (definition) return definition
  throw new InvalidDurableEvent({ type, message: `Unknown durable event type ${type}` })
}

/** Throws when the type is unknown or the data isn't valid. */
export const deserialize = ({ id, aggregateID, seq, type, data }: SerializedEvent) => {
  const definition = definitionOf(type)
  const event: Event.Envelope<any> = {
    id,
    type: definition.type,
    durable: { aggregateID, seq, version: definition.durable!.version },
    data: Schema.decodeUnknownSync(definition.data)(data),
  }
  return { definition, event }
}

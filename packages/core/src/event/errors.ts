// How the event log refuses an event, and how a stream ends whose reader is too slow.
import { Effect, Schema } from "effect"

/** Always a defect: an event that the log can't take is a fault of whoever made it. */
export class InvalidDurableEvent extends Schema.TaggedError<InvalidDurableEvent>()("EventV2.InvalidDurableEvent", {
  type: Schema.String,
  message: Schema.String,
}) {}

export class SubscriberOverflow extends Schema.TaggedError<SubscriberOverflow>()("EventV2.SubscriberOverflow", {
  capacity: Schema.Int,
}) {}

export const refuse = (type: string, message: string) => Effect.die(new InvalidDurableEvent({ type, message }))

// What a session of the first-generation engine is doing, and the events that tell of it.
import { Schema } from "effect"
import { NonNegativeInt, optional } from "../base.ts"
import { define, inventory } from "../event.ts"
import { SessionID } from "../session-id.ts"

/** A way out that the user is offered, such as opening settings. */
export const RetryAction = Schema.Struct({
  reason: Schema.String,
  provider: Schema.String,
  title: Schema.String,
  message: Schema.String,
  label: Schema.String,
  link: optional(Schema.String),
})
export type RetryAction = typeof RetryAction.Type

export const Info = Schema.Union([
  Schema.Struct({ type: Schema.Literal("idle") }),
  Schema.Struct({ type: Schema.Literal("busy") }),
  /** The model call failed, and is made again at the time `next`, in epoch milliseconds. */
  Schema.Struct({
    type: Schema.Literal("retry"),
    attempt: NonNegativeInt,
    message: Schema.String,
    action: optional(RetryAction),
    next: NonNegativeInt,
  }),
]).annotate({ identifier: "SessionStatus" })
export type Info = typeof Info.Type

const Status = define({ type: "session.status", schema: { sessionID: SessionID, status: Info } })
const Idle = define({ type: "session.idle", schema: { sessionID: SessionID } })
export const Event = { Status, Idle, Definitions: inventory(Status, Idle) }

// An entry of a session's inbox: a prompt that was admitted, and perhaps promoted into the conversation since.
import { Schema } from "effect"
import { DateTimeUtcFromMillis, NonNegativeInt, optional } from "./base.ts"
import { Prompt } from "./prompt.ts"
import { SessionDelivery } from "./session-delivery.ts"
import { SessionID } from "./session-id.ts"
import * as SessionMessage from "./session-message.ts"

export const Admitted = Schema.Struct({
  admittedSeq: NonNegativeInt,
  /** The id of the user message that the prompt becomes. */
  id: SessionMessage.ID,
  sessionID: SessionID,
  prompt: Prompt,
  delivery: SessionDelivery,
  timeCreated: DateTimeUtcFromMillis,
  /** Absent while the prompt waits. */
  promotedSeq: optional(NonNegativeInt),
}).annotate({ identifier: "SessionInput.Admitted" })
export type Admitted = typeof Admitted.Type

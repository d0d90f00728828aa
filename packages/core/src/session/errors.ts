// How operations on second-generation sessions fail.
import { SessionID } from "@zodezidez/schema/session-id"
import * as SessionMessage from "@zodezidez/schema/session-message"
import { Schema } from "effect"

/**
 * Defines the typed failures that callers of session operations can tell apart by tag, for example
 * with Effect's `catchTag`. Each carries the ids or the operation needed to say what failed. Three
 * of them share the pair of ids declared here, and the two about decoding also build a readable
 * text from their fields.
 */
const message = { sessionID: SessionID, messageID: SessionMessage.ID }

export class NotFoundError extends Schema.TaggedError<NotFoundError>()("Session.NotFoundError", {
  sessionID: SessionID,
}) {}

export class PromptConflictError extends Schema.TaggedError<PromptConflictError>()(
  "Session.PromptConflictError",
  message,
) {}

/**
 * The operations are a closed list, so a new one has to be added here before this error can name
 * it.
 */
export class OperationUnavailableError extends Schema.TaggedError<OperationUnavailableError>()(
  "Session.OperationUnavailableError",
  { operation: Schema.Literals(["prompt", "move", "shell", "skill", "switchAgent", "compact", "wait"]) },
) {}

export class MessageNotFoundError extends Schema.TaggedError<MessageNotFoundError>()(
  "Session.MessageNotFoundError",
  message,
) {}

/**
 * The history reader fails with this at the first row that does not fit the message schema.
 */
export class MessageDecodeError extends Schema.TaggedError<MessageDecodeError>()(
  "Session.MessageDecodeError",
  message,
) {
  override get message() {
    return `Failed to decode message ${this.messageID} in session ${this.sessionID}`
  }
}

export class ContextSnapshotDecodeError extends Schema.TaggedError<ContextSnapshotDecodeError>()(
  "Session.ContextSnapshotDecodeError",
  { sessionID: SessionID, details: Schema.String },
) {
  override get message() {
    return `Failed to decode context snapshot for session ${this.sessionID}: ${this.details}`
  }
}

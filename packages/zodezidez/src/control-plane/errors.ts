// How the work with workspaces fails.
import { optional } from "@zodezidez/schema/base"
import { SessionID } from "@zodezidez/schema/session-id"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Schema } from "effect"

/**
 * Each class below has this field, so a caller can show any of these failures without knowing its
 * kind.
 */
const message = Schema.String

export class WorkspaceNotFoundError extends Schema.TaggedError<WorkspaceNotFoundError>()("WorkspaceNotFoundError", {
  message,
  workspaceID: WorkspaceID,
}) {}

/**
 * The tag starts with "Workspace" although the class name does not, so matching by tag needs the
 * longer string. A warp fails with this before it has stopped or moved anything.
 */
export class SessionEventsNotFoundError extends Schema.TaggedError<SessionEventsNotFoundError>()(
  "WorkspaceSessionEventsNotFoundError",
  { message, sessionID: SessionID },
) {}

/**
 * Status and body are kept as the other server sent them, beside the message that already quotes
 * both.
 */
export class SessionWarpHttpError extends Schema.TaggedError<SessionWarpHttpError>()("WorkspaceSessionWarpHttpError", {
  message,
  workspaceID: WorkspaceID,
  sessionID: SessionID,
  status: Schema.Int,
  body: Schema.String,
}) {}

export class SyncHttpError extends Schema.TaggedError<SyncHttpError>()("WorkspaceSyncHttpError", {
  message,
  status: Schema.Int,
  body: optional(Schema.String),
}) {}

/**
 * The state is the whole one that was waited for, including sessions that had already caught up.
 */
export class SyncTimeoutError extends Schema.TaggedError<SyncTimeoutError>()("WorkspaceSyncTimeoutError", {
  message,
  state: Schema.Record(Schema.String, Schema.Int),
}) {}

/**
 * The cause is the abort signal's reason, which may be of any type, hence the unknown schema.
 */
export class SyncAbortedError extends Schema.TaggedError<SyncAbortedError>()("WorkspaceSyncAbortedError", {
  message,
  cause: optional(Schema.Unknown),
}) {}

/** A workspace's server can't be reached, has fallen silent, or sends what can't be used. */
export class TransportError extends Schema.TaggedError<TransportError>()("WorkspaceTransportError", { message }) {}

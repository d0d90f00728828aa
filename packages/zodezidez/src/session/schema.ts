// The records and inputs of the session store, and the refusal to touch a session that is at work. This module imports
// no service, so that every service of the engine can import it.
import { JsonMap, NonNegativeInt, optional } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
import { SessionID } from "@zodezidez/schema/session-id"
import * as Permission from "@zodezidez/schema/v1/permission"
import * as V1 from "@zodezidez/schema/v1/session"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Schema } from "effect"

export { SessionID } from "@zodezidez/schema/session-id"
export { MessageID, PartID } from "@zodezidez/schema/v1/session"

export const Info = V1.SessionInfo
export type Info = V1.SessionInfo

export const ProjectSummary = Schema.Struct({
  id: ProjectID,
  name: optional(Schema.String),
  worktree: Schema.String,
}).annotate({ identifier: "ProjectSummary" })
export type ProjectSummary = typeof ProjectSummary.Type

/** A session among those of all projects. */
export const GlobalSession = Schema.Struct({ ...Info.fields, project: Schema.NullOr(ProjectSummary) }).annotate({
  identifier: "GlobalSession",
})
export type GlobalSession = typeof GlobalSession.Type

export const EmptyTokens = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } }

export const Metadata = JsonMap
/** The database stores a larger number, but can't give it back. */
export const ArchivedTimestamp = Schema.Finite.check(
  Schema.isBetween({ minimum: Number.MIN_SAFE_INTEGER, maximum: Number.MAX_SAFE_INTEGER }),
)

const { parentID, agent, model, permission, workspaceID, summary, revert } = Info.fields
const one = { sessionID: SessionID }

export const CreateInput = Schema.Struct({
  parentID,
  title: optional(Schema.String),
  agent,
  model,
  metadata: optional(Metadata),
  permission,
  workspaceID,
})
export type CreateInput = typeof CreateInput.Type

/** Copies the messages that stand before `messageID`; without it, all of them. */
export const ForkInput = Schema.Struct({ ...one, messageID: optional(V1.MessageID) })
export type ForkInput = typeof ForkInput.Type

export const GetInput = SessionID
export const ChildrenInput = SessionID
export const RemoveInput = SessionID

/** The newest `limit` messages; without a limit, or with 0, all of them. */
export const MessagesInput = Schema.Struct({ ...one, limit: optional(NonNegativeInt) })
export type MessagesInput = typeof MessagesInput.Type

export const SetTitleInput = Schema.Struct({ ...one, title: Schema.String })
export type SetTitleInput = typeof SetTitleInput.Type
export const SetArchivedInput = Schema.Struct({ ...one, time: optional(ArchivedTimestamp) })
export type SetArchivedInput = typeof SetArchivedInput.Type
export const SetMetadataInput = Schema.Struct({ ...one, metadata: Metadata })
export type SetMetadataInput = typeof SetMetadataInput.Type
export const SetPermissionInput = Schema.Struct({ ...one, permission: Permission.Ruleset })
export type SetPermissionInput = typeof SetPermissionInput.Type
export const SetRevertInput = Schema.Struct({ ...one, revert, summary })
export type SetRevertInput = typeof SetRevertInput.Type
export const SetWorkspaceInput = Schema.Struct({ ...one, workspaceID: optional(WorkspaceID) })
export type SetWorkspaceInput = typeof SetWorkspaceInput.Type

/** The session's loop or a user's command is running in it. */
export class SessionBusyError extends Schema.TaggedError<SessionBusyError>()("SessionBusyError", one) {
  override get message() {
    return `Session is busy: ${this.sessionID}`
  }
}

// A workspace as clients and adapters see it.
import type { WorkspaceTable } from "@zodezidez/core/workspace/sql"
import { optional } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
import type { SessionID } from "@zodezidez/schema/session-id"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Schema } from "effect"

export const Info = Schema.Struct({
  id: WorkspaceID,
  /** The adapter that made it. */
  type: Schema.String,
  name: Schema.String,
  branch: optional(Schema.NullOr(Schema.String)),
  directory: optional(Schema.NullOr(Schema.String)),
  /** The adapter's own data. */
  extra: optional(Schema.NullOr(Schema.Unknown)),
  projectID: ProjectID,
  timeUsed: Schema.Finite,
}).annotate({ identifier: "Workspace" })
export type Info = typeof Info.Type

export const fromRow = ({ project_id, time_used, ...row }: typeof WorkspaceTable.$inferSelect): Info => ({
  ...row,
  projectID: project_id,
  timeUsed: time_used,
})

export const toRow = (info: Info): typeof WorkspaceTable.$inferInsert => {
  const { id, type, name, branch = null, directory = null, extra = null } = info
  return { id, type, name, branch, directory, extra, project_id: info.projectID, time_used: info.timeUsed }
}

export const CreateInput = Schema.Struct({
  id: optional(WorkspaceID),
  type: Info.fields.type,
  branch: Info.fields.branch,
  projectID: ProjectID,
  extra: Info.fields.extra,
})
export type CreateInput = typeof CreateInput.Type

export interface SessionWarpInput {
  /** Null detaches the session from its workspace. */
  readonly workspaceID: WorkspaceID | null
  readonly sessionID: SessionID
  /** Carries the uncommitted changes of the workspace that the session leaves. */
  readonly copyChanges?: boolean | undefined
}

export const WorkspaceAdapterEntry = Schema.Struct({
  type: Schema.String,
  name: Schema.String,
  description: Schema.String,
}).annotate({ identifier: "WorkspaceAdapterEntry" })
export type WorkspaceAdapterEntry = typeof WorkspaceAdapterEntry.Type

// A workspace as clients and adapters see it.
import type { WorkspaceTable } from "@zodezidez/core/workspace/sql"
import { optional } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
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

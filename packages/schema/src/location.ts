// Where a request or a set of services works: a directory, optionally inside a workspace.
import { Schema } from "effect"
import { AbsolutePath, optional } from "./base.ts"
import { ProjectID } from "./project-id.ts"
import { WorkspaceID } from "./workspace-id.ts"

export const Ref = Schema.Struct({
  directory: AbsolutePath,
  workspaceID: optional(WorkspaceID),
}).annotate({ identifier: "Location.Ref" })
export type Ref = typeof Ref.Type

/** A location with the project it was resolved to. */
export const Info = Schema.Struct({
  directory: AbsolutePath,
  workspaceID: optional(WorkspaceID),
  project: Schema.Struct({ id: ProjectID, directory: AbsolutePath }),
}).annotate({ identifier: "Location.Info" })
export type Info = typeof Info.Type

/** The form in which the location API answers: the result beside the location it belongs to. */
export const response = <S extends Schema.Top>(data: S) => Schema.Struct({ location: Info, data })

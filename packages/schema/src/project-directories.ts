// The directories in which a project is worked on: its root, and copies such as linked worktrees.

import { Schema } from "effect"
import { AbsolutePath, optional } from "./base.ts"
import { define, inventory } from "./event.ts"
import { ProjectID } from "./project-id.ts"

export const DirectoriesInput = Schema.Struct({ projectID: ProjectID }).annotate({
  identifier: "Project.DirectoriesInput",
})
export type DirectoriesInput = typeof DirectoriesInput.Type

export const Directory = Schema.Struct({
  directory: AbsolutePath,
  /** What made this copy of the project; absent for a directory that is no copy. */
  strategy: optional(Schema.String),
})
export type Directory = typeof Directory.Type

export const Directories = Schema.Array(Directory).annotate({ identifier: "Project.Directories" })
export type Directories = typeof Directories.Type

const Updated = define({ type: "project.directories.updated", schema: { projectID: ProjectID } })
export const Event = { Updated, Definitions: inventory(Updated) }

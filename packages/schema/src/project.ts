// A project: what the server keeps for each repository or directory tree.
import { Schema } from "effect"
import { NonNegativeInt, optional } from "./base.ts"
import { define, inventory } from "./event.ts"
import { ProjectID } from "./project-id.ts"

export const Vcs = Schema.Literal("git").annotate({ identifier: "Project.Vcs" })
export type Vcs = typeof Vcs.Type

export const Icon = Schema.Struct({
  /** The icon found in the project. */
  url: optional(Schema.String),
  /** The icon that the user set in its place. */
  override: optional(Schema.String),
  color: optional(Schema.String),
}).annotate({ identifier: "Project.Icon" })
export type Icon = typeof Icon.Type

export const Commands = Schema.Struct({
  start: optional(
    Schema.String.annotate({ description: "Startup script to run when creating a new workspace (worktree)" }),
  ),
}).annotate({ identifier: "Project.Commands" })
export type Commands = typeof Commands.Type

/** Epoch milliseconds. */
export const Time = Schema.Struct({
  created: NonNegativeInt,
  updated: NonNegativeInt,
  initialized: optional(NonNegativeInt),
}).annotate({ identifier: "Project.Time" })
export type Time = typeof Time.Type

export const Info = Schema.Struct({
  id: ProjectID,
  /** The root directory; "/" for the global project. */
  worktree: Schema.String,
  vcs: optional(Vcs),
  name: optional(Schema.String),
  icon: optional(Icon),
  commands: optional(Commands),
  time: Time,
  /** Further directories of the project, such as worktrees, as absolute paths. */
  sandboxes: Schema.Array(Schema.String),
}).annotate({ identifier: "Project" })
export type Info = typeof Info.Type

const Updated = define({ type: "project.updated", schema: Info.fields })
export const Event = { Updated, Definitions: inventory(Updated) }

// The records of project identity that stay inside the server.
import { AbsolutePath } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
import { Schema } from "effect"

export const Vcs = Schema.Union([
  Schema.Struct({
    type: Schema.Literal("git"),
    /** The directory that all worktrees of the repository share. */
    store: AbsolutePath,
  }),
])
export type Vcs = typeof Vcs.Type

export class Info extends Schema.Class<Info>("Project.Info")({ id: ProjectID }) {}

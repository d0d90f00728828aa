// A copy of a project's directory, in which work goes on apart from the original.
import { Schema } from "effect"
import { AbsolutePath, optional } from "./base.ts"
import { ProjectID } from "./project-id.ts"

/** Names a way of making copies. */
export const StrategyID = Schema.Trim.pipe(Schema.check(Schema.isNonEmpty()), Schema.brand("ProjectCopy.StrategyID"))
export type StrategyID = typeof StrategyID.Type

export const CreateInput = Schema.Struct({
  projectID: ProjectID,
  strategy: StrategyID,
  sourceDirectory: AbsolutePath,
  /** The folder in which the copy is made. */
  directory: AbsolutePath,
  name: optional(Schema.String),
}).annotate({ identifier: "ProjectCopy.CreateInput" })
export type CreateInput = typeof CreateInput.Type

export const RemoveInput = Schema.Struct({
  projectID: ProjectID,
  directory: AbsolutePath,
  /** Also when uncommitted work goes with it. */
  force: Schema.Boolean,
}).annotate({ identifier: "ProjectCopy.RemoveInput" })
export type RemoveInput = typeof RemoveInput.Type

export const Copy = Schema.Struct({ directory: AbsolutePath }).annotate({ identifier: "ProjectCopy.Copy" })
export type Copy = typeof Copy.Type

export const RefreshInput = Schema.Struct({ projectID: ProjectID }).annotate({ identifier: "ProjectCopy.RefreshInput" })
export type RefreshInput = typeof RefreshInput.Type

export const RefreshResult = Schema.Struct({
  updated: Schema.Array(AbsolutePath),
  removed: Schema.Array(AbsolutePath),
}).annotate({ identifier: "ProjectCopy.RefreshResult" })
export type RefreshResult = typeof RefreshResult.Type

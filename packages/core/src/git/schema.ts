// What the Git service hands out: repositories, trees, change sets and worktrees, and how its operations fail.
import { AbsolutePath } from "@zodezidez/schema/base"
import { Schema } from "effect"

export class Repository extends Schema.Class<Repository>("Git.Repository")({
  worktree: AbsolutePath,
  /** The Git directory of this worktree alone. */
  gitDirectory: AbsolutePath,
  /** Where the objects, refs and settings are that all worktrees of the repository share. */
  commonDirectory: AbsolutePath,
}) {}

/** A recorded state of a project's files. Others store it and hand it back, and Git would take any text for an option. */
export const TreeID = Schema.String.check(Schema.isPattern(/^(?:[0-9a-f]{40}|[0-9a-f]{64})$/)).pipe(
  Schema.brand("Git.TreeID"),
)
export type TreeID = typeof TreeID.Type

/**
 * Uncommitted work as a patch with binary hunks; empty when there is none. It holds the files' own bytes, whatever
 * their encoding, so it must not be turned into text.
 */
export const ChangeSet = Schema.Uint8Array.pipe(Schema.brand("Git.ChangeSet"))
export type ChangeSet = typeof ChangeSet.Type

export class Worktree extends Schema.Class<Worktree>("Git.Worktree")({
  directory: AbsolutePath,
  kind: Schema.Literals(["main", "linked"]),
}) {}

const failure = { message: Schema.String, cause: Schema.optional(Schema.Defect()) }

export const Operation = Schema.Literals([
  "clone",
  "fetch",
  "checkout",
  "reset",
  "create",
  "refresh",
  "write_tree",
  "list_files",
  "diff",
  "restore",
  "expire",
])
export type Operation = typeof Operation.Type

export class OperationError extends Schema.TaggedError<OperationError>()("Git.OperationError", {
  ...failure,
  operation: Operation,
  directory: Schema.optional(AbsolutePath),
  /** The files that could not be restored, by their paths in the worktree. */
  files: Schema.optional(Schema.Array(Schema.String)),
}) {}

export class PatchError extends Schema.TaggedError<PatchError>()("Git.PatchError", {
  ...failure,
  operation: Schema.Literals(["capture", "apply", "reset"]),
  directory: AbsolutePath,
}) {}

export class WorktreeError extends Schema.TaggedError<WorktreeError>()("Git.WorktreeError", {
  ...failure,
  operation: Schema.Literals(["create", "remove", "list"]),
  directory: Schema.optional(AbsolutePath),
  /** The worktree has work in it that only a forced removal throws away. */
  forceRequired: Schema.optional(Schema.Boolean),
}) {}

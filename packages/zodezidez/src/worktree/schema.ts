// A worktree as clients see it, what they send to change one, and how that fails.
import { optional } from "@zodezidez/schema/base"
import { Schema } from "effect"

/**
 * The constant is the runtime schema and the type of the same name is derived from it, so a field
 * changed here changes both.
 */
export const Info = Schema.Struct({
  name: Schema.String,
  /** None for a detached worktree. */
  branch: optional(Schema.String),
  directory: Schema.String,
}).annotate({ identifier: "Worktree" })
export type Info = typeof Info.Type

/**
 * Both fields may be left out. In `start.ts` the additional script runs only if the project's
 * command succeeded or was blank.
 */
export const CreateInput = Schema.Struct({
  name: optional(Schema.String),
  startCommand: optional(
    Schema.String.annotate({ description: "Additional startup script to run after the project's start command" }),
  ),
}).annotate({ identifier: "WorktreeCreateInput" })
export type CreateInput = typeof CreateInput.Type

export const RemoveInput = Schema.Struct({ directory: Schema.String }).annotate({ identifier: "WorktreeRemoveInput" })
export type RemoveInput = typeof RemoveInput.Type

/**
 * A reset refuses the primary workspace, and a listed worktree whose folder has lost its `.git`.
 */
export const ResetInput = Schema.Struct({ directory: Schema.String }).annotate({ identifier: "WorktreeResetInput" })
export type ResetInput = typeof ResetInput.Type

/**
 * Shared by the error classes below, which therefore differ only in their tag.
 */
const fields = { message: Schema.String }

/**
 * The tag string, not the class name, is what `Effect.catchTag` matches and what is encoded as
 * `_tag`.
 */
export class NotGitError extends Schema.TaggedError<NotGitError>()("WorktreeNotGitError", fields) {}
export class NameGenerationFailedError extends Schema.TaggedError<NameGenerationFailedError>()(
  "WorktreeNameGenerationFailedError",
  fields,
) {}
export class CreateFailedError extends Schema.TaggedError<CreateFailedError>()("WorktreeCreateFailedError", fields) {}
export class RemoveFailedError extends Schema.TaggedError<RemoveFailedError>()("WorktreeRemoveFailedError", fields) {}
export class ResetFailedError extends Schema.TaggedError<ResetFailedError>()("WorktreeResetFailedError", fields) {}
export class ListFailedError extends Schema.TaggedError<ListFailedError>()("WorktreeListFailedError", fields) {}

/**
 * A closed union: a new error class has to be added here by hand.
 */
export type Failure =
  NotGitError | NameGenerationFailedError | CreateFailedError | RemoveFailedError | ResetFailedError | ListFailedError

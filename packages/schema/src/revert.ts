// A staged revert: how far back a session is undone, and what that undoes in the project's files.
import { Schema } from "effect"
import { NonNegativeInt, optional, RelativePath } from "./base.ts"
import * as SessionMessage from "./session-message.ts"

export const FileDiff = Schema.Struct({
  path: RelativePath,
  status: Schema.Literals(["added", "modified", "deleted"]),
  additions: NonNegativeInt,
  deletions: NonNegativeInt,
  patch: Schema.String,
}).annotate({ identifier: "File.Diff" })
export type FileDiff = typeof FileDiff.Type

export const State = Schema.Struct({
  /** The boundary: the history after this message is undone. */
  messageID: SessionMessage.ID,
  partID: optional(Schema.String),
  /** The project's files before the revert was first staged; restoring them undoes it. */
  snapshot: optional(Schema.String),
  /** The patches of `files` as one text. */
  diff: optional(Schema.String),
  files: optional(Schema.Array(FileDiff)),
}).annotate({ identifier: "Revert.State" })
export type State = typeof State.Type

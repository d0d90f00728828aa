// How one file changed between two snapshots.
import { Schema } from "effect"
import { optional } from "./base.ts"

export const Info = Schema.Struct({
  file: optional(Schema.String),
  /** A unified diff. */
  patch: optional(Schema.String),
  additions: Schema.Finite,
  deletions: Schema.Finite,
  status: optional(Schema.Literals(["added", "deleted", "modified"])),
}).annotate({ identifier: "SnapshotFileDiff" })
export type Info = typeof Info.Type

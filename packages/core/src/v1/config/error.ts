// What can be wrong with a configuration. `path` is the file, or the name of the source, that holds the fault.
import { optional } from "@zodezidez/schema/base"
import { Schema } from "effect"
import { NamedError } from "../../util/error.ts"

/** One fault: what is wrong, and the keys that lead to it. Validators may add more. */
export const Issue = Schema.StructWithRest(
  Schema.Struct({ message: Schema.String, path: Schema.Array(Schema.String) }),
  [Schema.Record(Schema.String, Schema.Any)],
)
export type Issue = typeof Issue.Type

export const JsonError = NamedError.create("ConfigJsonError", {
  path: Schema.String,
  message: optional(Schema.String),
})

export const InvalidError = NamedError.create("ConfigInvalidError", {
  path: Schema.String,
  issues: optional(Schema.Array(Issue)),
  message: optional(Schema.String),
})

export const FrontmatterError = NamedError.create("ConfigFrontmatterError", {
  path: Schema.String,
  message: Schema.String,
})

export const DirectoryTypoError = NamedError.create("ConfigDirectoryTypoError", {
  path: Schema.String,
  dir: Schema.String,
  suggestion: Schema.String,
})

/** A remote configuration answered with a page to sign in at. */
export const RemoteAuthError = NamedError.create("ConfigRemoteAuthError", {
  url: Schema.String,
  remote: Schema.String,
})

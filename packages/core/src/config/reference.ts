// External context named by a configuration: a Git repository or a local directory.
import { optional } from "@zodezidez/schema/base"
import { Schema } from "effect"

const shown = { description: optional(Schema.String), hidden: optional(Schema.Boolean) }

export const Git = Schema.Struct({
  repository: Schema.String,
  branch: optional(Schema.String),
  ...shown,
}).annotate({ identifier: "ConfigV2.Reference.Git" })
export type Git = typeof Git.Type

export const Local = Schema.Struct({ path: Schema.String, ...shown }).annotate({
  identifier: "ConfigV2.Reference.Local",
})
export type Local = typeof Local.Type

/** The short form is a path when it begins with ".", "/" or "~", and a repository otherwise. */
export const Entry = Schema.Union([Schema.String, Git, Local])
export type Entry = typeof Entry.Type

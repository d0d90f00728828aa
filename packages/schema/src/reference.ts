// A reference is a named folder outside the project that the agent may consult.
import { Schema } from "effect"
import { AbsolutePath, optional } from "./base.ts"
import { define, inventory } from "./event.ts"

const shown = { description: optional(Schema.String), hidden: optional(Schema.Boolean) }

export const LocalSource = Schema.Struct({ type: Schema.Literal("local"), path: AbsolutePath, ...shown }).annotate({
  identifier: "Reference.LocalSource",
})
export type LocalSource = typeof LocalSource.Type

export const GitSource = Schema.Struct({
  type: Schema.Literal("git"),
  repository: Schema.String,
  branch: optional(Schema.String),
  ...shown,
}).annotate({ identifier: "Reference.GitSource" })
export type GitSource = typeof GitSource.Type

export const Source = Schema.Union([LocalSource, GitSource]).annotate({ identifier: "Reference.Source" })
export type Source = typeof Source.Type

export const Info = Schema.Struct({
  name: Schema.String,
  /** Where its files are, or will be once they are cloned. */
  path: AbsolutePath,
  ...shown,
  source: Source,
}).annotate({ identifier: "Reference.Info" })
export type Info = typeof Info.Type

const Updated = define({ type: "reference.updated", schema: {} })
export const Event = { Updated, Definitions: inventory(Updated) }

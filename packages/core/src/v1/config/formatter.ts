// Which formatters run after an edit: none, the built-in ones, or those with changes.
import { optional } from "@zodezidez/schema/base"
import { Schema } from "effect"

export const Entry = Schema.Struct({
  disabled: optional(Schema.Boolean),
  command: optional(Schema.Array(Schema.String)),
  environment: optional(Schema.Record(Schema.String, Schema.String)),
  extensions: optional(Schema.Array(Schema.String)),
})
export type Entry = typeof Entry.Type

export const Info = Schema.Union([Schema.Boolean, Schema.Record(Schema.String, Entry)])
export type Info = typeof Info.Type

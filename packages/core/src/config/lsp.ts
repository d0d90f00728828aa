// Which language servers run: none, the built-in ones, or those with changes.
import { JsonMap, optional } from "@zodezidez/schema/base"
import { Schema } from "effect"

export const Server = Schema.Struct({
  command: Schema.Array(Schema.String),
  extensions: optional(Schema.Array(Schema.String)),
  disabled: optional(Schema.Boolean),
  env: optional(Schema.Record(Schema.String, Schema.String)),
  initialization: optional(JsonMap),
}).annotate({ identifier: "ConfigV2.LSP.Server" })

/**
 * To switch a server off, `{ "disabled": true }` is enough. With `false`, or without that key,
 * only the second form can fit, and then `command` is required.
 */
export const Entry = Schema.Union([Schema.Struct({ disabled: Schema.Literal(true) }), Server])

export const Info = Schema.Union([Schema.Boolean, Schema.Record(Schema.String, Entry)])
export type Info = typeof Info.Type

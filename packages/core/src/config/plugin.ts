// The plugins to load: each a package, a path or a file URL, on its own or with its options.
import { JsonMap, optional } from "@zodezidez/schema/base"
import { Schema } from "effect"

export const Entry = Schema.Struct({ package: Schema.String, options: optional(JsonMap) }).annotate({
  identifier: "ConfigV2.Plugin.Entry",
})
export type Entry = typeof Entry.Type

export const Info = Schema.Array(Schema.Union([Schema.String, Entry]))
export type Info = typeof Info.Type

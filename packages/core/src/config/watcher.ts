// The configuration of the file watcher.
import { optional } from "@zodezidez/schema/base"
import { Schema } from "effect"

/** `ignore` adds glob patterns to those that the file watcher ignores anyway. */
export const Info = Schema.Struct({ ignore: optional(Schema.Array(Schema.String)) }).annotate({
  identifier: "ConfigV2.Watcher",
})
export type Info = typeof Info.Type

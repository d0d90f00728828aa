// The configuration's limits on what the model is shown of a tool's output.
import { optional, PositiveInt } from "@zodezidez/schema/base"
import { Schema } from "effect"

/** Longer output is cut short, and kept whole in a file. */
export const Info = Schema.Struct({ max_lines: optional(PositiveInt), max_bytes: optional(PositiveInt) }).annotate({
  identifier: "ConfigV2.ToolOutput",
})
export type Info = typeof Info.Type

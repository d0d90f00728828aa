// When a long conversation is summarised, and how much of it stays as it is.
import { NonNegativeInt, optional } from "@zodezidez/schema/base"
import { Schema } from "effect"

export const Keep = Schema.Struct({ tokens: optional(NonNegativeInt) }).annotate({
  identifier: "ConfigV2.Compaction.Keep",
})

export const Info = Schema.Struct({
  auto: optional(Schema.Boolean),
  prune: optional(Schema.Boolean),
  keep: optional(Keep),
  /** The tokens of the model's context that stay free. */
  buffer: optional(NonNegativeInt),
}).annotate({ identifier: "ConfigV2.Compaction" })
export type Info = typeof Info.Type

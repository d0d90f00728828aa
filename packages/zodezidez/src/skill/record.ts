// A skill as it was read from its file.
import { optional } from "@zodezidez/schema/base"
import { Schema } from "effect"

export const Info = Schema.Struct({
  name: Schema.String,
  description: optional(Schema.String),
  /** The skill's file, or "<built-in>". */
  location: Schema.String,
  content: Schema.String,
})
export type Info = typeof Info.Type

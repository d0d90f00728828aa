// Where skills are found besides the usual folders.
import { optional } from "@zodezidez/schema/base"
import { Schema } from "effect"

export const Info = Schema.Struct({
  paths: optional(Schema.Array(Schema.String)),
  urls: optional(Schema.Array(Schema.String)),
})
export type Info = typeof Info.Type

// A slash command.
import { optional } from "@zodezidez/schema/base"
import { Schema } from "effect"

/**
 * `template` is the one required key; an entry without it makes the whole configuration document
 * fail to decode.
 */
export const Info = Schema.Struct({
  template: Schema.String.annotate({ description: "Prompt template of the command" }),
  description: optional(Schema.String),
  agent: optional(Schema.String),
  model: optional(Schema.String),
  variant: optional(Schema.String),
  subtask: optional(Schema.Boolean),
})
export type Info = typeof Info.Type

// A slash command of the second-generation engine.
import { Schema } from "effect"
import { optional } from "./base.ts"
import * as Model from "./model.ts"

export const Info = Schema.Struct({
  name: Schema.String,
  /** "$ARGUMENTS" stands for what the user typed after the name. */
  template: Schema.String,
  description: optional(Schema.String),
  agent: optional(Schema.String),
  model: optional(Model.Ref),
  subtask: optional(Schema.Boolean),
}).annotate({ identifier: "CommandV2.Info" })
export type Info = typeof Info.Type

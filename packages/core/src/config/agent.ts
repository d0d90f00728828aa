// An agent of the user's own, or the changes to a built-in one. What is left out stays as it was.
import { Color } from "@zodezidez/schema/agent"
import { optional, PositiveInt } from "@zodezidez/schema/base"
import { Ruleset } from "@zodezidez/schema/permission"
import { Schema } from "effect"
import { Request } from "./provider.ts"

export const Info = Schema.Struct({
  /** As "provider/model". */
  model: optional(Schema.String),
  variant: optional(Schema.String),
  request: optional(Request),
  system: optional(Schema.String),
  description: optional(Schema.String),
  mode: optional(Schema.Literals(["subagent", "primary", "all"])),
  hidden: optional(Schema.Boolean),
  color: optional(Color),
  steps: optional(PositiveInt),
  /** Removes the agent. */
  disabled: optional(Schema.Boolean),
  /** Added to the rules that it has. */
  permissions: optional(Ruleset),
}).annotate({ identifier: "ConfigV2.Agent" })
export type Info = typeof Info.Type

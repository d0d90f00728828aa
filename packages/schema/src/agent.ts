// An agent of the second-generation engine: its model, its prompt and what it may do.
import { Schema } from "effect"
import { optional, PositiveInt } from "./base.ts"
import * as Model from "./model.ts"
import * as Permission from "./permission.ts"
import * as Provider from "./provider.ts"

/** An agent's name. */
export const ID = Schema.String.pipe(Schema.brand("AgentV2.ID"))
export type ID = typeof ID.Type

export const Color = Schema.Union([
  Schema.String.check(Schema.isPattern(/^#[0-9a-fA-F]{6}$/)),
  Schema.Literals(["primary", "secondary", "accent", "success", "warning", "error", "info"]),
]).annotate({ identifier: "Agent.Color" })
export type Color = typeof Color.Type

export const Info = Object.assign(
  Schema.Struct({
    id: ID,
    model: optional(Model.Ref),
    /** Added to the requests made for the agent. */
    request: Provider.Request,
    system: optional(Schema.String),
    description: optional(Schema.String),
    mode: Schema.Literals(["subagent", "primary", "all"]),
    /** Never chosen as the default agent. */
    hidden: Schema.Boolean,
    color: optional(Color),
    /** The most model calls of one turn; the last gets no tools. */
    steps: optional(PositiveInt),
    permissions: Permission.Ruleset,
  }).annotate({ identifier: "AgentV2.Info" }),
  {
    empty: (id: ID): Info => ({
      id,
      request: { headers: {}, body: {} },
      mode: "all",
      hidden: false,
      permissions: [],
    }),
  },
)
export type Info = typeof Info.Type

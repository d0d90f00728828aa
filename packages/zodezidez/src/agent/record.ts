// An agent as the server keeps it and as clients see it.
import { JsonMap, optional } from "@zodezidez/schema/base"
import * as ModelV2 from "@zodezidez/schema/model"
import * as ProviderV2 from "@zodezidez/schema/provider"
import * as PermissionV1 from "@zodezidez/schema/v1/permission"
import { Schema } from "effect"

export const Info = Schema.Struct({
  name: Schema.String,
  /** The one under which the configuration knows the agent. Absent when that is the name. */
  key: optional(Schema.String),
  description: optional(Schema.String),
  /** A "subagent" is started by other agents, a "primary" one by the user, "all" by both. */
  mode: Schema.Literals(["subagent", "primary", "all"]),
  /** Built in. */
  native: optional(Schema.Boolean),
  /** Not offered to anybody, and never the default. */
  hidden: optional(Schema.Boolean),
  topP: optional(Schema.Finite),
  temperature: optional(Schema.Finite),
  color: optional(Schema.String),
  permission: PermissionV1.Ruleset,
  model: optional(Schema.Struct({ modelID: ModelV2.ID, providerID: ProviderV2.ID })),
  variant: optional(Schema.String),
  /** Takes the place of the prompt that suits the model's family. */
  prompt: optional(Schema.String),
  /** Model options. */
  options: JsonMap,
  /** The most model calls of one turn. */
  steps: optional(Schema.Finite),
}).annotate({ identifier: "Agent" })
export type Info = typeof Info.Type

/** What a session remembers of its agent: names change, and two agents may have the same. */
export const keyOf = ({ key, name }: Pick<Info, "key" | "name">) => key ?? name

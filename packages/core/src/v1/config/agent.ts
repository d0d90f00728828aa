// An agent as configuration files define it, or the changes they make to a built-in one.
import * as Agent from "@zodezidez/schema/agent"
import { JsonMap, optional, PositiveInt } from "@zodezidez/schema/base"
import { Schema, SchemaTransformation } from "effect"
import * as Permission from "./permission.ts"

/**
 * Keys outside the struct are let through by the record at the end. `normalize` depends on that:
 * it can only offer unknown keys to the model if decoding has kept them.
 */
const Written = Schema.StructWithRest(
  Schema.Struct({
    model: optional(Schema.String.annotate({ description: 'Model of the agent, as "provider/model"' })),
    variant: optional(
      Schema.String.annotate({ description: "Default model variant; applies to the agent's own model only" }),
    ),
    temperature: optional(Schema.Finite),
    top_p: optional(Schema.Finite),
    prompt: optional(Schema.String),
    tools: optional(
      Schema.Record(Schema.String, Schema.Boolean).annotate({ description: "Deprecated: use permission" }),
    ),
    disable: optional(Schema.Boolean.annotate({ description: "Removes the agent" })),
    description: optional(Schema.String.annotate({ description: "When to use the agent" })),
    mode: optional(Schema.Literals(["subagent", "primary", "all"])),
    hidden: optional(Schema.Boolean.annotate({ description: "Hides a subagent from the @ autocomplete menu" })),
    options: optional(JsonMap.annotate({ description: "Model options; receives every key not named here" })),
    color: optional(Agent.Color),
    steps: optional(
      PositiveInt.annotate({ description: "Most agentic iterations before an answer in text is forced" }),
    ),
    maxSteps: optional(PositiveInt.annotate({ description: "Deprecated: use steps" })),
    permission: optional(Permission.Info),
  }),
  [Schema.Record(Schema.String, Schema.Any)],
).annotate({ identifier: "AgentConfig" })

/** Every other key is a model option. */
export const KNOWN_KEYS = new Set([
  "name",
  "model",
  "variant",
  "prompt",
  "description",
  "temperature",
  "top_p",
  "mode",
  "hidden",
  "color",
  "steps",
  "maxSteps",
  "options",
  "permission",
  "disable",
  "tools",
])

/**
 * Runs on an agent that `Written` has already checked. `options` and `permission` are set on the
 * result even when neither was written, so `{}` gives an empty object for both.
 */
const normalize = (agent: typeof Written.Type): typeof Written.Type => {
  // The newer name wins: `{ maxSteps: 5, steps: 2 }` gives 2, and `maxSteps` alone gives 5.
  const steps = agent.steps ?? agent.maxSteps
  // Later spreads win. An unknown key beside `options` beats the same key inside it, and a written
  // permission beats a switch in `tools` while keeping the switch's place. An absent `steps` is
  // left out, not set to undefined.
  return {
    ...agent,
    options: { ...agent.options, ...Object.fromEntries(Object.entries(agent).filter(([key]) => !KNOWN_KEYS.has(key))) },
    permission: { ...Permission.fromTools(agent.tools ?? {}), ...agent.permission },
    ...(steps !== undefined && { steps }),
  }
}

/**
 * Encoding writes the normalized agent back unchanged, so `normalize` must give the same result on
 * its own output.
 */
export const Info = Written.pipe(
  Schema.decodeTo(
    Schema.toType(Written),
    SchemaTransformation.transform({ decode: normalize, encode: (agent) => agent }),
  ),
)
export type Info = typeof Info.Type

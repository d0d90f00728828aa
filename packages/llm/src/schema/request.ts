// One call of a model: the conversation, the tools it may use and the options, before any provider's protocol.
import { JsonMap, optional } from "@zodezidez/schema/base"
import { Schema } from "effect"
import { JsonSchema, ProtocolID, RouteID } from "./ids.ts"
import { Message, SystemPart } from "./messages.ts"
import { type Model, ModelSchema } from "./model.ts"
import { CacheHint, CachePolicy, GenerationOptions, HttpOptions, ProviderOptions } from "./options.ts"

export class ToolDefinition extends Schema.Class<ToolDefinition>("LLM.ToolDefinition")({
  name: Schema.String,
  description: Schema.String,
  inputSchema: JsonSchema,
  outputSchema: optional(JsonSchema),
  cache: optional(CacheHint),
  metadata: optional(JsonMap),
  native: optional(JsonMap),
}) {}

export class ToolChoice extends Schema.Class<ToolChoice>("LLM.ToolChoice")({
  type: Schema.Literals(["auto", "none", "required", "tool"]),
  name: optional(Schema.String),
}) {
  static named(name: string): ToolChoice {
    return new ToolChoice({ type: "tool", name })
  }

  /** A string that is no mode names a tool; a tool that is called like a mode needs `named`. */
  static override make(input: ToolChoice | ToolDefinition | string): ToolChoice {
    if (input === "auto" || input === "none" || input === "required") return new ToolChoice({ type: input })
    if (typeof input === "string") return ToolChoice.named(input)
    if (input instanceof ToolChoice) return input
    return input instanceof ToolDefinition ? ToolChoice.named(input.name) : new ToolChoice(input)
  }
}

export const ResponseFormat = Schema.Union([
  Schema.Struct({ type: Schema.tag("text") }),
  Schema.Struct({ type: Schema.tag("json"), schema: JsonSchema }),
  Schema.Struct({ type: Schema.tag("tool"), tool: ToolDefinition }),
])
export type ResponseFormat = typeof ResponseFormat.Type

type Patch = Partial<Omit<LLMRequest, "model">> & { readonly model?: Model | undefined }

export class LLMRequest extends Schema.Class<LLMRequest>("LLM.Request")({
  id: optional(Schema.String),
  model: ModelSchema,
  system: Schema.Array(SystemPart),
  messages: Schema.Array(Message),
  tools: Schema.Array(ToolDefinition),
  toolChoice: optional(ToolChoice),
  generation: optional(GenerationOptions),
  providerOptions: optional(ProviderOptions),
  http: optional(HttpOptions),
  responseFormat: optional(ResponseFormat),
  cache: optional(CachePolicy),
  metadata: optional(JsonMap),
}) {
  static input(request: LLMRequest) {
    return { ...request }
  }

  /** A field that the patch names without a value is cleared; only the model then stays. */
  static update(request: LLMRequest, patch: Patch): LLMRequest {
    if (Object.keys(patch).length === 0) return request
    return new LLMRequest({ ...request, ...patch, model: patch.model ?? request.model })
  }
}

/** What the provider would be sent; `body` has passed the check of its protocol. */
export class PreparedRequest extends Schema.Class<PreparedRequest>("LLM.PreparedRequest")({
  id: Schema.String,
  route: RouteID,
  protocol: ProtocolID,
  model: ModelSchema,
  body: Schema.Unknown,
  metadata: optional(JsonMap),
}) {}

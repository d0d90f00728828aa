// The options of a model call. They come in layers (route, model, request), which `merge.ts` lays over each other.
import { JsonMap, optional } from "@zodezidez/schema/base"
import { Schema } from "effect"
import { JsonSchema } from "./ids.ts"

const Strings = Schema.Record(Schema.String, Schema.String)

/** Options that only one provider knows, by that provider's name. */
export const ProviderOptions = Schema.Record(Schema.String, JsonMap)
export type ProviderOptions = typeof ProviderOptions.Type

/** Additions to the HTTP request itself; `body` is laid over the provider's body. */
export class HttpOptions extends Schema.Class<HttpOptions>("LLM.HttpOptions")({
  body: optional(JsonSchema),
  headers: optional(Strings),
  query: optional(Strings),
}) {}

export class GenerationOptions extends Schema.Class<GenerationOptions>("LLM.GenerationOptions")({
  maxTokens: optional(Schema.Number),
  temperature: optional(Schema.Number),
  topP: optional(Schema.Number),
  topK: optional(Schema.Number),
  frequencyPenalty: optional(Schema.Number),
  presencePenalty: optional(Schema.Number),
  seed: optional(Schema.Number),
  stop: optional(Schema.Array(Schema.String)),
}) {}

/** In tokens. */
export class ModelLimits extends Schema.Class<ModelLimits>("LLM.ModelLimits")({
  context: optional(Schema.Number),
  output: optional(Schema.Number),
}) {}

export class ModelDefaults extends Schema.Class<ModelDefaults>("LLM.ModelDefaults")({
  limits: optional(ModelLimits),
  generation: optional(GenerationOptions),
  providerOptions: optional(ProviderOptions),
  http: optional(HttpOptions),
}) {}

/** The families whose models take only a part of JSON Schema for the input of tools. */
export const ModelToolSchemaCompatibility = Schema.Literals(["gemini", "moonshot"])
export type ModelToolSchemaCompatibility = typeof ModelToolSchemaCompatibility.Type

export class ModelCompatibility extends Schema.Class<ModelCompatibility>("LLM.ModelCompatibility")({
  toolSchema: optional(ModelToolSchemaCompatibility),
}) {}

/** Asks the provider to cache the prompt up to and including the item that carries it. */
export class CacheHint extends Schema.Class<CacheHint>("LLM.CacheHint")({
  type: Schema.Literals(["ephemeral", "persistent"]),
  ttlSeconds: optional(Schema.Number),
}) {}

export const CachePolicyObject = Schema.Struct({
  tools: optional(Schema.Boolean),
  system: optional(Schema.Boolean),
  messages: optional(
    Schema.Union([
      Schema.Literals(["latest-user-message", "latest-assistant"]),
      Schema.Struct({ tail: Schema.Number }),
    ]),
  ),
  ttlSeconds: optional(Schema.Number),
})
export type CachePolicyObject = typeof CachePolicyObject.Type

/** Where the library puts cache hints of its own. */
export const CachePolicy = Schema.Union([Schema.Literals(["auto", "none"]), CachePolicyObject])
export type CachePolicy = typeof CachePolicy.Type

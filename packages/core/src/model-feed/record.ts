// The document of the model catalogue: providers by id, each with its models. It is used as it was parsed, so these
// records are what a source promises, not what has been checked.
import { JsonMap, optional } from "@zodezidez/schema/base"
import { Schema } from "effect"

/** A model without a status is in regular use. */
export const CatalogModelStatus = Schema.Literals(["alpha", "beta", "deprecated"])
export type CatalogModelStatus = typeof CatalogModelStatus.Type

const prices = {
  input: Schema.Finite,
  output: Schema.Finite,
  cache_read: optional(Schema.Finite),
  cache_write: optional(Schema.Finite),
}

/** Prices from a context size on. */
export const CostTier = Schema.Struct({
  ...prices,
  tier: Schema.Struct({ type: Schema.Literal("context"), size: Schema.Finite }),
})
export type CostTier = typeof CostTier.Type

export const Cost = Schema.Struct({
  ...prices,
  tiers: optional(Schema.Array(CostTier)),
  context_over_200k: optional(Schema.Struct(prices)),
})
export type Cost = typeof Cost.Type

/** One way to tune how much a model reasons. */
export const ReasoningOption = Schema.Union([
  Schema.Struct({ type: Schema.Literal("effort"), values: Schema.Array(Schema.NullOr(Schema.String)) }),
  Schema.Struct({ type: Schema.Literal("toggle") }),
  Schema.Struct({
    type: Schema.Literal("budget_tokens"),
    min: optional(Schema.Finite),
    max: optional(Schema.Finite),
  }),
])
export type ReasoningOption = typeof ReasoningOption.Type

/** The response field with the reasoning text: "reasoning", "reasoning_content", "reasoning_text" or another. */
export const InterleavedField = Schema.String
export type InterleavedField = typeof InterleavedField.Type

const Modalities = Schema.Array(Schema.Literals(["text", "audio", "image", "video", "pdf"]))

/** Another way to request the same model. */
export const Mode = Schema.Struct({
  cost: optional(Cost),
  provider: optional(
    Schema.Struct({
      body: optional(Schema.Record(Schema.String, Schema.Json)),
      headers: optional(Schema.Record(Schema.String, Schema.String)),
    }),
  ),
})
export type Mode = typeof Mode.Type

export const Model = Schema.Struct({
  id: Schema.String,
  name: Schema.String,
  family: optional(Schema.String),
  /** May be empty. */
  release_date: Schema.String,
  attachment: Schema.Boolean,
  reasoning: Schema.Boolean,
  temperature: Schema.Boolean,
  tool_call: Schema.Boolean,
  reasoning_options: optional(Schema.Array(ReasoningOption)),
  interleaved: optional(Schema.Union([Schema.Boolean, InterleavedField, Schema.Struct({ field: InterleavedField })])),
  cost: optional(Cost),
  limit: Schema.Struct({ context: Schema.Finite, input: optional(Schema.Finite), output: Schema.Finite }),
  modalities: optional(Schema.Struct({ input: Modalities, output: Modalities })),
  experimental: optional(Schema.Struct({ modes: optional(Schema.Record(Schema.String, Mode)) })),
  status: optional(CatalogModelStatus),
  /** Wins over the provider's own package and address. */
  provider: optional(Schema.Struct({ npm: optional(Schema.String), api: optional(Schema.String) })),
  variants: optional(Schema.Record(Schema.String, JsonMap)),
}).annotate({ identifier: "ModelFeed.Model" })
export type Model = typeof Model.Type

export const Provider = Schema.Struct({
  api: optional(Schema.String),
  name: Schema.String,
  /** Variables that may hold the provider's key. */
  env: Schema.Array(Schema.String),
  id: Schema.String,
  /** The SDK package that speaks the provider's API. */
  npm: optional(Schema.String),
  models: Schema.Record(Schema.String, Model),
}).annotate({ identifier: "ModelFeed.Provider" })
export type Provider = typeof Provider.Type

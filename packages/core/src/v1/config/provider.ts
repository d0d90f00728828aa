// A provider of models: one of the user's own, or changes to one that the catalogue knows.
import { JsonMap, optional, PositiveInt } from "@zodezidez/schema/base"
import { Schema } from "effect"

const Texts = Schema.Array(Schema.String)
/**
 * Checks the named fields and lets further keys through by way of JsonMap. A plain struct would
 * drop unknown keys when decoding, and options that only an SDK package knows would be lost.
 */
const open = <const Fields extends Schema.Struct.Fields>(fields: Fields) =>
  Schema.StructWithRest(Schema.Struct(fields), [JsonMap])

export const ModelStatus = Schema.Literals(["alpha", "beta", "deprecated", "active"])
export type ModelStatus = typeof ModelStatus.Type

/**
 * Bare fields and not a schema, so that cost can spread them beside context_over_200k, which wraps
 * the same set. A new price added here therefore appears in both. Finite refuses NaN and the
 * infinities, but not zero.
 */
const prices = {
  input: Schema.Finite,
  output: Schema.Finite,
  cache_read: optional(Schema.Finite),
  cache_write: optional(Schema.Finite),
}

const Modalities = Schema.Array(Schema.Literals(["text", "audio", "image", "video", "pdf"]))

/**
 * Every field at the top may be left out, so an entry can change a single property of a model.
 * Nested records are stricter: once limit is given it needs both context and output, and cost
 * needs both input and output. A limit of only { context: 200000 } is refused. Variants are open
 * records, so they can carry request options next to disabled.
 */
export const Model = Schema.Struct({
  id: optional(Schema.String.annotate({ description: "Model id sent to the provider" })),
  name: optional(Schema.String),
  family: optional(Schema.String),
  release_date: optional(Schema.String),
  attachment: optional(Schema.Boolean),
  reasoning: optional(Schema.Boolean),
  temperature: optional(Schema.Boolean),
  tool_call: optional(Schema.Boolean),
  interleaved: optional(
    Schema.Union([Schema.Boolean, Schema.String, Schema.Struct({ field: Schema.String })]).annotate({
      description: "Interleaved reasoning, and the message field that carries it",
    }),
  ),
  cost: optional(
    Schema.Struct({
      ...prices,
      context_over_200k: optional(
        Schema.Struct(prices).annotate({ description: "Prices above 200,000 tokens of context" }),
      ),
    }),
  ),
  limit: optional(Schema.Struct({ context: Schema.Finite, input: optional(Schema.Finite), output: Schema.Finite })),
  modalities: optional(Schema.Struct({ input: optional(Modalities), output: optional(Modalities) })),
  experimental: optional(Schema.Boolean),
  status: optional(ModelStatus),
  provider: optional(Schema.Struct({ npm: optional(Schema.String), api: optional(Schema.String) })),
  options: optional(JsonMap),
  headers: optional(Schema.Record(Schema.String, Schema.String)),
  variants: optional(
    Schema.Record(
      Schema.String,
      open({ disabled: optional(Schema.Boolean.annotate({ description: "Removes the variant" })) }),
    ),
  ),
})
export type Model = typeof Model.Type

/**
 * The only boolean accepted is false, so true is an error and not some default limit. chunkTimeout
 * below uses PositiveInt alone and therefore can't be switched off with false.
 */
const Timeout = Schema.Union([PositiveInt, Schema.Literal(false)])

/**
 * An empty object is valid, since no field is required. The options are open, so settings not
 * named here pass through to whoever reads them, whereas a misspelt field directly on the provider
 * is not kept. The keys of models are free text, and each value follows Model with its own
 * optional fields.
 */
export const Info = Schema.Struct({
  api: optional(Schema.String.annotate({ description: "Base address of the provider's API" })),
  name: optional(Schema.String),
  env: optional(Texts.annotate({ description: "Environment variables that may hold the provider's key" })),
  id: optional(Schema.String),
  npm: optional(Schema.String.annotate({ description: "SDK package that serves the provider" })),
  whitelist: optional(Texts.annotate({ description: "The only models that are kept" })),
  blacklist: optional(Texts.annotate({ description: "Models that are removed" })),
  options: optional(
    open({
      apiKey: optional(Schema.String),
      baseURL: optional(Schema.String),
      enterpriseUrl: optional(Schema.String.annotate({ description: "GitHub Enterprise address for Copilot sign-in" })),
      setCacheKey: optional(Schema.Boolean.annotate({ description: "Send a prompt cache key (default false)" })),
      timeout: optional(Timeout.annotate({ description: "Milliseconds for a whole request; false: no limit" })),
      headerTimeout: optional(Timeout.annotate({ description: "Milliseconds for response headers; false: no limit" })),
      chunkTimeout: optional(PositiveInt.annotate({ description: "Most milliseconds between two streamed chunks" })),
    }),
  ),
  models: optional(Schema.Record(Schema.String, Model)),
}).annotate({ identifier: "ProviderConfig" })
export type Info = typeof Info.Type

// Providers and their models as the registry knows them: what a model can do, what it costs and how it is reached.
import { ModelStatus } from "@zodezidez/core/v1/config/provider"
import { sensitiveQuery } from "@zodezidez/llm/route/redaction"
import { JsonMap, optional } from "@zodezidez/schema/base"
import * as ModelV2 from "@zodezidez/schema/model"
import * as ProviderV2 from "@zodezidez/schema/provider"
import { Schema, type Types } from "effect"

// Loaders and plugins change the registry's records in place, so their types allow it.
type Mutable<S extends Schema.Top> = Types.DeepMutable<S["Type"]>

export { ModelStatus }

export const ProviderApiInfo = Schema.Struct({
  /** The model's name in requests. */
  id: Schema.String,
  /** The base address; empty when none is known. */
  url: Schema.String,
  /** The SDK package that serves the model. */
  npm: Schema.String,
  /** Which of the provider's APIs to use; without it, the provider's loader decides. */
  endpoint: optional(Schema.Literals(["responses", "chat", "messages"])),
})
export type ProviderApiInfo = Mutable<typeof ProviderApiInfo>

export const ProviderModalities = Schema.Struct({
  text: Schema.Boolean,
  audio: Schema.Boolean,
  image: Schema.Boolean,
  video: Schema.Boolean,
  pdf: Schema.Boolean,
})
export type ProviderModalities = Mutable<typeof ProviderModalities>
export type Modality = keyof ProviderModalities

/** The message field in which a provider expects reasoning back: "reasoning", "reasoning_content" or another. */
export const ProviderInterleavedField = Schema.String
export const ProviderInterleaved = Schema.Union([Schema.Boolean, Schema.Struct({ field: ProviderInterleavedField })])
export type ProviderInterleaved = Mutable<typeof ProviderInterleaved>

export const ProviderCapabilities = Schema.Struct({
  temperature: Schema.Boolean,
  reasoning: Schema.Boolean,
  attachment: Schema.Boolean,
  toolcall: Schema.Boolean,
  input: ProviderModalities,
  output: ProviderModalities,
  interleaved: ProviderInterleaved,
})
export type ProviderCapabilities = Mutable<typeof ProviderCapabilities>

export const ProviderCacheCost = Schema.Struct({ read: Schema.Finite, write: Schema.Finite })
export type ProviderCacheCost = Mutable<typeof ProviderCacheCost>

const prices = { input: Schema.Finite, output: Schema.Finite, cache: ProviderCacheCost }

/** Prices once the context holds more than `size` tokens. */
export const ProviderCostTier = Schema.Struct({
  ...prices,
  tier: Schema.Struct({ type: Schema.Literal("context"), size: Schema.Finite }),
})
export type ProviderCostTier = Mutable<typeof ProviderCostTier>

/** US dollars for a million tokens. */
export const ProviderCost = Schema.Struct({
  ...prices,
  tiers: optional(Schema.Array(ProviderCostTier)),
  /** Prices above 200,000 tokens of context, where no tier applies. */
  experimentalOver200K: optional(Schema.Struct(prices)),
})
export type ProviderCost = Mutable<typeof ProviderCost>

/** In tokens. */
export const ProviderLimit = Schema.Struct({
  context: Schema.Finite,
  input: optional(Schema.Finite),
  output: Schema.Finite,
})
export type ProviderLimit = Mutable<typeof ProviderLimit>

export const Model = Schema.Struct({
  id: ModelV2.ID,
  providerID: ProviderV2.ID,
  api: ProviderApiInfo,
  name: Schema.String,
  family: optional(Schema.String),
  capabilities: ProviderCapabilities,
  cost: ProviderCost,
  limit: ProviderLimit,
  status: ModelStatus,
  /** Laid over the provider's options. */
  options: JsonMap,
  headers: Schema.Record(Schema.String, Schema.String),
  /** Year, month and day, compared as text; empty when unknown. */
  release_date: Schema.String,
  /** What each selectable effort or mode adds to the options, from the lowest effort to the highest. */
  variants: optional(Schema.Record(Schema.String, JsonMap)),
}).annotate({ identifier: "Model" })
export type Model = Mutable<typeof Model>

/** GitLab runs the steps of these models on its own side. */
export const isWorkflowModel = ({ providerID, api }: Model) =>
  providerID === "gitlab" && api.id.startsWith("duo-workflow-")

export const Info = Schema.Struct({
  id: ProviderV2.ID,
  name: Schema.String,
  /** What brought the provider in: a key in the environment or the store, the configuration, or a loader. */
  source: Schema.Literals(["env", "config", "custom", "api"]),
  /** Variables that may hold the provider's key. */
  env: Schema.Array(Schema.String),
  key: optional(Schema.String),
  /** For the SDK package. May hold functions, such as `fetch`. */
  options: JsonMap,
  models: Schema.Record(Schema.String, Model),
}).annotate({ identifier: "Provider" })
export type Info = Mutable<typeof Info>

export const DefaultModelIDs = Schema.Record(Schema.String, ModelV2.ID)
export type DefaultModelIDs = Mutable<typeof DefaultModelIDs>

export const ListResult = Schema.Struct({
  all: Schema.Array(Info),
  default: DefaultModelIDs,
  connected: Schema.Array(ProviderV2.ID),
})
export type ListResult = typeof ListResult.Type

export const ConfigProvidersResult = Schema.Struct({ providers: Schema.Array(Info), default: DefaultModelIDs })
export type ConfigProvidersResult = typeof ConfigProvidersResult.Type

const isModel = Schema.is(Model)

const copy = (provider: Info, replace: (name: string, value: unknown) => unknown): Info => {
  const models = Object.fromEntries(Object.entries(provider.models).filter(([, model]) => isModel(model)))
  return JSON.parse(
    JSON.stringify({ ...provider, models }, (name, value) =>
      typeof value === "bigint" ? value.toString() : replace(name, value),
    ),
  )
}

/** A copy that JSON can hold, without the models whose records are incomplete. It still has the provider's key. */
export const toPublicInfo = (provider: Info) => copy(provider, (_, value) => value)

/** The same for those who only look: no key, no token, no header that signs a request. */
export const withoutCredentials = (provider: Info) =>
  copy(provider, (name, value) => (typeof value === "string" && sensitiveQuery.test(name) ? undefined : value))

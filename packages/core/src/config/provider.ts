// A provider of models: one of the user's own, or changes to one that the catalogue knows.
import { JsonMap, optional } from "@zodezidez/schema/base"
import { Capabilities, Family, ID, VariantID } from "@zodezidez/schema/model"
import { AISDK, Api, Native } from "@zodezidez/schema/provider"
import { Schema } from "effect"

/** Laid over the request key by key. */
export const Request = Schema.Struct({
  headers: optional(Schema.Record(Schema.String, Schema.String)),
  body: optional(JsonMap),
}).annotate({ identifier: "ConfigV2.Provider.Request" })
export type Request = typeof Request.Type

const Cache = Schema.Struct({ read: optional(Schema.Finite), write: optional(Schema.Finite) }).annotate({
  identifier: "ConfigV2.Model.Cost.Cache",
})

const Cost = Schema.Struct({
  tier: optional(Schema.Struct({ type: Schema.Literal("context"), size: Schema.Int })),
  input: Schema.Finite,
  output: Schema.Finite,
  cache: optional(Cache),
}).annotate({ identifier: "ConfigV2.Model.Cost" })

const Limit = Schema.Struct({
  context: optional(Schema.Int),
  input: optional(Schema.Int),
  output: optional(Schema.Int),
}).annotate({ identifier: "ConfigV2.Model.Limit" })

/** `id` is the name that the provider knows the model by. */
const ModelApi = Schema.Union([
  Schema.Struct({ id: optional(ID), ...AISDK.fields }),
  Schema.Struct({ id: optional(ID), ...Native.fields }),
  Schema.Struct({ id: ID }),
])

export const Model = Schema.Struct({
  family: optional(Family),
  name: optional(Schema.String),
  api: optional(ModelApi),
  capabilities: optional(Capabilities),
  request: optional(Schema.Struct({ ...Request.fields, variant: optional(Schema.String) })),
  variants: optional(Schema.Array(Schema.Struct({ id: VariantID, ...Request.fields }))),
  cost: optional(Schema.Union([Cost, Schema.Array(Cost)])),
  disabled: optional(Schema.Boolean),
  limit: optional(Limit),
}).annotate({ identifier: "ConfigV2.Model" })
export type Model = typeof Model.Type

export const Info = Schema.Struct({
  name: optional(Schema.String),
  /** The environment variables that may hold its key. */
  env: optional(Schema.Array(Schema.String)),
  api: optional(Api),
  request: optional(Request),
  models: optional(Schema.Record(Schema.String, Model)),
}).annotate({ identifier: "ConfigV2.Provider" })
export type Info = typeof Info.Type

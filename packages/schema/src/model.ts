// Models as the catalogue holds them: what each can do, what it costs, and how it is requested.
import { Schema } from "effect"
import { optional } from "./base.ts"
import * as Provider from "./provider.ts"

/** A model's name within its provider. */
export const ID = Schema.String.pipe(Schema.brand("ModelV2.ID"))
export type ID = typeof ID.Type

/** A reasoning effort or mode of a model. */
export const VariantID = Schema.String.pipe(Schema.brand("VariantID"))
export type VariantID = typeof VariantID.Type

export const Family = Schema.String.pipe(Schema.brand("Family"))
export type Family = typeof Family.Type

export const Ref = Schema.Struct({
  id: ID,
  providerID: Provider.ID,
  variant: optional(VariantID),
}).annotate({ identifier: "Model.Ref" })
export type Ref = typeof Ref.Type

export const Capabilities = Schema.Struct({
  tools: Schema.Boolean,
  input: Schema.Array(Schema.String),
  output: Schema.Array(Schema.String),
}).annotate({ identifier: "Model.Capabilities" })
export type Capabilities = typeof Capabilities.Type

export const Cost = Schema.Struct({
  /** The context size from which these prices hold; the base prices have none. */
  tier: optional(Schema.Struct({ type: Schema.Literal("context"), size: Schema.Int })),
  input: Schema.Finite,
  output: Schema.Finite,
  cache: Schema.Struct({ read: Schema.Finite, write: Schema.Finite }),
}).annotate({ identifier: "Model.Cost" })
export type Cost = typeof Cost.Type

/** A provider's API with the model's name there, which may differ from its name in the catalogue. */
export const Api = Schema.Union([
  Schema.Struct({ id: ID, ...Provider.AISDK.fields }),
  Schema.Struct({ id: ID, ...Provider.Native.fields }),
]).annotate({ identifier: "Model.Api" })
export type Api = typeof Api.Type

export const Info = Object.assign(
  Schema.Struct({
    id: ID,
    providerID: Provider.ID,
    family: optional(Family),
    name: Schema.String,
    api: Api,
    capabilities: Capabilities,
    /** `variant` is the one used when none or "default" is asked for. */
    request: Schema.Struct({ ...Provider.Request.fields, variant: optional(Schema.String) }),
    /** A chosen variant's headers and body are laid over the model's request. */
    variants: Schema.Array(Schema.Struct({ id: VariantID, ...Provider.Request.fields })),
    /** Epoch milliseconds; 0 when unknown. */
    time: Schema.Struct({ released: Schema.Finite }),
    /** The base prices first, then those of larger contexts. */
    cost: Schema.Array(Cost),
    status: Schema.Literals(["alpha", "beta", "deprecated", "active"]),
    enabled: Schema.Boolean,
    /** In tokens. */
    limit: Schema.Struct({ context: Schema.Int, input: optional(Schema.Int), output: Schema.Int }),
  }).annotate({ identifier: "ModelV2.Info" }),
  {
    empty: (providerID: Provider.ID, id: ID): Info => ({
      id,
      providerID,
      name: id,
      api: { id, type: "native", settings: {} },
      capabilities: { tools: false, input: [], output: [] },
      request: { headers: {}, body: {} },
      variants: [],
      time: { released: 0 },
      cost: [],
      status: "active",
      enabled: true,
      limit: { context: 0, output: 0 },
    }),
  },
)
export type Info = typeof Info.Type

// Model providers: how their API is reached and what is added to every request.
import { Schema } from "effect"
import { JsonMap, optional } from "./base.ts"
import * as Integration from "./integration-id.ts"

const id = Schema.String.pipe(Schema.brand("ProviderV2.ID"))

/** The constants are the providers that some code treats in a way of their own. */
export const ID = Object.assign(id, {
  zodezidez: id.make("zodezidez"),
  anthropic: id.make("anthropic"),
  openai: id.make("openai"),
  google: id.make("google"),
  googleVertex: id.make("google-vertex"),
  githubCopilot: id.make("github-copilot"),
  amazonBedrock: id.make("amazon-bedrock"),
  azure: id.make("azure"),
  openrouter: id.make("openrouter"),
  mistral: id.make("mistral"),
  gitlab: id.make("gitlab"),
})
export type ID = typeof ID.Type

/** Requests go through a provider SDK package. */
export const AISDK = Schema.Struct({
  type: Schema.Literal("aisdk"),
  package: Schema.String,
  url: optional(Schema.String),
  settings: optional(JsonMap),
}).annotate({ identifier: "Provider.AISDK" })
export type AISDK = typeof AISDK.Type

/** Requests are made by this system's own client. */
export const Native = Schema.Struct({
  type: Schema.Literal("native"),
  url: optional(Schema.String),
  settings: JsonMap,
}).annotate({ identifier: "Provider.Native" })
export type Native = typeof Native.Type

export const Api = Schema.Union([AISDK, Native]).annotate({ identifier: "Provider.Api" })
export type Api = typeof Api.Type

export const Request = Schema.Struct({
  headers: Schema.Record(Schema.String, Schema.String),
  body: Schema.Record(Schema.String, Schema.Json),
}).annotate({ identifier: "Provider.Request" })
export type Request = typeof Request.Type

export const Info = Object.assign(
  Schema.Struct({
    id: ID,
    /** The integration whose connection serves this provider; when absent, the one with the provider's own id. */
    integrationID: optional(Integration.ID),
    name: Schema.String,
    disabled: optional(Schema.Boolean),
    api: Api,
    request: Request,
  }).annotate({ identifier: "ProviderV2.Info" }),
  {
    empty: (id: ID): Info => ({
      id,
      name: id,
      api: { type: "native", settings: {} },
      request: { headers: {}, body: {} },
    }),
  },
)
export type Info = typeof Info.Type

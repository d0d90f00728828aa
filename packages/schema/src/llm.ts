// The two records of a model call that stored messages keep too.
import { Schema } from "effect"
import { JsonMap, optional } from "./base.ts"

/** Data of a provider's own, by the provider's name; handed back to the same provider and read by nobody else. */
export const ProviderMetadata = Schema.Record(Schema.String, JsonMap).annotate({ identifier: "LLM.ProviderMetadata" })
export type ProviderMetadata = typeof ProviderMetadata.Type

/** One item of what a tool shows the model. */
export const ToolContent = Schema.Union([
  Schema.Struct({ type: Schema.Literal("text"), text: Schema.String }).annotate({ identifier: "Tool.TextContent" }),
  Schema.Struct({
    type: Schema.Literal("file"),
    uri: Schema.String,
    mime: Schema.String,
    name: optional(Schema.String),
  }).annotate({ identifier: "Tool.FileContent" }),
]).annotate({ identifier: "LLM.ToolContent" })
export type ToolContent = typeof ToolContent.Type

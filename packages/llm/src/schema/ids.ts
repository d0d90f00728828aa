// The names by which a model call refers to things, and the words that mean the same for every provider.
import { JsonMap } from "@zodezidez/schema/base"
import { Schema } from "effect"

export const ModelID = Schema.String.pipe(Schema.brand("LLM.ModelID"))
export type ModelID = typeof ModelID.Type

export const ProviderID = Schema.String.pipe(Schema.brand("LLM.ProviderID"))
export type ProviderID = typeof ProviderID.Type

export const ProtocolID = Schema.String
export type ProtocolID = typeof ProtocolID.Type

export const RouteID = Schema.String
export type RouteID = typeof RouteID.Type

/** One text or reasoning block of a response. */
export const ContentBlockID = Schema.String
export type ContentBlockID = typeof ContentBlockID.Type

export const ToolCallID = Schema.String
export type ToolCallID = typeof ToolCallID.Type

/** From least to most. */
export const ReasoningEfforts = ["none", "minimal", "low", "medium", "high", "xhigh", "max"] as const
export const ReasoningEffort = Schema.Literals(ReasoningEfforts)
export type ReasoningEffort = typeof ReasoningEffort.Type

export const TextVerbosity = Schema.Literals(["low", "medium", "high"])
export type TextVerbosity = typeof TextVerbosity.Type

export const MessageRole = Schema.Literals(["system", "user", "assistant", "tool"])
export type MessageRole = typeof MessageRole.Type

export const FinishReason = Schema.Literals(["stop", "length", "tool-calls", "content-filter", "error", "unknown"])
export type FinishReason = typeof FinishReason.Type

/** A JSON Schema document, or a JSON object laid over a request body. */
export const JsonSchema = JsonMap
export type JsonSchema = typeof JsonSchema.Type

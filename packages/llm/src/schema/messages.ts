// The conversation of a model call: messages made of content parts.
import { JsonMap, optional } from "@zodezidez/schema/base"
import { ProviderMetadata } from "@zodezidez/schema/llm"
import { Schema } from "effect"
import { withOperations } from "../utils/operations.ts"
import { MessageRole } from "./ids.ts"
import { CacheHint } from "./options.ts"
import { ToolResultValue } from "./tool-result.ts"

// Every `metadata` belongs to the caller: the library hands it on and never reads it.

const asList = <Part>(input: Part | ReadonlyArray<Part>): ReadonlyArray<Part> =>
  Array.isArray(input) ? [...input] : [input as Part]

/**
 * Shares the "text" tag with `TextPart` but has no provider metadata.
 */
const systemPart = Schema.Struct({
  type: Schema.tag("text"),
  text: Schema.String,
  cache: optional(CacheHint),
  metadata: optional(JsonMap),
}).annotate({ identifier: "LLM.SystemPart" })
export type SystemPart = typeof systemPart.Type
/**
 * `make` and `content` build plain objects without checking them; the check comes when a request
 * is constructed with them.
 */
export const SystemPart = withOperations(systemPart, {
  make: (text: string): SystemPart => ({ type: "text", text }),
  // No argument gives an empty list, and "be brief" gives one text part. A list is copied, so
  // later changes to the caller's array don't reach the result.
  content: (input: string | SystemPart | ReadonlyArray<SystemPart> = []): ReadonlyArray<SystemPart> =>
    asList(typeof input === "string" ? SystemPart.make(input) : input),
})

export const TextPart = Schema.Struct({
  type: Schema.tag("text"),
  text: Schema.String,
  cache: optional(CacheHint),
  metadata: optional(JsonMap),
  providerMetadata: optional(ProviderMetadata),
}).annotate({ identifier: "LLM.Content.Text" })
export type TextPart = typeof TextPart.Type

/**
 * The schema takes any string as `data`; whoever reads it must tell bare base64 from a data URL.
 */
export const MediaPart = Schema.Struct({
  type: Schema.tag("media"),
  mediaType: Schema.String,
  /** Bytes, or a text that holds base64 or a base64 data URL. */
  data: Schema.Union([Schema.Uint8Array, Schema.String]),
  filename: optional(Schema.String),
  cache: optional(CacheHint),
  metadata: optional(JsonMap),
}).annotate({ identifier: "LLM.Content.Media" })
export type MediaPart = typeof MediaPart.Type

/**
 * `input` is unknown because nothing here holds it against the tool's input schema.
 */
const toolCallPart = Schema.Struct({
  type: Schema.tag("tool-call"),
  id: Schema.String,
  name: Schema.String,
  input: Schema.Unknown,
  /** The provider ran the tool itself. */
  providerExecuted: optional(Schema.Boolean),
  cache: optional(CacheHint),
  metadata: optional(JsonMap),
  providerMetadata: optional(ProviderMetadata),
}).annotate({ identifier: "LLM.Content.ToolCall" })
export type ToolCallPart = typeof toolCallPart.Type
export const ToolCallPart = withOperations(toolCallPart, {
  make: (fields: Omit<ToolCallPart, "type">): ToolCallPart => ({ type: "tool-call", ...fields }),
})

/**
 * `result` must already be wrapped here; `ToolResultPart.make` below takes a bare one.
 */
const toolResultPart = Schema.Struct({
  type: Schema.tag("tool-result"),
  /** The call's. */
  id: Schema.String,
  name: Schema.String,
  result: ToolResultValue,
  providerExecuted: optional(Schema.Boolean),
  cache: optional(CacheHint),
  metadata: optional(JsonMap),
  providerMetadata: optional(ProviderMetadata),
}).annotate({ identifier: "LLM.Content.ToolResult" })
export type ToolResultPart = typeof toolResultPart.Type
type ToolResultInput = Omit<ToolResultPart, "type" | "result"> & {
  readonly result: unknown
  /** How a bare result is wrapped. */
  readonly resultType?: ToolResultValue["type"] | undefined
}
export const ToolResultPart = withOperations(toolResultPart, {
  // `resultType` is taken out by name so that it guides the wrapping without ending up on the
  // part. Left out, the text "text" becomes `{ type: "json", value: "text" }`.
  make: ({ id, name, result, resultType, ...rest }: ToolResultInput): ToolResultPart => ({
    type: "tool-result",
    id,
    name,
    result: ToolResultValue.make(result, resultType),
    ...rest,
  }),
})

/**
 * `text` is required even where `encrypted` is present.
 */
export const ReasoningPart = Schema.Struct({
  type: Schema.tag("reasoning"),
  text: Schema.String,
  /** What the provider issued with the reasoning and expects back unchanged. */
  encrypted: optional(Schema.String),
  cache: optional(CacheHint),
  metadata: optional(JsonMap),
  providerMetadata: optional(ProviderMetadata),
}).annotate({ identifier: "LLM.Content.Reasoning" })
export type ReasoningPart = typeof ReasoningPart.Type

/**
 * The `type` tag tells the parts apart. `Message` does not tie roles to kinds of parts, so a user
 * message with a tool call passes this schema.
 */
export const ContentPart = Schema.Union([TextPart, MediaPart, ToolCallPart, ToolResultPart, ReasoningPart])
export type ContentPart = typeof ContentPart.Type

/**
 * The shorthand that the message constructors take; `Message.content` brings it to a list.
 */
type Content = string | ContentPart | ReadonlyArray<ContentPart>

export class Message extends Schema.Class<Message>("LLM.Message")({
  id: optional(Schema.String),
  role: MessageRole,
  content: Schema.Array(ContentPart),
  metadata: optional(JsonMap),
  /** Extras that one protocol understands. */
  native: optional(JsonMap),
}) {
  static text(text: string): TextPart {
    return { type: "text", text }
  }

  static content(input: Content): ReadonlyArray<ContentPart> {
    return asList(typeof input === "string" ? Message.text(input) : input)
  }

  /**
   * An existing message is returned itself, so its identity is kept. Other input has its content
   * made a list and goes through the constructor, which throws on a malformed part and names its
   * path, such as `["content"][0]["text"]`.
   */
  static override make(input: Omit<Message, "content"> & { readonly content: Content }): Message {
    return input instanceof Message ? input : new Message({ ...input, content: Message.content(input.content) })
  }

  static user(content: Content): Message {
    return Message.make({ role: "user", content })
  }

  static assistant(content: Content): Message {
    return Message.make({ role: "assistant", content })
  }

  /**
   * Makes a system message within the conversation, apart from the `system` parts that a request
   * holds in a field of its own.
   */
  static system(content: Content): Message {
    return Message.make({ role: "system", content })
  }

  /**
   * A ready part is known by its `type` key, which the bare input lacks; the bare one is wrapped
   * first. Each call makes a message with one result, so several results in one message need
   * `Message.make` with a list.
   */
  static tool(result: ToolResultPart | ToolResultInput): Message {
    return Message.make({ role: "tool", content: "type" in result ? result : ToolResultPart.make(result) })
  }
}

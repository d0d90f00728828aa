// The body of a Converse call.
import { Schema } from "effect"
import { JsonObject, optionalArray } from "../shared.ts"

const { Literal, Literals, optional, Struct, Union } = Schema
const text = Schema.String
const number = optional(Schema.Number)
/**
 * Base64 text, because the body travels as JSON.
 */
const source = Struct({ bytes: text })

const Text = Struct({ text })
/**
 * Stands as an entry of its own in a list of blocks, system texts or tools, and refers to what
 * comes before it. Without a `ttl` the service applies its default lifetime.
 */
const CachePoint = Struct({ cachePoint: Struct({ type: Literal("default"), ttl: optional(Literals(["5m", "1h"])) }) })

const Image = Struct({ image: Struct({ format: Literals(["png", "jpeg", "gif", "webp"]), source }) })
export type Image = typeof Image.Type

const Document = Struct({
  document: Struct({
    format: Literals(["pdf", "csv", "doc", "docx", "xls", "xlsx", "html", "txt", "md"]),
    name: text,
    source,
  }),
})
export type Document = typeof Document.Type

/**
 * Blocks have no type tag: the name of the single member tells the kind, so code narrows with a
 * test such as `"document" in block`. The content of a tool result is a smaller union without
 * documents, and `lowerToolResultContent` has to keep to it.
 */
const Block = Union([
  Text,
  Image,
  Document,
  CachePoint,
  Struct({ toolUse: Struct({ toolUseId: text, name: text, input: Schema.Unknown }) }),
  Struct({
    toolResult: Struct({
      toolUseId: text,
      content: Schema.Array(Union([Text, Image, Struct({ json: Schema.Unknown })])),
      status: Literals(["success", "error"]),
    }),
  }),
  Struct({ reasoningContent: Struct({ reasoningText: Struct({ text, signature: optional(text) }) }) }),
])
export type Block = typeof Block.Type

const ToolSpec = Struct({
  toolSpec: Struct({ name: text, description: text, inputSchema: Struct({ json: JsonObject }) }),
})

/**
 * There is no member for "none". A request that forbids tools is sent without a `toolConfig`
 * instead.
 */
const ToolChoice = Union([
  Struct({ auto: JsonObject }),
  Struct({ any: JsonObject }),
  Struct({ tool: Struct({ name: text }) }),
])
export type ToolChoice = typeof ToolChoice.Type

/**
 * `modelId` is also what the route builds its path from, so it has to be present even though the
 * address names the model. Settings without a member in `inferenceConfig`, such as `top_k`, go
 * into `additionalModelRequestFields`.
 */
export const BedrockConverseBody = Struct({
  modelId: text,
  messages: Schema.Array(Struct({ role: Literals(["user", "assistant"]), content: Schema.Array(Block) })),
  system: optionalArray(Union([Text, CachePoint])),
  inferenceConfig: optional(
    Struct({ maxTokens: number, temperature: number, topP: number, stopSequences: optionalArray(text) }),
  ),
  toolConfig: optional(
    Struct({ tools: Schema.Array(Union([ToolSpec, CachePoint])), toolChoice: optional(ToolChoice) }),
  ),
  additionalModelRequestFields: optional(JsonObject),
})
export type BedrockConverseBody = typeof BedrockConverseBody.Type

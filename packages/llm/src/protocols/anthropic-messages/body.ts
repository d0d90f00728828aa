// The body of a streaming Messages call.
import { Schema } from "effect"
import { JsonObject, optionalArray } from "../shared.ts"

const { Literal, Literals, optional, Struct, Union } = Schema
const text = Schema.String
const number = optional(Schema.Number)

/** The tools that the server runs, by the type of the block that holds their result. */
export const SERVER_TOOL_RESULT_NAMES = new Map([
  ["web_search_tool_result", "web_search"],
  ["code_execution_tool_result", "code_execution"],
  ["web_fetch_tool_result", "web_fetch"],
])

/**
 * Spread into the blocks that may carry a mark. `Image` lacks it, so lowering has to pass over a
 * picture's hint.
 */
const cached = {
  cache_control: optional(Struct({ type: Literal("ephemeral"), ttl: optional(Literals(["5m", "1h"])) })),
}

const Text = Struct({ type: Literal("text"), text, ...cached })
/**
 * Pictures travel inline as base64; there is no form for a link.
 */
const Image = Struct({
  type: Literal("image"),
  source: Struct({ type: Literal("base64"), media_type: text, data: text }),
})

const UserBlock = Union([
  Text,
  Image,
  Struct({
    type: Literal("tool_result"),
    tool_use_id: text,
    content: Union([text, Schema.Array(Union([Text, Image]))]),
    is_error: optional(Schema.Boolean),
    ...cached,
  }),
])
export type UserBlock = typeof UserBlock.Type

/**
 * `signature` is required, so reasoning without one can't be sent. The result types come from a
 * map with string keys, so `type` alone doesn't narrow this union; code that needs a call's `id`
 * also tests for the field.
 */
const AssistantBlock = Union([
  Text,
  Struct({ type: Literal("thinking"), thinking: text, signature: text }),
  Struct({ type: Literals(["tool_use", "server_tool_use"]), id: text, name: text, input: Schema.Unknown }),
  Struct({ type: Literals([...SERVER_TOOL_RESULT_NAMES.keys()]), tool_use_id: text, content: Schema.Unknown }),
])
export type AssistantBlock = typeof AssistantBlock.Type

/**
 * A system message inside the conversation takes text alone.
 */
const WireMessage = Union([
  Struct({ role: Literal("user"), content: Schema.Array(UserBlock) }),
  Struct({ role: Literal("assistant"), content: Schema.Array(AssistantBlock) }),
  Struct({ role: Literal("system"), content: Schema.Array(Text) }),
])
export type WireMessage = typeof WireMessage.Type

/**
 * `max_tokens` isn't optional, so lowering must find a number even when the request sets none.
 * `tool_choice` has no form for "none": that is expressed by leaving out the tools.
 */
export const AnthropicMessagesBody = Struct({
  model: text,
  system: optionalArray(Text),
  messages: Schema.Array(WireMessage),
  tools: optionalArray(Struct({ name: text, description: text, input_schema: JsonObject, ...cached })),
  tool_choice: optional(
    Union([Struct({ type: Literals(["auto", "any"]) }), Struct({ type: Literal("tool"), name: text })]),
  ),
  stream: Literal(true),
  max_tokens: Schema.Number,
  temperature: number,
  top_p: number,
  top_k: number,
  stop_sequences: optionalArray(text),
  thinking: optional(Struct({ type: Literal("enabled"), budget_tokens: Schema.Number })),
})
export type AnthropicMessagesBody = typeof AnthropicMessagesBody.Type

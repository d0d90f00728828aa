// Reads the events of a Messages answer. Blocks are named by their index; the finish comes with "message_delta".
import { Schema } from "effect"
import { isContextOverflow } from "../../provider-error.ts"
import * as Protocol from "../../route/protocol.ts"
import type { LLMEvent, UsageFields } from "../../schema/events.ts"
import type { FinishReason } from "../../schema/ids.ts"
import { isRecord } from "../../utils/record.ts"
import { defined, optionalNull, sumTokens } from "../shared.ts"
import { type Events, Lifecycle } from "../utils/lifecycle.ts"
import { providerError } from "../utils/provider-failure.ts"
import { ToolStream } from "../utils/tool-stream.ts"
import { SERVER_TOOL_RESULT_NAMES } from "./body.ts"

export const ID = "anthropic-messages"

const { optional, Struct } = Schema
const text = optional(Schema.String)
/**
 * A count may come as null; `??` in `mergeUsage` treats that like a missing one.
 */
const count = optionalNull(Schema.Number)

const AnthropicUsage = Struct({
  input_tokens: count,
  output_tokens: count,
  cache_creation_input_tokens: count,
  cache_read_input_tokens: count,
})
type AnthropicUsage = typeof AnthropicUsage.Type

/**
 * One loose shape for every kind of block: `type` is a plain string, so a kind unknown here still
 * decodes and is then passed over.
 */
const Block = Struct({
  type: Schema.String,
  id: text,
  name: text,
  text,
  thinking: text,
  tool_use_id: text,
  content: optional(Schema.Unknown),
})
type Block = typeof Block.Type

/**
 * An event of another type, such as "ping", decodes as well and changes nothing in `step`.
 */
const AnthropicEvent = Struct({
  type: Schema.String,
  index: optional(Schema.Number),
  message: optional(Struct({ usage: optional(AnthropicUsage) })),
  content_block: optional(Block),
  delta: optional(
    Struct({
      type: text,
      text,
      thinking: text,
      partial_json: text,
      signature: text,
      stop_reason: optionalNull(Schema.String),
      stop_sequence: optionalNull(Schema.String),
    }),
  ),
  usage: optional(AnthropicUsage),
  error: optional(Struct({ type: text, message: text })),
})
type AnthropicEvent = typeof AnthropicEvent.Type

/**
 * Belongs to one answer. The first two change in place as events come; `usage` is replaced at each
 * report.
 */
interface State {
  readonly lifecycle: Lifecycle
  readonly tools: ToolStream<number>
  usage?: UsageFields | undefined
}

/**
 * Keys are `unknown` so that an absent or null reason can be looked up too; what the map lacks
 * ends as "unknown".
 */
const finishReasons = new Map<unknown, FinishReason>([
  ["end_turn", "stop"],
  ["stop_sequence", "stop"],
  ["pause_turn", "stop"],
  ["max_tokens", "length"],
  ["tool_use", "tool-calls"],
  ["refusal", "content-filter"],
])

/** A later report may name only some counts. The API's `input_tokens` leaves out what the cache read or wrote. */
const mergeUsage = (before: UsageFields | undefined, usage: AnthropicUsage | undefined): UsageFields | undefined => {
  if (!usage) return before
  const nonCachedInputTokens = usage.input_tokens ?? before?.nonCachedInputTokens
  const cacheReadInputTokens = usage.cache_read_input_tokens ?? before?.cacheReadInputTokens
  const cacheWriteInputTokens = usage.cache_creation_input_tokens ?? before?.cacheWriteInputTokens
  // Sums again from the merged counts: a start with 10 fresh and 5 cached tokens gives 15, and an
  // end that reports only output keeps it.
  const inputTokens = sumTokens(nonCachedInputTokens, cacheReadInputTokens, cacheWriteInputTokens)
  const outputTokens = usage.output_tokens ?? before?.outputTokens
  return defined({
    inputTokens,
    outputTokens,
    nonCachedInputTokens,
    cacheReadInputTokens,
    cacheWriteInputTokens,
    totalTokens: sumTokens(inputTokens, outputTokens),
    providerMetadata: { anthropic: { ...before?.providerMetadata?.anthropic, ...usage } },
  })
}

const serverToolResult = (name: string, { type, tool_use_id, content }: Block): LLMEvent => {
  // The outcome is told by the content's own type: "web_search_tool_result_error" makes an error,
  // other content counts as json.
  const failed = isRecord(content) && String(content.type).endsWith("_tool_result_error")
  return {
    type: "tool-result",
    id: tool_use_id ?? "",
    name,
    result: { type: failed ? "error" : "json", value: content },
    providerExecuted: true,
    providerMetadata: { anthropic: { blockType: type } },
  }
}

/**
 * A server tool's result comes whole in this event, so it is emitted at once. Text and thinking go
 * out only if they aren't empty. Calls need a real index, since their argument fragments are
 * matched by it later.
 */
const onBlockStart = ({ lifecycle, tools }: State, { index, content_block: block }: AnthropicEvent, events: Events) => {
  if (!block) return
  const { type } = block
  const serverTool = SERVER_TOOL_RESULT_NAMES.get(type)
  if (serverTool) lifecycle.emit(events, [serverToolResult(serverTool, block)])
  if (type === "text" && block.text) lifecycle.textDelta(events, `text-${index ?? 0}`, block.text)
  if (type === "thinking" && block.thinking) lifecycle.reasoningDelta(events, `reasoning-${index ?? 0}`, block.thinking)
  if ((type === "tool_use" || type === "server_tool_use") && index !== undefined) {
    // A call without an id takes its index as one, so index 2 gives "2".
    const call = { id: block.id ?? String(index), name: block.name ?? "", providerExecuted: type === "server_tool_use" }
    lifecycle.emit(events, tools.start(index, call))
  }
}

const onBlockDelta = ({ lifecycle, tools }: State, { index, delta = {} }: AnthropicEvent, events: Events) => {
  const { type, text, thinking, signature, partial_json: json } = delta
  if (type === "text_delta" && text) lifecycle.textDelta(events, `text-${index ?? 0}`, text)
  if (type === "thinking_delta" && thinking) lifecycle.reasoningDelta(events, `reasoning-${index ?? 0}`, thinking)
  // Reasoning ends here already so that its signature goes with it. Lowering reads it from the
  // same metadata on a later turn and leaves the part out when it is missing.
  if (type === "signature_delta" && signature) {
    lifecycle.reasoningEnd(events, `reasoning-${index ?? 0}`, { anthropic: { signature } })
  }
  // A fragment is seldom valid JSON by itself, so it is added to the call opened under this index
  // and not parsed here.
  if (type === "input_json_delta" && json && index !== undefined)
    lifecycle.emit(events, tools.appendExisting(index, json))
}

const onBlockStop = ({ lifecycle, tools }: State, { index }: AnthropicEvent, events: Events) => {
  if (index === undefined) return
  // The event doesn't say what kind of block stops, so all three closings are tried with its
  // index.
  lifecycle.emit(events, tools.finish(index))
  lifecycle.textEnd(events, `text-${index}`)
  lifecycle.reasoningEnd(events, `reasoning-${index}`)
}

const step = (state: State, event: AnthropicEvent, events: Events) => {
  switch (event.type) {
    case "message_start":
      state.usage = mergeUsage(state.usage, event.message?.usage)
      return
    case "content_block_start":
      return onBlockStart(state, event, events)
    case "content_block_delta":
      return onBlockDelta(state, event, events)
    case "content_block_stop":
      return onBlockStop(state, event, events)
    case "message_delta": {
      const stopSequence = event.delta?.stop_sequence
      // Counts must be merged before the finish, which reports them; the other way round, the
      // final output count would be lost.
      state.usage = mergeUsage(state.usage, event.usage)
      return state.lifecycle.finish(events, {
        reason: finishReasons.get(event.delta?.stop_reason) ?? "unknown",
        usage: state.usage,
        providerMetadata: stopSequence ? { anthropic: { stopSequence } } : undefined,
      })
    }
    case "error": {
      const { type, message = "" } = event.error ?? {}
      // An error with a type alone gives just that type, and one with neither gives the fixed
      // text. The classification below looks at the message without its type.
      const text = [type, message].filter(Boolean).join(": ") || "Anthropic Messages stream error"
      events.push(providerError(text, isContextOverflow(message)))
    }
  }
}

export const stream: Protocol.ProtocolStream<AnthropicEvent, State> = {
  event: Protocol.jsonEvent(AnthropicEvent),
  // A function, so that each answer starts with its own open blocks and calls and none carry over
  // from another.
  initial: () => ({
    lifecycle: new Lifecycle(),
    tools: new ToolStream(ID, "Anthropic Messages tool argument delta is missing its tool call"),
  }),
  step,
}

// Reads the events of a Responses answer, which are the same over HTTP and over a WebSocket.
import { isContextOverflow } from "../../provider-error.ts"
import * as Protocol from "../../route/protocol.ts"
import type { FinishReason } from "../../schema/ids.ts"
import { isRecord } from "../../utils/record.ts"
import { defined } from "../shared.ts"
import { type Events, Lifecycle } from "../utils/lifecycle.ts"
import * as OpenAIOptions from "../utils/openai-options.ts"
import { providerError } from "../utils/provider-failure.ts"
import { ToolStream } from "../utils/tool-stream.ts"
import { type Item, OpenAIResponsesEvent, type Usage } from "./event.ts"
import { ReasoningItems } from "./reasoning.ts"

export const ID = "openai-responses"

/**
 * Made afresh for each request and changed in place by `step` as the events come in.
 */
interface State {
  readonly lifecycle: Lifecycle
  /** By the id of the output item. */
  readonly tools: ToolStream<string>
  readonly reasoning: ReasoningItems
  /**
   * Set once a function call is done with both its call id and its name, and read when the
   * response finishes. A call that was only announced does not count.
   */
  hasFunctionCall: boolean
}

/**
 * A plain "error" event is not among them, so events that follow one are still read.
 */
const TERMINAL_TYPES = new Set(["response.completed", "response.incomplete", "response.failed"])

const action = (item: Item) => item.action ?? {}
/**
 * Drops null as well as undefined, because the API writes null for absent fields. Empty strings, 0
 * and false are kept.
 */
const present = (fields: object) => Object.fromEntries(Object.entries(fields).filter(([, value]) => value != null))

/** The tools that the server runs, by the type of their item. */
const HOSTED_TOOLS = new Map<string, readonly [name: string, input: (item: Item) => unknown]>([
  ["web_search_call", ["web_search", action]],
  ["web_search_preview_call", ["web_search_preview", action]],
  ["file_search_call", ["file_search", (item) => ({ queries: item.queries ?? [] })]],
  ["code_interpreter_call", ["code_interpreter", ({ code, container_id }) => present({ code, container_id })]],
  ["computer_call", ["computer_use", action]],
  ["image_generation_call", ["image_generation", () => ({})]],
  [
    "mcp_call",
    ["mcp", (item) => present({ server_label: item.server_label, name: item.name, arguments: item.arguments })],
  ],
  ["local_shell_call", ["local_shell", action]],
])

/**
 * Only reasoning and function calls open something this early. Hosted tools are reported in full
 * when their item is done.
 */
const onItemAdded = ({ lifecycle, tools, reasoning }: State, item: Item, id: string, events: Events) => {
  if (item.type === "reasoning") reasoning.added(events, id, item.encrypted_content)
  if (item.type !== "function_call") return
  const providerMetadata = { openai: { itemId: id } }
  const call = { id: item.call_id ?? id, name: item.name ?? "", input: item.arguments ?? "", providerMetadata }
  lifecycle.emit(events, tools.start(id, call))
}

/**
 * Closes what the item opened and copes with items that were never announced, for which the "done"
 * event is the sole source.
 */
const onItemDone = (state: State, item: Item, id: string, events: Events) => {
  const { lifecycle, tools, reasoning } = state
  if (item.type === "reasoning") return reasoning.done(events, id, item.encrypted_content)
  if (item.type === "function_call") {
    // Without a call id a result could not be matched to the call, so such an item yields no call
    // and leaves the finish reason alone.
    if (!item.call_id || !item.name) return
    // Registers a call that had no "added" event. What `start` returns is not emitted, so the
    // events of such a call begin with "tool-input-end".
    if (!tools.has(id)) tools.start(id, { id: item.call_id, name: item.name })
    state.hasFunctionCall = true
    return lifecycle.emit(events, tools.finish(id, item.arguments ?? undefined))
  }
  const hosted = HOSTED_TOOLS.get(item.type)
  // Items of other types, plain messages among them, produce nothing here; their text has come
  // through the deltas.
  if (!hosted) return
  const [name, input] = hosted
  // Shared by the call and its result, so that both carry the same id and the same item id. The
  // latter is what lets a later request refer back to the item.
  const call = { id, name, providerExecuted: true, providerMetadata: { openai: { itemId: id } } }
  lifecycle.emit(events, [
    { type: "tool-call", ...call, input: input(item) },
    {
      type: "tool-result",
      ...call,
      result: item.error == null ? { type: "json", value: item } : { type: "error", value: item.error },
    },
  ])
}

/**
 * The order matters. A response cut off at its token limit reports "length" even when it holds a
 * finished function call. Without such a cause, a call gives "tool-calls" before any unfamiliar
 * reason gives "unknown".
 */
const finishReason = (incomplete: string | null | undefined, hasFunctionCall: boolean): FinishReason => {
  if (incomplete === "max_output_tokens") return "length"
  if (incomplete === "content_filter") return "content-filter"
  if (hasFunctionCall) return "tool-calls"
  return incomplete == null ? "stop" : "unknown"
}

const mapUsage = (usage: Usage) =>
  OpenAIOptions.usage(usage, {
    input: usage.input_tokens,
    output: usage.output_tokens,
    cached: usage.input_tokens_details?.cached_tokens,
    reasoning: usage.output_tokens_details?.reasoning_tokens,
    total: usage.total_tokens,
  })

/**
 * Serves completed and incomplete responses alike. An event without a `response` still finishes
 * the answer, with no usage and, if no function call was done, the reason "stop".
 */
const onFinish = (state: State, { response = {} }: OpenAIResponsesEvent, events: Events) => {
  const { id, service_tier, incomplete_details, usage } = response
  state.lifecycle.finish(events, {
    reason: finishReason(incomplete_details?.reason, state.hasFunctionCall),
    usage: usage ? mapUsage(usage) : undefined,
    providerMetadata:
      id || service_tier ? { openai: defined({ responseId: id, serviceTier: service_tier }) } : undefined,
  })
}

/**
 * Looks for the code and the message separately, each in the event itself, then in its response,
 * then in its nested `error`, and skips nulls and empty strings. Code "server_error" with message
 * "Oops" gives "server_error: Oops"; with neither, the fallback is used.
 */
const onError = (event: OpenAIResponsesEvent, fallback: string, events: Events) => {
  const sources = [event, event.response?.error, event.error].filter(isRecord)
  const first = (key: string) => sources.map((source) => source[key]).find((text) => typeof text === "string" && text)
  const code = first("code")
  const message = [code, first("message")].filter(Boolean).join(": ") || fallback
  // Goes straight into the events, not through the lifecycle, so no finish is emitted for the
  // failure itself.
  events.push(providerError(message, code === "context_length_exceeded" || isContextOverflow(message)))
}

/**
 * Event types not listed here are passed over without a trace, and so are empty deltas.
 */
const step = (state: State, event: OpenAIResponsesEvent, events: Events) => {
  const { lifecycle, tools, reasoning } = state
  const { delta, item, item_id: id, summary_index: index } = event
  switch (event.type) {
    case "response.output_text.delta":
      // Deltas without an item id all fall into one block under a fixed id.
      if (delta) lifecycle.textDelta(events, id ?? "text-0", delta)
      return
    case "response.reasoning_text.delta":
    case "response.reasoning_summary.delta":
    case "response.reasoning_summary_text.delta":
      if (delta) reasoning.delta(events, id ?? "reasoning-0", index, delta)
      return
    case "response.reasoning_summary_part.added":
      // The index is compared with undefined because 0, the first part, is a valid index.
      if (id && index !== undefined) reasoning.partAdded(events, id, index)
      return
    case "response.reasoning_summary_part.done":
      if (id && index !== undefined) reasoning.partDone(events, id, index)
      return
    case "response.function_call_arguments.delta":
      if (id && delta) lifecycle.emit(events, tools.appendExisting(id, delta))
      return
    case "response.output_item.added":
      // Tools and reasoning are both kept by item id, so an item without one can't be followed.
      if (item?.id) onItemAdded(state, item, item.id, events)
      return
    case "response.output_item.done":
      if (item?.id) onItemDone(state, item, item.id, events)
      return
    case "response.completed":
    case "response.incomplete":
      return onFinish(state, event, events)
    case "response.failed":
      return onError(event, "OpenAI Responses response failed", events)
    case "error":
      return onError(event, "OpenAI Responses stream error", events)
  }
}

export const stream: Protocol.ProtocolStream<OpenAIResponsesEvent, State> = {
  event: Protocol.jsonEvent(OpenAIResponsesEvent),
  // The reasoning items get the same lifecycle as the state, so that text, tools and reasoning are
  // tracked together. An unset `store` counts as stored, as it does when the history is lowered.
  initial: (request) => {
    const lifecycle = new Lifecycle()
    return {
      lifecycle,
      tools: new ToolStream(ID, "OpenAI Responses tool argument delta is missing its tool call"),
      reasoning: new ReasoningItems(lifecycle, OpenAIOptions.store(request) !== false),
      hasFunctionCall: false,
    }
  },
  step,
  terminal: (event) => TERMINAL_TYPES.has(event.type),
}

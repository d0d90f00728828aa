// Reads the chunks of a Chat Completions answer. Usage comes after the finish reason, so the finish waits for the end
// of the body, and the tool calls with it.
import { randomUUID } from "node:crypto"
import { Schema } from "effect"
import * as Protocol from "../../route/protocol.ts"
import type { UsageFields } from "../../schema/events.ts"
import type { FinishReason } from "../../schema/ids.ts"
import { encodeJson, JsonObject, optionalArray, optionalNull } from "../shared.ts"
import { type Events, Lifecycle } from "../utils/lifecycle.ts"
import * as OpenAIOptions from "../utils/openai-options.ts"
import { chunkError } from "../utils/provider-failure.ts"
import { ToolStream } from "../utils/tool-stream.ts"

export const ID = "openai-chat"

const { Struct } = Schema
const text = optionalNull(Schema.String)
const count = optionalNull(Schema.Number)

const Usage = Struct({
  prompt_tokens: count,
  completion_tokens: count,
  total_tokens: count,
  prompt_tokens_details: optionalNull(Struct({ cached_tokens: count })),
  completion_tokens_details: optionalNull(Struct({ reasoning_tokens: count })),
})

const ToolCallDelta = Struct({
  index: optionalNull(Schema.Number),
  id: text,
  // Some servers give the arguments as an object and not as its text.
  function: optionalNull(Struct({ name: text, arguments: optionalNull(Schema.Union([Schema.String, JsonObject])) })),
  extra_content: optionalNull(Struct({ google: optionalNull(Struct({ thought_signature: text })) })),
})
type ToolCallDelta = typeof ToolCallDelta.Type

const TextItem = Struct({ type: Schema.String, text })
/** Some providers stream a list of items, in which thoughts stand beside the text. */
const Content = optionalNull(
  Schema.Union([
    Schema.String,
    Schema.Array(Struct({ ...TextItem.fields, thinking: optionalNull(Schema.Array(TextItem)) })),
  ]),
)
const Delta = Struct({
  content: Content,
  reasoning_content: text,
  /** The same under another name; a provider that sends both repeats itself. */
  reasoning: text,
  tool_calls: optionalNull(Schema.Array(ToolCallDelta)),
})
type Delta = typeof Delta.Type

/**
 * All three fields are optional, so without the check an unrelated object such as {"id":"x"} would
 * pass as an empty chunk. An empty list of choices still counts as present.
 */
const OpenAIChatEvent = Struct({
  choices: optionalArray(Struct({ delta: optionalNull(Delta), finish_reason: text })),
  usage: optionalNull(Usage),
  error: Schema.optional(Schema.Unknown),
}).check(
  Schema.makeFilter(({ choices, usage, error }) => Boolean(choices || usage || error) || "choices, usage or an error"),
)
type OpenAIChatEvent = typeof OpenAIChatEvent.Type

interface State {
  readonly lifecycle: Lifecycle
  readonly tools: ToolStream<number>
  /** The ids of calls that came without an index, in the order of their arrival. */
  readonly unnumbered: Array<string>
  /**
   * Filled when the finish reason arrives and emitted at the end of the body, just before the
   * finish.
   */
  toolCallEvents: Events
  usage?: UsageFields
  finishReason?: FinishReason
  failed?: boolean
}

const finishReasons = new Map<string, FinishReason>([
  ["stop", "stop"],
  ["length", "length"],
  ["content_filter", "content-filter"],
  ["tool_calls", "tool-calls"],
  ["function_call", "tool-calls"],
])

const mapUsage = (usage: typeof Usage.Type) =>
  OpenAIOptions.usage(usage, {
    input: usage.prompt_tokens,
    output: usage.completion_tokens,
    cached: usage.prompt_tokens_details?.cached_tokens,
    reasoning: usage.completion_tokens_details?.reasoning_tokens,
    total: usage.total_tokens,
  })

const joined = (items: ReadonlyArray<typeof TextItem.Type>) => items.map(({ text }) => text ?? "").join("")

/**
 * An empty field counts as absent, so the first source of thoughts that has words wins and
 * repeated thoughts are read once. In a content list, thoughts come from the thinking items and
 * the visible text from the text fields, each joined into one string.
 */
const readDelta = ({ content, reasoning_content, reasoning }: Delta) => {
  const items = Array.isArray(content) ? content : []
  return {
    thought: reasoning_content || reasoning || joined(items.flatMap(({ thinking }) => thinking ?? [])),
    text: typeof content === "string" ? content : joined(items),
  }
}

/** Without an index, a new id begins the next call, and a delta without an id goes on with the last. */
const indexOf = ({ unnumbered }: State, { index, id }: ToolCallDelta) => {
  if (typeof index === "number") return index
  if (id && !unnumbered.includes(id)) unnumbered.push(id)
  // With ids "1" and "2" known, a delta for "1" gives 0 and a new id "3" gives 2; an empty id
  // after that gives 2 again.
  return id ? unnumbered.indexOf(id) : unnumbered.length - 1
}

const step = (state: State, chunk: OpenAIChatEvent, events: Events) => {
  const { lifecycle, tools } = state
  if (chunk.error) {
    // The flag makes finishEvents drop the finish and the calls that are waiting, even if a finish
    // reason came earlier.
    state.failed = true
    events.push(chunkError(chunk.error))
    return
  }
  if (chunk.usage) state.usage = mapUsage(chunk.usage)

  // Only the first choice is read. A chunk that brings just usage has none, and the steps below
  // then find nothing to do.
  const { delta, finish_reason } = chunk.choices?.[0] ?? {}
  const { thought, text } = readDelta(delta ?? {})
  if (thought) lifecycle.reasoningDelta(events, "reasoning-0", thought)
  // Reasoning has to end before text or a call begins, so the two blocks don't overlap.
  if (text || delta?.tool_calls?.length) lifecycle.reasoningEnd(events, "reasoning-0")
  if (text) lifecycle.textDelta(events, "text-0", text)
  for (const toolCall of delta?.tool_calls ?? []) {
    const { function: call, extra_content } = toolCall
    // The index is settled first, because it tells whether this delta starts a call. A call that
    // is already open gets no new id, as a made-up one would differ from the id it started with.
    const index = indexOf(state, toolCall)
    // Some servers give their calls no ids.
    const id = toolCall.id || (tools.has(index) ? undefined : `call_${randomUUID()}`)
    // Stored in the same place where the request builder looks for it, so the signature can go
    // back with the call.
    const thoughtSignature = extra_content?.google?.thought_signature
    const providerMetadata = thoughtSignature ? { google: { thoughtSignature } } : undefined
    // Arguments given as an object are encoded to text again, so that whole and partial arguments
    // take the same path.
    const given = call?.arguments ?? ""
    const piece = {
      id,
      name: call?.name,
      text: typeof given === "string" ? given : encodeJson(given),
      providerMetadata,
    }
    lifecycle.emit(events, tools.appendOrStart(index, piece))
  }

  if (!finish_reason) return
  // The calls are completed at the first finish reason, so a repeated one can't replace the events
  // that are held. Arguments that are not valid JSON fail here and not at the end of the body.
  if (!state.finishReason) state.toolCallEvents = tools.finishAll()
  state.finishReason = finishReasons.get(finish_reason) ?? "unknown"
}

const finishEvents = ({ lifecycle, toolCallEvents, finishReason, usage, failed }: State, events: Events) => {
  // Without a finish reason there is no finish, even if usage came.
  if (failed || !finishReason) return
  lifecycle.emit(events, toolCallEvents)
  // Some servers say "stop" although they made calls; the held events decide. Other reasons, such
  // as "length", stay as they are.
  const reason = finishReason === "stop" && toolCallEvents.length > 0 ? "tool-calls" : finishReason
  lifecycle.finish(events, { reason, usage })
}

export const stream: Protocol.ProtocolStream<OpenAIChatEvent, State> = {
  event: Protocol.jsonEvent(OpenAIChatEvent),
  // The state is changed in place while chunks are read, so each call builds a new one.
  initial: () => ({
    lifecycle: new Lifecycle(),
    tools: new ToolStream(ID, "OpenAI Chat tool call delta is missing id or name"),
    unnumbered: [],
    toolCallEvents: [],
  }),
  step,
  onHalt: finishEvents,
}

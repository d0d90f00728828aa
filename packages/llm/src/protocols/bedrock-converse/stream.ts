// Reads the records of a Converse answer. Usage comes after the stop reason, so the finish waits for the end of the body.
import { Schema } from "effect"
import { isContextOverflow } from "../../provider-error.ts"
import type * as Protocol from "../../route/protocol.ts"
import type { UsageFields } from "../../schema/events.ts"
import type { FinishReason } from "../../schema/ids.ts"
import { defined, sumTokens, totalTokens } from "../shared.ts"
import { type Events, Lifecycle } from "../utils/lifecycle.ts"
import { providerError } from "../utils/provider-failure.ts"
import { ToolStream } from "../utils/tool-stream.ts"

export const ID = "bedrock-converse"

const { optional, Struct } = Schema
const text = Schema.String
const count = optional(Schema.Number)
const contentBlockIndex = Schema.Number
/**
 * The message may be missing, and `onException` then supplies one.
 */
const exception = optional(Struct({ message: optional(text) }))

const Usage = Struct({
  inputTokens: count,
  outputTokens: count,
  totalTokens: count,
  cacheReadInputTokens: count,
  cacheWriteInputTokens: count,
})

const Delta = Struct({
  text: optional(text),
  toolUse: optional(Struct({ input: text })),
  reasoningContent: optional(Struct({ text: optional(text), signature: optional(text) })),
})

/**
 * A record has one member, named by its kind, so every member is optional and `step` looks for the
 * one that is there.
 */
const BedrockEvent = Struct({
  contentBlockStart: optional(
    Struct({
      contentBlockIndex,
      start: optional(Struct({ toolUse: optional(Struct({ toolUseId: text, name: text })) })),
    }),
  ),
  contentBlockDelta: optional(Struct({ contentBlockIndex, delta: optional(Delta) })),
  contentBlockStop: optional(Struct({ contentBlockIndex })),
  messageStop: optional(Struct({ stopReason: text })),
  metadata: optional(Struct({ usage: optional(Usage) })),
  internalServerException: exception,
  modelStreamErrorException: exception,
  serviceUnavailableException: exception,
  validationException: exception,
  throttlingException: exception,
})
type BedrockEvent = typeof BedrockEvent.Type

interface State {
  readonly lifecycle: Lifecycle
  /**
   * Keyed by the index of the content block, which is all that a tool delta has to name its call.
   */
  readonly tools: ToolStream<number>
  /**
   * A signature comes in a delta, but is reported when its block ends, so it waits here under the
   * block's index.
   */
  readonly reasoningSignatures: Map<number, string>
  /**
   * Set when a tool block stops, and read once at the end to correct the finish reason.
   */
  hasToolCalls: boolean
  /**
   * Filled in two steps, by the stop reason and by the usage. While it is absent, the end of the
   * body reports no finish.
   */
  pendingFinish?: { readonly reason: FinishReason; readonly usage?: UsageFields | undefined }
}

/**
 * A reason outside this table is reported as "unknown".
 */
const finishReasons = new Map<string, FinishReason>([
  ["end_turn", "stop"],
  ["stop_sequence", "stop"],
  ["max_tokens", "length"],
  ["tool_use", "tool-calls"],
  ["content_filtered", "content-filter"],
  ["guardrail_intervened", "content-filter"],
])

/** The provider counts cached tokens apart from the input, and here they are part of it. */
const mapUsage = (usage: typeof Usage.Type): UsageFields => {
  // With 4 new, 9000 read and 30 written tokens the input is 9034. `inputTokens` is set after the
  // spread below, so it replaces the provider's 4, which stays available as
  // `nonCachedInputTokens`.
  const inputTokens = sumTokens(usage.inputTokens, usage.cacheReadInputTokens, usage.cacheWriteInputTokens)
  return defined({
    ...usage,
    inputTokens,
    nonCachedInputTokens: usage.inputTokens,
    totalTokens: totalTokens(inputTokens, usage.outputTokens, usage.totalTokens),
    providerMetadata: { bedrock: usage },
  })
}

const onDelta = (
  state: State,
  index: number,
  { text, reasoningContent, toolUse }: typeof Delta.Type,
  events: Events,
) => {
  const { lifecycle } = state
  // Text blocks need no start record: the lifecycle opens the block at its first delta. An empty
  // text falls through and opens nothing.
  if (text) return lifecycle.textDelta(events, `text-${index}`, text)
  if (reasoningContent?.text) lifecycle.reasoningDelta(events, `reasoning-${index}`, reasoningContent.text)
  if (reasoningContent?.signature) state.reasoningSignatures.set(index, reasoningContent.signature)
  // Tested as an object, so an empty `input` is passed on too. A delta whose index has no started
  // call is an error of the tool stream.
  if (toolUse) lifecycle.emit(events, state.tools.appendExisting(index, toolUse.input))
}

/**
 * A stop record gives only the index, not the kind of block, so the tool, the text and the
 * reasoning with that index are all told to end.
 */
const onStop = (state: State, index: number, events: Events) => {
  const { lifecycle, tools, reasoningSignatures } = state
  const signature = reasoningSignatures.get(index)
  // Removed once read, so that a later block with the same index cannot inherit it.
  reasoningSignatures.delete(index)
  // Asked before `finish`, which ends the call at this index.
  state.hasToolCalls ||= tools.has(index)
  lifecycle.emit(events, tools.finish(index))
  lifecycle.textEnd(events, `text-${index}`)
  lifecycle.reasoningEnd(events, `reasoning-${index}`, signature ? { bedrock: { signature } } : undefined)
}

/**
 * Also reached by records that need no action, such as the start of a block that is not a tool,
 * and returns without an event for them.
 */
const onException = (record: BedrockEvent, events: Events) => {
  const broken =
    record.internalServerException ?? record.modelStreamErrorException ?? record.serviceUnavailableException
  const refused = record.validationException ?? record.throttlingException
  if (!broken && !refused) return
  // The fallback covers a missing message only; an empty one is kept.
  const message = (broken ?? refused)?.message ?? (broken ? "Bedrock Converse stream error" : "Bedrock Converse error")
  const invalid = record.validationException !== undefined
  // Only a refused validation is final, since the same request would be refused again. The
  // overflow test is limited to it as well, so a throttling message such as "Too many tokens" is
  // not taken for a prompt that is too long.
  events.push({ ...providerError(message, invalid && isContextOverflow(message)), retryable: !invalid })
}

const step = (state: State, record: BedrockEvent, events: Events) => {
  const { contentBlockStart: start, contentBlockDelta: delta, contentBlockStop: stop, messageStop, metadata } = record
  const toolUse = start?.start?.toolUse
  // Only tool blocks are opened by their start record, because it carries the ID and name that the
  // deltas lack.
  if (toolUse) {
    state.lifecycle.emit(
      events,
      state.tools.start(start.contentBlockIndex, { id: toolUse.toolUseId, name: toolUse.name }),
    )
  } else if (delta) onDelta(state, delta.contentBlockIndex, delta.delta ?? {}, events)
  else if (stop) onStop(state, stop.contentBlockIndex, events)
  else if (messageStop) {
    // Keeps usage that is already there, as the metadata branch keeps the reason, so the two
    // records may come in either order.
    state.pendingFinish = { ...state.pendingFinish, reason: finishReasons.get(messageStop.stopReason) ?? "unknown" }
  } else if (metadata) {
    state.pendingFinish = {
      reason: state.pendingFinish?.reason ?? "stop",
      usage: metadata.usage && mapUsage(metadata.usage),
    }
  } else onException(record, events)
}

const onHalt = ({ lifecycle, pendingFinish, hasToolCalls }: State, events: Events) => {
  // An answer that broke off or ended in an exception has no stop reason, and reports no finish.
  if (!pendingFinish) return
  const { reason, usage } = pendingFinish
  // A plain "stop" after a tool block becomes "tool-calls", so the caller knows that results are
  // due. Other reasons, such as "length", are left as they are.
  lifecycle.finish(events, { reason: reason === "stop" && hasToolCalls ? "tool-calls" : reason, usage })
}

export const stream: Protocol.ProtocolStream<BedrockEvent, State> = {
  event: BedrockEvent,
  // A function, because the state is changed in place and each answer needs its own.
  initial: () => ({
    lifecycle: new Lifecycle(),
    tools: new ToolStream(ID, "Bedrock Converse tool delta is missing its tool call"),
    reasoningSignatures: new Map(),
    hasToolCalls: false,
  }),
  step,
  onHalt,
}

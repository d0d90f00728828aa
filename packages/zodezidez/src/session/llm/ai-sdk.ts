// Turns the stream of a provider SDK into the events that every model call has. The parts of a call are read one after
// another, with one state that belongs to the call.
import { errorMessage } from "@zodezidez/core/util/error-format"
import { LLMEvent, type UsageFields } from "@zodezidez/llm/schema/events"
import { FinishReason } from "@zodezidez/llm/schema/ids"
import { ToolResultValue } from "@zodezidez/llm/schema/tool-result"
import { isRecord } from "@zodezidez/llm/utils/record"
import type { ProviderMetadata } from "@zodezidez/schema/llm"
import type { TextStreamPart, ToolSet } from "ai"
import { Effect, Schema } from "effect"

type StreamPart = TextStreamPart<ToolSet>

/** Text and reasoning come in blocks, of which one of each kind is open at a time. */
interface Blocks {
  count: number
  open?: string | undefined
}

export interface AdapterState {
  step: number
  /** Nothing has come of the step yet. */
  isSilent: boolean
  readonly text: Blocks
  readonly reasoning: Blocks
  readonly toolNames: Map<string, string>
  /** What Copilot bills for the step, until the step ends. */
  copilotTotalNanoAiu?: number | undefined
}

export const adapterState = (): AdapterState => ({
  step: 0,
  isSilent: true,
  text: { count: 0 },
  reasoning: { count: 0 },
  toolNames: new Map(),
})

/** No event or one for each part. Fails with the error that an error part brings. */
export const toLLMEvents = (state: AdapterState, part: StreamPart): Effect.Effect<ReadonlyArray<LLMEvent>, unknown> =>
  Effect.suspend(() => {
    if (part.type === "error") return Effect.fail(part.error)
    const failure = part.type === "finish-step" && failedEnd(state, part)
    if (failure) return Effect.fail(new Error(failure))
    const event = toEvent(state, part)
    state.isSilent &&= !event || event.type === "step-start"
    return Effect.succeed(event ? [event] : [])
  })

/** What a step has failed with, where only its end tells. */
const failedEnd = (
  { isSilent }: AdapterState,
  { finishReason, rawFinishReason }: StreamPart & { type: "finish-step" },
): string | undefined => {
  if (finishReason === "error") return `The provider broke its answer off: ${rawFinishReason ?? "error"}`
  // Some packages take a web page, or nothing at all, for the end of an answer.
  const isUnexplained = finishReason === "other" && rawFinishReason === undefined
  return isSilent && isUnexplained ? "Response stream ended without a finish reason." : undefined
}

const toEvent = (state: AdapterState, part: StreamPart): LLMEvent | undefined => {
  switch (part.type) {
    case "start-step":
      return LLMEvent.stepStart({ index: state.step })
    case "text-start":
      return LLMEvent.textStart(block(state, "text", part))
    case "text-delta":
      return LLMEvent.textDelta({ ...block(state, "text", part), text: part.text })
    case "text-end":
      return LLMEvent.textEnd(closeBlock(state, "text", part))
    case "reasoning-start":
      return LLMEvent.reasoningStart(block(state, "reasoning", part))
    case "reasoning-delta":
      return LLMEvent.reasoningDelta({ ...block(state, "reasoning", part), text: part.text })
    case "reasoning-end":
      return LLMEvent.reasoningEnd(closeBlock(state, "reasoning", part))
    case "tool-input-start":
      state.toolNames.set(part.id, part.toolName)
      return LLMEvent.toolInputStart({ id: part.id, name: part.toolName, ...metadata(part) })
    case "tool-input-delta":
      return LLMEvent.toolInputDelta({ id: part.id, name: toolName(state, part.id), text: part.delta ?? "" })
    case "tool-input-end":
      return LLMEvent.toolInputEnd({ id: part.id, name: toolName(state, part.id), ...metadata(part) })
    case "tool-call":
      state.toolNames.set(part.toolCallId, part.toolName)
      return LLMEvent.toolCall({
        id: part.toolCallId,
        name: part.toolName,
        input: part.input,
        ...executor(part),
        ...metadata(part),
      })
    case "tool-result":
      return LLMEvent.toolResult({
        id: part.toolCallId,
        name: forgetTool(state, part.toolCallId),
        result: isResult(part.output) ? part.output : { type: "json", value: part.output },
        ...executor(part),
        ...metadata(part),
      })
    case "tool-error":
      return LLMEvent.toolError({
        id: part.toolCallId,
        name: forgetTool(state, part.toolCallId, part.toolName),
        message: errorMessage(part.error),
        error: part.error,
        ...metadata(part),
      })
    case "finish-step":
      return LLMEvent.stepFinish({
        index: state.step++,
        reason: finishReason(part.finishReason),
        ...usage(part.usage),
        ...withCopilotTotal(state, metadata(part)),
      })
    case "finish":
      Object.assign(state, adapterState(), { copilotTotalNanoAiu: undefined })
      return LLMEvent.finish({
        reason: finishReason(part.finishReason),
        ...usage(part.totalUsage),
        ...metadata(part),
      })
    case "raw":
      state.copilotTotalNanoAiu = copilotTotalNanoAiu(part.rawValue) ?? state.copilotTotalNanoAiu
      return undefined
    default:
      return undefined
  }
}

interface BlockPart {
  readonly id?: string
  readonly providerMetadata?: unknown
}

/** The SDK may leave ids out: such a part belongs to the open block, or begins one that gets an id here. */
const block = (state: AdapterState, kind: "text" | "reasoning", part: BlockPart) => {
  const blocks = state[kind]
  const id = part.id ?? blocks.open ?? `${kind}-${blocks.count++}`
  blocks.open = id
  return { id, ...metadata(part) }
}

const closeBlock = (state: AdapterState, kind: "text" | "reasoning", part: BlockPart) => {
  const closed = block(state, kind, part)
  state[kind].open = undefined
  return closed
}

const toolName = (state: AdapterState, id: string, fallback = "unknown") => state.toolNames.get(id) ?? fallback

/** A call has one answer, after which its name is no longer needed. */
const forgetTool = (state: AdapterState, id: string, fallback?: string) => {
  const name = toolName(state, id, fallback)
  state.toolNames.delete(id)
  return name
}

const executor = ({ providerExecuted }: { readonly providerExecuted?: boolean | undefined }) =>
  providerExecuted === undefined ? {} : { providerExecuted }

const isResult = Schema.is(ToolResultValue)
const isFinishReason = Schema.is(FinishReason)
const finishReason = (reason: unknown): FinishReason => (isFinishReason(reason) ? reason : "unknown")

interface Metadata {
  readonly providerMetadata?: ProviderMetadata
}

const metadata = (part: object): Metadata => {
  const value = "providerMetadata" in part ? part.providerMetadata : undefined
  return isRecord(value) && Object.values(value).every(isRecord) ? { providerMetadata: value as ProviderMetadata } : {}
}

const usage = (value: unknown): { readonly usage?: UsageFields } => {
  if (!isRecord(value)) return {}
  const input = isRecord(value.inputTokenDetails) ? value.inputTokenDetails : {}
  const output = isRecord(value.outputTokenDetails) ? value.outputTokenDetails : {}
  const counts = Object.entries({
    inputTokens: value.inputTokens,
    outputTokens: value.outputTokens,
    totalTokens: value.totalTokens,
    reasoningTokens: output.reasoningTokens ?? value.reasoningTokens,
    cacheReadInputTokens: input.cacheReadTokens ?? value.cachedInputTokens,
    cacheWriteInputTokens: input.cacheWriteTokens,
  }).filter(([, count]) => typeof count === "number")
  return counts.length > 0 ? { usage: Object.fromEntries(counts) } : {}
}

const withCopilotTotal = (state: AdapterState, { providerMetadata }: Metadata): Metadata => {
  const totalNanoAiu = state.copilotTotalNanoAiu
  state.copilotTotalNanoAiu = undefined
  if (totalNanoAiu === undefined) return providerMetadata ? { providerMetadata } : {}
  return { providerMetadata: { ...providerMetadata, copilot: { ...providerMetadata?.copilot, totalNanoAiu } } }
}

/** Copilot tells it in a chunk of the raw answer, at the top or inside the response. */
const copilotTotalNanoAiu = (chunk: unknown) => {
  if (!isRecord(chunk)) return undefined
  const billed = chunk.copilot_usage ?? (isRecord(chunk.response) ? chunk.response.copilot_usage : undefined)
  const total = isRecord(billed) ? billed.total_nano_aiu : undefined
  return typeof total === "number" && Number.isFinite(total) && total >= 0 ? total : undefined
}

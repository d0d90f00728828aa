// Reads the chunks of a Gemini answer. Function calls come whole, and no chunk is marked as the last, so the finish
// waits for the end of the body.
import { Schema } from "effect"
import * as Protocol from "../../route/protocol.ts"
import type { UsageFields } from "../../schema/events.ts"
import type { FinishReason } from "../../schema/ids.ts"
import { defined, optionalArray, subtractTokens, sumTokens, totalTokens } from "../shared.ts"
import { type Events, Lifecycle } from "../utils/lifecycle.ts"
import { chunkError } from "../utils/provider-failure.ts"
import { Part, Role } from "./content.ts"

const { optional, Struct } = Schema
const count = optional(Schema.Number)

const Usage = Struct({
  cachedContentTokenCount: count,
  thoughtsTokenCount: count,
  promptTokenCount: count,
  candidatesTokenCount: count,
  totalTokenCount: count,
})

const GeminiEvent = Struct({
  candidates: optionalArray(
    Struct({
      content: optional(Struct({ role: optional(Role), parts: optionalArray(Part) })),
      finishReason: optional(Schema.String),
    }),
  ),
  usageMetadata: optional(Usage),
  error: optional(Schema.Unknown),
})
type GeminiEvent = typeof GeminiEvent.Type

interface State {
  readonly lifecycle: Lifecycle
  toolCalls: number
  usage?: UsageFields
  finishReason?: string
  reasoningSignature?: string
  failed?: boolean
}

const REASONING = "reasoning-0"
const FILTERED = ["IMAGE_SAFETY", "RECITATION", "SAFETY", "BLOCKLIST", "PROHIBITED_CONTENT", "SPII"]

/**
 * STOP alone does not tell a finished answer from one that asks for tools, so the number of calls
 * decides: STOP after one call gives "tool-calls". The empty default stands for an answer that
 * brought usage but no reason; it falls through to "unknown", as does a reason that is not listed.
 */
const mapFinishReason = ({ finishReason = "", toolCalls }: State): FinishReason => {
  if (finishReason === "STOP") return toolCalls > 0 ? "tool-calls" : "stop"
  if (finishReason === "MAX_TOKENS") return "length"
  if (finishReason === "MALFORMED_FUNCTION_CALL") return "error"
  return FILTERED.includes(finishReason) ? "content-filter" : "unknown"
}

const mapUsage = (usage: typeof Usage.Type): UsageFields => {
  const { promptTokenCount: input, candidatesTokenCount: visible, cachedContentTokenCount: cached } = usage
  // Thoughts are counted apart from the visible candidates, so the output is their sum: 20 visible
  // and 5 thought tokens give 25. Without a visible count the output stays undefined, even if
  // thoughts were counted.
  const output = visible === undefined ? undefined : sumTokens(visible, usage.thoughtsTokenCount)
  return defined({
    inputTokens: input,
    outputTokens: output,
    nonCachedInputTokens: subtractTokens(input, cached),
    cacheReadInputTokens: cached,
    reasoningTokens: usage.thoughtsTokenCount,
    totalTokens: totalTokens(input, output, usage.totalTokenCount),
    providerMetadata: { google: usage },
  })
}

const signed = (thoughtSignature: string | undefined) =>
  thoughtSignature ? { google: { thoughtSignature } } : undefined

/**
 * Runs before a call, before visible text and at the finish, so it may be called when no reasoning
 * is open.
 */
const endReasoning = (state: State, events: Events) =>
  state.lifecycle.reasoningEnd(events, REASONING, signed(state.reasoningSignature))

const onPart = (state: State, part: Part, events: Events) => {
  const { lifecycle } = state
  if ("functionCall" in part) {
    const { name, args: input = {} } = part.functionCall
    // The id is made from the running count, so the first call is tool_0. The same count later
    // lets mapFinishReason see that there were calls.
    const call = { id: `tool_${state.toolCalls++}`, name, input, providerMetadata: signed(part.thoughtSignature) }
    endReasoning(state, events)
    return lifecycle.emit(events, [defined({ type: "tool-call", ...call })])
  }
  if (!("text" in part)) return
  // Stored before the check for empty text, because a thought part may bring a signature and no
  // words. endReasoning then sends it with the end of the block.
  if (part.thought && part.thoughtSignature) state.reasoningSignature = part.thoughtSignature
  if (!part.text) return
  if (part.thought) return lifecycle.reasoningDelta(events, REASONING, part.text, signed(part.thoughtSignature))
  endReasoning(state, events)
  lifecycle.textDelta(events, "text-0", part.text)
}

const step = (state: State, { candidates, usageMetadata, error }: GeminiEvent, events: Events) => {
  if (error) {
    // Keeps finish from closing a failed answer as if it had succeeded.
    state.failed = true
    events.push(chunkError(error))
    return
  }
  // A later report replaces the earlier one, so the last counts stand.
  if (usageMetadata) state.usage = mapUsage(usageMetadata)
  const { content, finishReason } = candidates?.[0] ?? {}
  for (const part of content?.parts ?? []) onPart(state, part, events)
  if (finishReason) state.finishReason = finishReason
}

const finish = (state: State, events: Events) => {
  // A body that brought neither a reason nor usage gets no finish. Usage alone is enough, and then
  // the reason is "unknown".
  if (state.failed || !(state.finishReason || state.usage)) return
  endReasoning(state, events)
  state.lifecycle.finish(events, { reason: mapFinishReason(state), usage: state.usage })
}

export const stream: Protocol.ProtocolStream<GeminiEvent, State> = {
  event: Protocol.jsonEvent(GeminiEvent),
  initial: () => ({ lifecycle: new Lifecycle(), toolCalls: 0 }),
  step,
  onHalt: finish,
}

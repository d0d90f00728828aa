// Reads a whole chat answer, and those of its fields that a stream has too.
import type { JSONObject, LanguageModelV3Content, LanguageModelV3FinishReason } from "@ai-sdk/provider"
import { generateId } from "@ai-sdk/provider-utils"
import { toUsage } from "../usage.ts"
import type { Answer, TokenUsage } from "./wire.ts"

/**
 * Only the first choice is read, and there must be one: taking an empty list apart would throw.
 * Empty text and empty reasoning give no part.
 */
export const readAnswer = ({ choices: [{ message, finish_reason }], usage }: Answer, providerOptionsName: string) => {
  const tag = opaqueTag(message.reasoning_opaque)
  const content: Array<LanguageModelV3Content> = []
  if (message.content) content.push({ type: "text", text: message.content, ...tag })
  if (message.reasoning_text) content.push({ type: "reasoning", text: message.reasoning_text, ...tag })
  for (const { id, function: called } of message.tool_calls ?? []) {
    // A call may come without an ID, but its result has to name one later.
    const toolCallId = id ?? generateId()
    content.push({ type: "tool-call", toolCallId, toolName: called.name, input: called.arguments, ...tag })
  }

  const counted = toUsage(tokens(usage), (usage ?? undefined) as JSONObject | undefined)
  // `noCache` is set to undefined over whatever `toUsage` gives.
  return {
    content,
    finishReason: mapOpenAICompatibleFinishReason(finish_reason),
    usage: { ...counted, inputTokens: { ...counted.inputTokens, noCache: undefined } },
    providerMetadata: { [providerOptionsName]: predictions(usage) },
  }
}

/** The metadata by which the opaque reasoning comes back with the next prompt. */
export const opaqueTag = (reasoningOpaque: string | null | undefined) =>
  reasoningOpaque ? { providerMetadata: { copilot: { reasoningOpaque } } } : {}

/**
 * Fields that are missing or null are left out. `created` counts seconds and `Date` milliseconds,
 * so 2 becomes 2000.
 */
export const getResponseMetadata = ({ id, model, created }: Pick<Answer, "id" | "model" | "created">) => ({
  ...(typeof id === "string" && { id }),
  ...(typeof model === "string" && { modelId: model }),
  ...(typeof created === "number" && { timestamp: new Date(created * 1000) }),
})

/**
 * The older `function_call` and today's `tool_calls` mean the same to a caller.
 */
const REASONS = new Map<unknown, LanguageModelV3FinishReason["unified"]>([
  ["stop", "stop"],
  ["length", "length"],
  ["content_filter", "content-filter"],
  ["function_call", "tool-calls"],
  ["tool_calls", "tool-calls"],
])

/**
 * A reason that isn't in the map, null included, becomes "other". `raw` keeps the API's word, with
 * undefined in place of null.
 */
export const mapOpenAICompatibleFinishReason = (raw: string | null | undefined): LanguageModelV3FinishReason => ({
  unified: REASONS.get(raw) ?? "other",
  raw: raw ?? undefined,
})

/**
 * A count that wasn't sent stays undefined and isn't taken for 0.
 */
export const tokens = (usage: TokenUsage | null | undefined) => ({
  input: usage?.prompt_tokens,
  cached: usage?.prompt_tokens_details?.cached_tokens,
  output: usage?.completion_tokens,
  reasoning: usage?.completion_tokens_details?.reasoning_tokens,
})

export const predictions = (usage: TokenUsage | null | undefined) => {
  const { accepted_prediction_tokens: accepted, rejected_prediction_tokens: rejected } =
    usage?.completion_tokens_details ?? {}
  // The check is for a number, not for a truthy value, so a count of 0 is kept.
  return {
    ...(typeof accepted === "number" && { acceptedPredictionTokens: accepted }),
    ...(typeof rejected === "number" && { rejectedPredictionTokens: rejected }),
  }
}

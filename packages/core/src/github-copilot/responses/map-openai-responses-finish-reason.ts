// An answer of the Responses API gives a reason only for being incomplete; the others follow from what it holds.
import type { LanguageModelV3FinishReason } from "@ai-sdk/provider"

export const mapOpenAIResponseFinishReason = (answer: {
  readonly finishReason: string | null | undefined
  readonly hasFunctionCall: boolean
}): LanguageModelV3FinishReason["unified"] => {
  const { finishReason, hasFunctionCall } = answer
  if (finishReason === "max_output_tokens") return "length"
  if (finishReason === "content_filter") return "content-filter"
  if (hasFunctionCall) return "tool-calls"
  return typeof finishReason === "string" ? "other" : "stop"
}

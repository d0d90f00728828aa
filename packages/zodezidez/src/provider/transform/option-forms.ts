// The forms in which SDK packages take a reasoning effort or budget.
import type { Model } from "../record.ts"
import { anthropicAdaptiveEfforts, anthropicUsesModernAdaptiveThinking } from "./anthropic-thinking.ts"
import { type CallOptions, INCLUDE_ENCRYPTED_REASONING } from "./call-options.ts"

/** Call options by the name of the variant that adds them. */
export type Variants = Record<string, CallOptions>

/** The package through which models on SAP AI Core are called. */
export const SAP_AI_CORE_PACKAGE = "@jerome-benoit/sap-ai-provider"

export const effortForm = (effort: string): CallOptions => ({ reasoningEffort: effort })

export const responsesForm = (effort: string): CallOptions => ({
  reasoningEffort: effort,
  reasoningSummary: "auto",
  include: INCLUDE_ENCRYPTED_REASONING,
})

export const openRouterForm = (effort: string): CallOptions => ({ reasoning: { effort } })

export const summarizedForm = (effort: string): CallOptions => ({
  thinking: { type: "adaptive", display: "summarized" },
  effort,
})

/** Modern models leave their thoughts out unless asked for a summary. */
export const adaptiveThinking = ({ api }: Model) => ({
  type: "adaptive",
  ...(anthropicUsesModernAdaptiveThinking(api.id) && { display: "summarized" }),
})

export const adaptiveForm =
  (model: Model) =>
  (effort: string): CallOptions => ({ thinking: adaptiveThinking(model), effort })

export const budgetForm = (tokens: number): CallOptions => ({ thinking: { type: "enabled", budgetTokens: tokens } })

export const thinkingLevelForm = (level: string): CallOptions => ({
  thinkingConfig: { includeThoughts: true, thinkingLevel: level },
})

export const thinkingBudgetForm = (tokens: number): CallOptions => ({
  thinkingConfig: { includeThoughts: true, thinkingBudget: tokens },
})

export const bedrockEffortForm =
  (model: Model) =>
  (effort: string): CallOptions => ({
    reasoningConfig: anthropicAdaptiveEfforts(model.api.id)
      ? { ...adaptiveThinking(model), maxReasoningEffort: effort }
      : { type: "enabled", maxReasoningEffort: effort },
  })

export const bedrockBudgetForm = (tokens: number): CallOptions => ({
  reasoningConfig: { type: "enabled", budgetTokens: tokens },
})

// How each generation of Claude is told to think: newer ones take an effort, older ones a budget of tokens.
import type { Model } from "../record.ts"
import type { CallOptions } from "./call-options.ts"
import { OUTPUT_TOKEN_MAX } from "./sampling.ts"

const VERSION = /claude-(?:[a-z]+-)?(\d+)(?:[.-](\d{1,2}))?(?:[.@-]|$)/i

/** From 4.7 on. A Claude without a version in its name is new. */
export const anthropicUsesModernAdaptiveThinking = (id: string) => {
  if (!id.toLowerCase().includes("claude-")) return false
  const [, major, minor = "0"] = VERSION.exec(id) ?? []
  return major === undefined || Number(major) > 4 || (Number(major) === 4 && Number(minor) >= 7)
}

const ADAPTIVE_4_6 = [
  "opus-4-6",
  "opus-4.6",
  "4-6-opus",
  "4.6-opus",
  "sonnet-4-6",
  "sonnet-4.6",
  "4-6-sonnet",
  "4.6-sonnet",
]

/** Nothing for models that know no effort. */
export const anthropicAdaptiveEfforts = (id: string) => {
  if (anthropicUsesModernAdaptiveThinking(id)) return ["low", "medium", "high", "xhigh", "max"]
  return ADAPTIVE_4_6.some((name) => id.includes(name)) ? ["low", "medium", "high", "max"] : undefined
}

export const anthropicOpus45 = (id: string) => id.includes("opus-4-5") || id.includes("opus-4.5")

/** It takes both: an effort, and a budget. */
export const anthropicOpus45Effort = (model: Model, effort: string): CallOptions => ({
  thinking: { type: "enabled", budgetTokens: thinkingBudgets(model).high },
  effort,
})

/** Thinking counts as output, so the budgets leave room for an answer. */
export const thinkingBudgets = ({ limit }: Model) => {
  const output = limit.output || OUTPUT_TOKEN_MAX
  return { high: Math.min(16_000, Math.floor(output / 2 - 1)), max: Math.min(31_999, output - 1) }
}

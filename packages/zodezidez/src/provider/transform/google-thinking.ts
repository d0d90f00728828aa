// How each generation of Gemini is told to think: 2.5 takes a budget of tokens, the others a level.
import type { Model } from "../record.ts"
import { thinkingBudgetForm, thinkingLevelForm, type Variants } from "./option-forms.ts"

/**
 * An id with "2.5" takes the budget path; every other id takes levels, each level serving as both
 * variant name and value.
 */
export const googleThinkingVariants = ({ api }: Model): Variants =>
  api.id.includes("2.5")
    ? googleBudgetVariants(api.id)
    : Object.fromEntries(googleThinkingLevelEfforts(api.id).map((level) => [level, thinkingLevelForm(level)]))

export const googleBudgetVariants = (id: string): Variants => ({
  high: thinkingBudgetForm(16_000),
  max: thinkingBudgetForm(googleThinkingBudgetMax(id)),
})

/**
 * The image models are tested before the plain "flash" check, which would also match "flash-image"
 * and offer it four levels instead of two.
 */
const googleThinkingLevelEfforts = (modelID: string) => {
  const id = modelID.toLowerCase()
  if (!id.includes("gemini-3")) return ["low", "high"]
  if (id.includes("flash-image")) return ["minimal", "high"]
  if (id.includes("pro-image")) return ["high"]
  return id.includes("flash") ? ["minimal", "low", "medium", "high"] : ["low", "medium", "high"]
}

/**
 * "gemini-2.5-pro" gets 32,768; an id that also contains "flash" gets 24,576.
 */
const googleThinkingBudgetMax = (modelID: string) => {
  const id = modelID.toLowerCase()
  return id.includes("2.5") && id.includes("pro") && !id.includes("flash") ? 32_768 : 24_576
}

// Variants of a model whose catalogue entry declares how its reasoning is tuned.
import type * as ModelFeed from "@zodezidez/core/model-feed/record"
import type { Model } from "../record.ts"
import {
  anthropicAdaptiveEfforts,
  anthropicOpus45,
  anthropicOpus45Effort,
  thinkingBudgets,
} from "./anthropic-thinking.ts"
import type { CallOptions } from "./call-options.ts"
import { isKimiFamily } from "./kimi.ts"
import * as Form from "./option-forms.ts"
import { OUTPUT_TOKEN_MAX } from "./sampling.ts"

type Variants = Form.Variants

/** Nothing where the declarations say nothing for the model's package; empty where they say there is no choice. */
export const reasoningVariants = (declared: ModelFeed.Model, model: Model): Variants | undefined => {
  // A missing list and an empty one differ: the first returns `undefined`, the second an empty
  // object, and callers can tell them apart.
  const options = declared.reasoning_options
  if (!options) return undefined
  if (options.length === 0) return {}
  // A declared effort settles the matter, so a toggle or budget beside it is ignored. This path
  // may return an empty object, as it does for Cohere, whose package has no effort form here.
  const effort = options.find((option) => option.type === "effort")
  if (effort) return effortVariants(model, effort.values)
  const toggle = options.some((option) => option.type === "toggle") ? reasoningToggle(model) : {}
  const budget = options.find((option) => option.type === "budget_tokens")
  // The budget is spread last and replaces the toggle's "high" as a whole, while "none" survives.
  // For Alibaba that gives "none" without thinking, then "high" and "max" with token counts.
  return nonEmptyVariants({ ...toggle, ...(budget && budgetVariants(model, budget.min, budget.max)) })
}

/**
 * Turns "nothing could be built" into `undefined`, so that it isn't mistaken for a declaration
 * that offers no choice.
 */
const nonEmptyVariants = (variants: Variants) => (Object.keys(variants).length > 0 ? variants : undefined)

type Named = readonly [name: string, options: CallOptions | undefined]

/**
 * Leaves out each name whose options are undefined, which is how the package switches below say
 * that they have no form for it. If a name comes twice, the later options win.
 */
const possible = (variants: ReadonlyArray<Named>): Variants =>
  Object.fromEntries(variants.flatMap(([name, options]) => (options ? [[name, options]] : [])))

/**
 * A null effort is named "none" and sent to the package under that name. Null and "none" in one
 * list therefore end as a single variant.
 */
const effortVariants = (model: Model, values: ReadonlyArray<string | null>) =>
  possible(
    values
      .map((value) => (value === null ? "none" : value))
      .filter((value) => typeof value === "string")
      .map((effort) => [effort, reasoningEffort(model, effort)]),
  )

/**
 * The defaults apply when the declaration gives no bounds. With a minimum of 0 and a top of
 * 31,999, "high" is floor(32,000 / 2) = 16,000 and "max" is 31,999.
 */
const budgetVariants = (model: Model, min = 0, max = OUTPUT_TOKEN_MAX - 1) => {
  // Stays at least one token below the model's output limit, so that thinking can't use up the
  // whole answer. A limit of 0 or 1 gives a top of -1 or 0, and then no budget variant is made.
  const top = Math.min(max, model.limit.output - 1, OUTPUT_TOKEN_MAX - 1)
  if (top <= 0) return {}
  // Half of the room, raised to the declared minimum but never above the top, so "high" can't
  // exceed "max".
  const high = Math.min(top, Math.max(min, Math.floor((top + 1) / 2)))
  return possible([
    ["high", reasoningBudget(model, high)],
    ["max", reasoningBudget(model, top)],
  ])
}

/**
 * A package without a switch of its own yields an empty object, which adds nothing to the spread
 * in `reasoningVariants`.
 */
const reasoningToggle = ({ api }: Model): Variants => {
  switch (api.npm) {
    case "@ai-sdk/alibaba":
      return { none: { enableThinking: false }, high: { enableThinking: true } }
    case "@ai-sdk/cohere":
      return { none: { thinking: { type: "disabled" } }, high: { thinking: { type: "enabled" } } }
    default:
      return {}
  }
}

/**
 * Undefined means that the package has no effort form, and `possible` then drops the variant. The
 * branches here test `model.id`, while the Anthropic and Bedrock helpers test `model.api.id`; the
 * two aren't interchangeable.
 */
const reasoningEffort = (model: Model, effort: string): CallOptions | undefined => {
  const { id } = model
  switch (model.api.npm) {
    case "@openrouter/ai-sdk-provider":
      return Form.openRouterForm(effort)
    case "@ai-sdk/anthropic":
    case "@ai-sdk/google-vertex/anthropic":
      // The bare effort is the fallback for models that `anthropicEffort` has no special form for.
      return anthropicEffort(model, effort) ?? { effort }
    case "@ai-sdk/google":
    case "@ai-sdk/google-vertex":
      return Form.thinkingLevelForm(effort)
    case "@ai-sdk/amazon-bedrock":
      return bedrockEffort(model, effort)
    case "@ai-sdk/gateway":
      // Tested before "google", so an id that contains both words takes the Anthropic form.
      if (id.includes("anthropic")) return Form.summarizedForm(effort)
      return id.includes("google") ? Form.thinkingLevelForm(effort) : Form.effortForm(effort)
    case "@ai-sdk/github-copilot":
      if (id.includes("gemini")) return undefined
      return id.includes("claude") ? Form.effortForm(effort) : Form.responsesForm(effort)
    case "@ai-sdk/openai":
    case "@ai-sdk/amazon-bedrock/mantle":
    case "@ai-sdk/azure":
      return Form.responsesForm(effort)
    case Form.SAP_AI_CORE_PACKAGE: {
      // Just the thinking part is taken from the summarized form; the effort goes beside it in
      // `output_config`, inside `modelParams`.
      const { thinking } = Form.summarizedForm(effort)
      return {
        modelParams: id.includes("anthropic") ? { thinking, output_config: { effort } } : { reasoning_effort: effort },
      }
    }
    case "@ai-sdk/openai-compatible":
    case "@ai-sdk/xai":
    case "@ai-sdk/mistral":
    case "@ai-sdk/groq":
    case "@ai-sdk/cerebras":
    case "@ai-sdk/deepinfra":
    case "@ai-sdk/togetherai":
    case "venice-ai-sdk-provider":
    case "ai-gateway-provider":
      return Form.effortForm(effort)
    default:
      return undefined
  }
}

/**
 * The order decides: Opus 4.5 has its own form, Kimi models come next whatever their id says of
 * adaptive efforts, and the rest must support adaptive efforts.
 */
const anthropicEffort = (model: Model, effort: string) => {
  if (anthropicOpus45(model.api.id)) return anthropicOpus45Effort(model, effort)
  if (isKimiFamily(model)) return Form.summarizedForm(effort)
  return anthropicAdaptiveEfforts(model.api.id) && Form.adaptiveForm(model)(effort)
}

/**
 * Adaptive models get the effort form, Opus 4.5 an effort with a fixed budget, and other Anthropic
 * models nothing. Models whose id doesn't contain "anthropic" use the effort form too.
 */
const bedrockEffort = (model: Model, effort: string): CallOptions | undefined => {
  const { id } = model.api
  if (anthropicAdaptiveEfforts(id)) return Form.bedrockEffortForm(model)(effort)
  if (anthropicOpus45(id)) {
    const budgetTokens = thinkingBudgets(model).high
    return { reasoningConfig: { type: "enabled", budgetTokens, maxReasoningEffort: effort } }
  }
  return id.includes("anthropic") ? undefined : Form.bedrockEffortForm(model)(effort)
}

/**
 * Expects a count already bounded by `budgetVariants` and checks nothing itself. Undefined again
 * drops the variant.
 */
const reasoningBudget = (model: Model, tokens: number): CallOptions | undefined => {
  const { id } = model
  switch (model.api.npm) {
    case "@openrouter/ai-sdk-provider":
      return { reasoning: { max_tokens: tokens } }
    case "@ai-sdk/anthropic":
    case "@ai-sdk/google-vertex/anthropic":
      return Form.budgetForm(tokens)
    case "@ai-sdk/google":
    case "@ai-sdk/google-vertex":
      return Form.thinkingBudgetForm(tokens)
    case "@ai-sdk/amazon-bedrock":
      return Form.bedrockBudgetForm(tokens)
    case "@ai-sdk/gateway":
      if (id.includes("anthropic")) return Form.budgetForm(tokens)
      return id.includes("google") ? Form.thinkingBudgetForm(tokens) : undefined
    case "@ai-sdk/cohere":
      return { thinking: { type: "enabled", tokenBudget: tokens } }
    case "@ai-sdk/alibaba":
      // The switch is repeated because this object replaces the toggle's "high" instead of being
      // merged into it.
      return { enableThinking: true, thinkingBudget: tokens }
    case Form.SAP_AI_CORE_PACKAGE:
      if (id.includes("anthropic")) return { modelParams: { thinking: { type: "enabled", budget_tokens: tokens } } }
      return id.includes("gemini") ? { modelParams: Form.thinkingBudgetForm(tokens) } : undefined
    default:
      return undefined
  }
}

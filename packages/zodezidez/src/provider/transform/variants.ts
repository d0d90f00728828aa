// The selectable reasoning variants of a model: what each effort adds to the call options, by family and SDK package.
// They run from the lowest effort to the highest; small side calls take the first.
import type { Model } from "../record.ts"
import {
  anthropicAdaptiveEfforts,
  anthropicOpus45,
  anthropicOpus45Effort,
  thinkingBudgets,
} from "./anthropic-thinking.ts"
import type { CallOptions } from "./call-options.ts"
import { googleBudgetVariants, googleThinkingVariants } from "./google-thinking.ts"
import { isKimiFamily } from "./kimi.ts"
import {
  OPENAI_EFFORTS,
  OPENAI_XHIGH_EFFORT_RELEASE_DATE,
  openaiCompatibleReasoningEfforts,
  openaiReasoningEfforts,
  WIDELY_SUPPORTED_EFFORTS,
} from "./openai-efforts.ts"
import * as Form from "./option-forms.ts"

type Variants = Form.Variants

/**
 * The keys keep the order of the list, so a list that runs from low to high gives variants in that
 * order.
 */
const each = (efforts: ReadonlyArray<string>, form: (effort: string) => CallOptions): Variants =>
  Object.fromEntries(efforts.map((effort) => [effort, form(effort)]))

const has = (text: string, ...parts: ReadonlyArray<string>) => parts.some((part) => text.includes(part))

/** Empty for models that offer no choice. */
export const variants = (model: Model): Variants =>
  model.capabilities.reasoning ? (familyVariants(model) ?? packageVariants(model)) : {}

/**
 * Parts of model ids, compared in lower case. The exceptions for MiniMax M3, GLM 5.2 and Kimi have
 * to be tested before this list, which would otherwise match them and end the search.
 */
const TAKE_NO_EFFORT = [
  "deepseek-chat",
  "deepseek-reasoner",
  "deepseek-r1",
  "deepseek-v3",
  "minimax",
  "glm",
  "kimi",
  "k2p",
  "qwen",
  "zodezidez-free",
]

/** Nothing for models that are tuned as their SDK package says. */
const familyVariants = (model: Model): Variants | undefined => {
  const { npm } = model.api
  const id = model.id.toLowerCase()
  const apiID = model.api.id.toLowerCase()
  const anthropic = npm === "@ai-sdk/anthropic"
  const compatible = npm === "@ai-sdk/openai-compatible"
  const openRouter = npm === "@openrouter/ai-sdk-provider"

  if (apiID.includes("minimax-m3") && (anthropic || compatible)) return minimaxM3Variants(model)

  // Either id may carry the name, so both are searched as one text. The space keeps the end of one
  // and the start of the other from forming a match.
  const glm52 = has(`${id} ${apiID}`, "glm-5.2", "glm-5-2", "glm-5p2")
  // The higher of the two efforts is called xhigh on OpenRouter and max on the two packages below.
  // With other packages GLM 5.2 goes on to the rules for its package; on Groq it gets none, low,
  // medium and high.
  if (glm52 && openRouter) return each(["high", "xhigh"], Form.openRouterForm)
  if (glm52 && compatible) return each(["high", "max"], Form.effortForm)
  if (glm52 && anthropic) return each(["high", "max"], (effort) => ({ effort }))

  if ((anthropic || npm === "@ai-sdk/google-vertex/anthropic") && isKimiFamily(model)) {
    return each(["low", "medium", "high", "xhigh", "max"], Form.summarizedForm)
  }
  // An empty object is a final answer, unlike undefined: the ?? in variants stops at it and the
  // package is not asked. GLM 5.2 is exempt from the "glm" entry, while glm-4.6 ends here.
  if (TAKE_NO_EFFORT.some((part) => id.includes(part) && !(part === "glm" && glm52))) return {}
  // Has to come before the package rules, which would add medium for xAI.
  if (id.includes("grok-3-mini")) return each(["low", "high"], openRouter ? Form.openRouterForm : Form.effortForm)
  return undefined
}

/**
 * Offers a switch instead of efforts, with none first. Two providers take the setting through the
 * arguments of the chat template, the others through thinking.
 */
const minimaxM3Variants = ({ providerID }: Model): Variants =>
  providerID === "nvidia" || providerID === "lilac"
    ? {
        none: { chat_template_kwargs: { thinking_mode: "disabled" } },
        thinking: { chat_template_kwargs: { thinking_mode: "enabled" } },
      }
    : { none: { thinking: { type: "disabled" } }, thinking: { thinking: { type: "adaptive" } } }

/**
 * Reached when familyVariants returns undefined. The package name must match exactly, and an
 * unknown one offers nothing.
 */
const packageVariants = (model: Model): Variants => {
  const { id: apiID, npm } = model.api
  const id = model.id.toLowerCase()
  switch (npm) {
    case "@openrouter/ai-sdk-provider": {
      const openai = apiID.startsWith("openai/") || id.includes("gpt")
      // No release date is used here, so an OpenAI model outside the numbered, pro, chat and codex
      // rules, such as openai/o3, gets all six efforts.
      return each(openai ? openaiCompatibleReasoningEfforts(apiID) : WIDELY_SUPPORTED_EFFORTS, Form.openRouterForm)
    }
    case "ai-gateway-provider": {
      const openai = apiID.startsWith("openai/")
      return each(
        openai ? openaiReasoningEfforts(apiID, model.release_date) : WIDELY_SUPPORTED_EFFORTS,
        Form.effortForm,
      )
    }
    case "@ai-sdk/gateway":
      return gatewayVariants(model)
    case "@ai-sdk/github-copilot":
      return copilotVariants(model)
    case "@ai-sdk/cerebras":
    case "@ai-sdk/togetherai":
    case "@ai-sdk/xai":
    case "@ai-sdk/deepinfra":
    case "venice-ai-sdk-provider":
    case "@ai-sdk/openai-compatible": {
      if (apiID.toLowerCase().includes("north-mini-code")) return each(["none", "high"], Form.effortForm)
      // Goes at the end, as the variants run from the lowest effort to the highest.
      const max = apiID.toLowerCase().includes("deepseek-v4") ? ["max"] : []
      return each([...WIDELY_SUPPORTED_EFFORTS, ...max], Form.effortForm)
    }
    case "@ai-sdk/azure":
      return id === "o1-mini" ? {} : each(openaiReasoningEfforts(id, model.release_date), Form.responsesForm)
    case "@ai-sdk/openai":
    case "@ai-sdk/amazon-bedrock/mantle": {
      // Models of this provider get all six efforts, whatever their id or release date.
      const meta = model.providerID === "meta"
      return each(meta ? OPENAI_EFFORTS : openaiReasoningEfforts(apiID, model.release_date), Form.responsesForm)
    }
    case "@ai-sdk/anthropic":
    case "@ai-sdk/google-vertex/anthropic":
      return anthropicVariants(model)
    case "@ai-sdk/amazon-bedrock": {
      // Three cases: models with adaptive efforts get their own list, other Anthropic models get
      // two fixed token budgets, and the rest, such as amazon.nova, get low, medium and high.
      const adaptive = anthropicAdaptiveEfforts(apiID)
      return !adaptive && apiID.includes("anthropic")
        ? { high: Form.bedrockBudgetForm(16_000), max: Form.bedrockBudgetForm(31_999) }
        : each(adaptive ?? WIDELY_SUPPORTED_EFFORTS, Form.bedrockEffortForm(model))
    }
    case "@ai-sdk/google":
    case "@ai-sdk/google-vertex":
      return googleThinkingVariants(model)
    case "@ai-sdk/mistral":
      return has(apiID.toLowerCase(), ...MISTRAL_REASONING_IDS) ? each(["high"], Form.effortForm) : {}
    case "@ai-sdk/groq":
      return each(["none", "low", "medium", "high"], Form.effortForm)
    case Form.SAP_AI_CORE_PACKAGE:
      return wrapInSapModelParams(sapVariants(model))
    default:
      return {}
  }
}

/**
 * Declared below the function that reads it, which works because packageVariants runs only after
 * the module has loaded.
 */
const MISTRAL_REASONING_IDS = [
  "mistral-small-2603",
  "mistral-small-latest",
  "mistral-medium-3.5",
  "mistral-medium-2604",
]

/**
 * The vendor is read from the API id. What is neither Anthropic nor Google is treated like an
 * OpenAI model, so an id without a rule of its own gets all six efforts.
 */
const gatewayVariants = (model: Model): Variants => {
  const { id } = model.api
  if (id.includes("anthropic")) {
    const adaptive = anthropicAdaptiveEfforts(id)
    if (adaptive) return each(adaptive, Form.adaptiveForm(model))
    return { high: Form.budgetForm(16_000), max: Form.budgetForm(31_999) }
  }
  if (id.includes("google")) {
    return id.includes("2.5") ? googleBudgetVariants(id) : each(["low", "high"], Form.thinkingLevelForm)
  }
  return each(openaiCompatibleReasoningEfforts(id), Form.effortForm)
}

const copilotVariants = ({ id, release_date }: Model): Variants => {
  if (id.includes("gemini")) return {}
  if (id.includes("claude")) return each(WIDELY_SUPPORTED_EFFORTS, Form.effortForm)
  // Some models qualify by name whatever their date: gpt-5.1-codex-max came out on 2025-11-19,
  // before the day from which other gpt-5 models get xhigh. The dates compare correctly as text
  // because they are written year first.
  const xhigh =
    has(id, "5.1-codex-max", "5.2", "5.3") || (id.includes("gpt-5") && release_date >= OPENAI_XHIGH_EFFORT_RELEASE_DATE)
  return each([...WIDELY_SUPPORTED_EFFORTS, ...(xhigh ? ["xhigh"] : [])], Form.responsesForm)
}

const anthropicVariants = (model: Model): Variants => {
  const { id } = model.api
  const adaptive = anthropicAdaptiveEfforts(id)
  if (adaptive) {
    const copilot = model.providerID === "github-copilot"
    // On Copilot the two highest efforts are taken out, which leaves low, medium and high for
    // claude-opus-4.8. Opus 4.7 is narrower still and offers medium alone.
    const offered = copilot ? adaptive.filter((effort) => effort !== "xhigh" && effort !== "max") : adaptive
    return each(copilot && id.includes("opus-4.7") ? ["medium"] : offered, Form.adaptiveForm(model))
  }
  if (anthropicOpus45(id)) {
    return each(WIDELY_SUPPORTED_EFFORTS, (effort) => anthropicOpus45Effort(model, effort))
  }
  // Unlike the fixed numbers for Bedrock and the gateway, these budgets follow the model's output
  // limit: 8192 tokens give 4095 and 8191.
  const budgets = thinkingBudgets(model)
  return { high: Form.budgetForm(budgets.high), max: Form.budgetForm(budgets.max) }
}

/**
 * Builds the options in the spelling of the vendors' own APIs, with underscores, because they
 * travel inside modelParams. The vendor is found in the model's id, while the adaptive efforts are
 * looked up by its API id.
 */
const sapVariants = (model: Model): Variants => {
  const id = model.id.toLowerCase()
  if (id.includes("anthropic")) {
    const adaptive = anthropicAdaptiveEfforts(model.api.id)
    const budget = (tokens: number) => ({ thinking: { type: "enabled", budget_tokens: tokens } })
    return adaptive
      ? each(adaptive, (effort) => ({ thinking: Form.adaptiveThinking(model), output_config: { effort } }))
      : { high: budget(16_000), max: budget(31_999) }
  }
  if (id.includes("gemini") && id.includes("2.5")) return googleThinkingVariants(model)
  // The word boundary lets o3 match but not an o inside a longer word. Models that are neither
  // OpenAI's nor handled above get low, medium and high.
  const openai = id.includes("gpt") || /\bo[1-9]/.test(id)
  return each(openai ? openaiReasoningEfforts(id, model.release_date) : WIDELY_SUPPORTED_EFFORTS, (effort) => ({
    reasoning_effort: effort,
  }))
}

/**
 * Keeps names and order and moves the options of each variant one level down, so sapVariants need
 * not know about the wrapper.
 */
const wrapInSapModelParams = (variants: Variants): Variants =>
  Object.fromEntries(Object.entries(variants).map(([name, variant]) => [name, { modelParams: variant }]))

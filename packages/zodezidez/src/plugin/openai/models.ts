// Which of OpenAI's models a ChatGPT subscription serves. It charges nothing for their tokens.
import type { Model } from "@zodezidez-ai/plugin"

const ALLOWED_MODELS = new Set(["gpt-5.5", "gpt-5.3-codex-spark", "gpt-5.4", "gpt-5.4-mini"])
const DISALLOWED_MODELS = new Set(["gpt-5.5-pro", "gpt-5.6"])

/**
 * The name lists come before the version rule: "gpt-5.4" is served although 5.4 is not above 5.4,
 * and "gpt-5.6" is not although it is. An id without such a version gives NaN, and the comparison
 * is false.
 */
const isServed = ({ api: { id }, options }: Model) => {
  if (options.reasoningMode === "pro") return false
  if (ALLOWED_MODELS.has(id)) return true
  return !DISALLOWED_MODELS.has(id) && Number(/^gpt-(\d+\.\d+)/.exec(id)?.[1]) > 5.4
}

/**
 * Matches any id that contains the version, so variants get the same limits. Others keep their
 * own.
 */
const limitOf = ({ id, limit }: Model) => {
  if (id.includes("gpt-5.5")) return { context: 400_000, input: 272_000, output: 128_000 }
  if (id.includes("gpt-5.6")) return { context: 500_000, input: 372_000, output: 128_000 }
  return limit
}

export const subscriptionModels = (models: Record<string, Model>): Record<string, Model> =>
  Object.fromEntries(
    Object.entries(models)
      .filter(([, model]) => isServed(model))
      .map(([id, model]) => [
        id,
        { ...model, cost: { input: 0, output: 0, cache: { read: 0, write: 0 } }, limit: limitOf(model) },
      ]),
  )

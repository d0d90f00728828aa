// Turns the list of models that Copilot publishes into records of the registry. The list decides which models there are
// and which API each speaks; the catalogue's records keep their names and options.
import type { Model } from "@zodezidez-ai/plugin"
import { Schema } from "effect"

const { optional, Struct } = Schema
/**
 * Optional fields may be missing, but one that is present with a wrong type, null included, makes
 * the whole entry fail.
 */
const flag = optional(Schema.Boolean)
const count = optional(Schema.Number)
const texts = Schema.Array(Schema.String)

/**
 * Once an entry names its default prices, all three are needed.
 */
const Prices = Struct({ cache_price: Schema.Number, input_price: Schema.Number, output_price: Schema.Number })

/** Entries that lack the limits or `tool_calls` are of no use for a chat. */
const Entry = Struct({
  model_picker_enabled: Schema.Boolean,
  id: Schema.String,
  name: Schema.String,
  version: Schema.String,
  supported_endpoints: optional(texts),
  policy: optional(Struct({ state: optional(Schema.String) })),
  billing: optional(Struct({ token_prices: optional(Struct({ batch_size: Schema.Number, default: Prices })) })),
  capabilities: Struct({
    family: Schema.String,
    limits: Struct({
      max_context_window_tokens: count,
      max_output_tokens: Schema.Number,
      max_prompt_tokens: Schema.Number,
      vision: optional(
        Struct({
          max_prompt_image_size: Schema.Number,
          max_prompt_images: Schema.Number,
          supported_media_types: texts,
        }),
      ),
    }),
    supports: Struct({
      adaptive_thinking: flag,
      max_thinking_budget: count,
      min_thinking_budget: count,
      reasoning_effort: optional(texts),
      streaming: flag,
      structured_outputs: flag,
      tool_calls: Schema.Boolean,
      vision: flag,
    }),
  }),
})
export type Entry = typeof Entry.Type

/**
 * Entries are checked one by one, so a malformed one is dropped without losing the rest. An entry
 * without a policy counts as usable.
 */
export const usable = (entry: unknown): entry is Entry => Schema.is(Entry)(entry) && entry.policy?.state !== "disabled"

/**
 * In order of preference: a model that lists both "/responses" and "/chat/completions" is used
 * through "/responses".
 */
const ENDPOINTS = [
  ["/v1/messages", "messages"],
  ["/responses", "responses"],
  ["/chat/completions", "chat"],
] as const

/**
 * Picks the levels of reasoning on offer: named efforts if the model lists them and its API can
 * take them, else two sizes of a thinking budget, else none.
 */
const variantsOf = ({ id, capabilities: { supports } }: Entry, isMessages: boolean): Model["variants"] => {
  const { reasoning_effort: efforts = [], adaptive_thinking, max_thinking_budget: budget } = supports
  const byEffort = (options: (effort: string) => object) =>
    Object.fromEntries(efforts.map((effort) => [effort, options(effort)]))
  if (efforts.length > 0 && !isMessages) {
    const include = ["reasoning.encrypted_content"]
    return byEffort((reasoningEffort) => ({ reasoningEffort, reasoningSummary: "auto", include }))
  }
  // Only models of the Messages API get here with efforts. Those without adaptive thinking go on
  // to the budget below.
  if (efforts.length > 0 && adaptive_thinking) {
    const thinking = { type: "adaptive", ...(id.includes("opus-4.7") && { display: "summarized" }) }
    return byEffort((effort) => ({ thinking, effort }))
  }
  if (!budget) return undefined
  const thinking = (budgetTokens: number) => ({ thinking: { type: "enabled", budgetTokens } })
  // A budget of 32000 gives 31999 for "max" and 16000 for "high".
  return { max: thinking(budget - 1), high: thinking(Math.floor(budget / 2)) }
}

/** Copilot names cents for a batch of tokens; the registry has dollars for a million. */
const costOf = ({ billing }: Entry): Model["cost"] => {
  const prices = billing?.token_prices
  // 3 cents for a batch of 1000 tokens gives a factor of 10, thus 30 dollars for a million.
  // Without prices, or with a batch size of 0, the factor is 0 and the model is listed as free
  // instead of dividing by zero.
  const factor = prices && prices.batch_size > 0 ? 10_000 / prices.batch_size : 0
  const { input_price = 0, output_price = 0, cache_price = 0 } = prices?.default ?? {}
  return { input: input_price * factor, output: output_price * factor, cache: { read: cache_price * factor, write: 0 } }
}

/**
 * The key is the registry's name for the model and may differ from the entry's id, which is what
 * requests must use. Limits, costs, tool calls and image input come from the entry even if there
 * is a previous record.
 */
export const build = (key: string, entry: Entry, url: string, previous?: Model): Model => {
  // Without a previous record the release date is read from the version, less the id in front:
  // "m1-rc2" for the id "m1" leaves "rc2".
  const { id, version } = entry
  const { family, limits, supports } = entry.capabilities
  const endpoint = ENDPOINTS.find(([path]) => entry.supported_endpoints?.includes(path))?.[1]
  const variants = variantsOf(entry, endpoint === "messages")
  // Only used if the catalogue doesn't say whether the model reasons. An empty list of efforts is
  // no sign of it, while a named budget is.
  const reasons =
    Boolean(supports.adaptive_thinking || supports.reasoning_effort?.length) ||
    (supports.max_thinking_budget ?? supports.min_thinking_budget) !== undefined
  // Either sign is enough: a missing or false flag doesn't outweigh an image type among the
  // limits. The result can be undefined, hence the comparison with true below.
  const image = supports.vision || limits.vision?.supported_media_types.some((type) => type.startsWith("image/"))
  const text = { text: true, audio: false, image: false, video: false, pdf: false }
  return {
    id: key,
    providerID: "github-copilot",
    api:
      endpoint === "messages"
        ? { id, url: `${url}/v1`, npm: "@ai-sdk/anthropic", endpoint }
        : { id, url, npm: "@ai-sdk/github-copilot", ...(endpoint && { endpoint }) },
    status: "active",
    limit: {
      context: limits.max_context_window_tokens ?? limits.max_prompt_tokens,
      input: limits.max_prompt_tokens,
      output: limits.max_output_tokens,
    },
    capabilities: {
      temperature: previous?.capabilities.temperature ?? true,
      reasoning: previous?.capabilities.reasoning ?? reasons,
      attachment: previous?.capabilities.attachment ?? true,
      toolcall: supports.tool_calls,
      input: { ...text, image: image === true },
      output: text,
      interleaved: false,
    },
    family: previous?.family ?? family,
    name: previous?.name ?? entry.name,
    cost: costOf(entry),
    options: previous?.options ?? {},
    headers: previous?.headers ?? {},
    release_date: previous?.release_date ?? (version.startsWith(`${id}-`) ? version.slice(id.length + 1) : version),
    ...(variants && { variants }),
  }
}

export const get = async (url: string, headers: Record<string, string> = {}, existing: Record<string, Model> = {}) => {
  // The signal covers the reading of the body too, so a stalled answer fails after five seconds.
  const response = await fetch(`${url}/models`, { headers, signal: AbortSignal.timeout(5000) })
  if (!response.ok) throw new Error(`Failed to fetch models: ${response.status}`)
  const { data } = (await response.json()) as { data?: unknown }
  if (!Array.isArray(data)) throw new Error("The answer has no list of models")
  // If an id comes twice, the later entry wins.
  const entries = new Map(data.filter(usable).map((entry) => [entry.id, entry]))

  const models = new Map<string, Model>()
  // Several records of the catalogue may point to the same Copilot model, and each keeps its own
  // key. Those that Copilot no longer lists are dropped.
  for (const [key, previous] of Object.entries(existing)) {
    const entry = entries.get(previous.api.id)
    if (entry) models.set(key, build(key, entry, url, previous))
  }
  // Adds what the catalogue has no key for. A model matched above under another key gets a second
  // record here, under its own id.
  for (const [id, entry] of entries) if (!models.has(id)) models.set(id, build(id, entry, url))
  // Holds Copilot's ids and not the registry's keys, so compare it with a model's api.id.
  const pickerEnabled = new Set(
    [...entries.values()].flatMap((entry) => (entry.model_picker_enabled ? [entry.id] : [])),
  )
  return { models: Object.fromEntries(models), pickerEnabled }
}

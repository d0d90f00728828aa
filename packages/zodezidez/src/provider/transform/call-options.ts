// What a model call asks of the provider beyond its messages: the defaults of a session's calls and of small side calls,
// and the form in which the SDK package reads them.
import { isPlainObject, mergeDeep } from "@zodezidez/core/util/merge"
import type { Model } from "../record.ts"
import { isKimiFamily } from "./kimi.ts"
import { sdkKey } from "./sdk-key.ts"

/** Option names with their values, as one SDK package knows them. */
export type CallOptions = Record<string, any>

/** Reasoning that the provider doesn't store comes back encrypted, to be sent along with the next call. */
export const INCLUDE_ENCRYPTED_REASONING = ["reasoning.encrypted_content"]

/**
 * `providerOptions` are the provider's settings. They are read here for switches such as
 * setCacheKey and useCompletionUrls and are not copied into the result.
 */
interface Call {
  readonly model: Model
  readonly sessionID: string
  readonly providerOptions?: Readonly<CallOptions> | undefined
}

const oneOf = (npm: string, ...packages: ReadonlyArray<string>) => packages.includes(npm)

/**
 * Builds the record from separate rules, each adding nothing where it doesn't apply. Where two set
 * the same option the later spread wins, so the GPT-5 rules have the last word.
 */
export const options = (call: Call): CallOptions => {
  const { model, providerOptions } = call
  const { id, npm } = model.api
  const base = {
    ...packageDefaults(model),
    ...thinkingDefaults(model),
    ...cacheKey(call),
    ...(npm === "@ai-sdk/gateway" && { gateway: { caching: "auto" } }),
  }
  // Returns before the GPT-5 rules, so that no summary, encrypted reasoning or verbosity is asked
  // for on this path. The effort is set for any older model, not just GPT-5: gpt-4o gets "medium",
  // gpt-5.5 nothing.
  if (npm === "@ai-sdk/azure" && providerOptions?.useCompletionUrls) {
    return isGpt55OrNewer(id) ? base : { ...base, reasoningEffort: "medium" }
  }
  return { ...base, ...gpt5Defaults(call) }
}

/**
 * More than one rule may apply. On Anthropic's own package Claude keeps tool streaming and other
 * models lose it; on Vertex's Anthropic package it is off for Claude too.
 */
const packageDefaults = ({ providerID, api: { id, npm } }: Model): CallOptions => ({
  ...((npm === "@ai-sdk/google-vertex/anthropic" || (npm === "@ai-sdk/anthropic" && !id.includes("claude"))) && {
    toolStreaming: false,
  }),
  ...((providerID === "openai" ||
    oneOf(
      npm,
      "@ai-sdk/openai",
      "@ai-sdk/github-copilot",
      "@ai-sdk/amazon-bedrock/mantle",
      "@ai-sdk/xai",
      "@ai-sdk/azure",
    )) && { store: false }),
  ...(oneOf(npm, "@openrouter/ai-sdk-provider", "@llmgateway/ai-sdk-provider") && {
    usage: { include: true },
    ...(id.includes("gemini-3") && { reasoning: { effort: "high" } }),
  }),
})

/** Later families win where a model belongs to two. */
const thinkingDefaults = (model: Model): CallOptions => {
  const { providerID, capabilities } = model
  const { id, npm } = model.api
  const compatible = npm === "@ai-sdk/openai-compatible"
  // The spreads are shallow: a later `thinking` replaces an earlier one whole instead of merging
  // with it. The rules for Google, Kimi and alibaba-cn also require that the model can reason; the
  // others go by provider, package or name.
  return {
    ...((providerID === "baseten" || (providerID === "zodezidez" && oneOf(id, "kimi-k2-thinking", "glm-4.6"))) && {
      chat_template_args: { enable_thinking: true },
    }),
    ...(compatible &&
      (providerID.includes("zai") || providerID.includes("zhipuai")) && {
        thinking: { type: "enabled", clear_thinking: false },
      }),
    ...(providerID === "meta" &&
      npm === "@ai-sdk/openai" && { reasoningSummary: "auto", include: INCLUDE_ENCRYPTED_REASONING }),
    ...(capabilities.reasoning &&
      oneOf(npm, "@ai-sdk/google", "@ai-sdk/google-vertex") && {
        thinkingConfig: { includeThoughts: true, ...(id.includes("gemini-3") && { thinkingLevel: "high" }) },
      }),
    ...(npm === "@ai-sdk/anthropic" && id.toLowerCase().includes("minimax-m3") && { thinking: { type: "adaptive" } }),
    ...(capabilities.reasoning &&
      oneOf(npm, "@ai-sdk/anthropic", "@ai-sdk/google-vertex/anthropic") &&
      isKimiFamily(model) && { thinking: { type: "adaptive", display: "summarized" }, effort: "high" }),
    ...(capabilities.reasoning &&
      compatible &&
      providerID === "alibaba-cn" &&
      !id.toLowerCase().includes("kimi-k2-thinking") && { enable_thinking: true }),
  }
}

/** Calls of one session share the beginning of their prompts. */
const cacheKey = ({ model, sessionID, providerOptions }: Call): CallOptions => {
  const { npm } = model.api
  // Has three states: false means no key from this function, true a key for any package, and unset
  // a key for the packages that take one by default.
  const wanted = providerOptions?.setCacheKey
  if (wanted === false) return {}
  // These two read the option in snake case, so they must be handled before the general rule
  // below.
  if (oneOf(npm, "@ai-sdk/deepinfra", "@ai-sdk/cerebras")) return { prompt_cache_key: sessionID }
  const byDefault = oneOf(
    npm,
    "@ai-sdk/openai",
    "@ai-sdk/azure",
    "@ai-sdk/xai",
    "@ai-sdk/mistral",
    "venice-ai-sdk-provider",
  )
  return byDefault || wanted === true ? { promptCacheKey: sessionID } : {}
}

const isGpt55OrNewer = (id: string) => {
  // The whole match becomes NaN and is skipped. "gpt-5.10" gives 5 and 10, compared as numbers, so
  // it counts as newer than 5.5. A name without a minor version, such as "gpt-5", doesn't match
  // and counts as older.
  const [, major, minor] = /gpt-(\d+)\.(\d+)/.exec(id)?.map(Number) ?? []
  return major !== undefined && minor !== undefined && (major > 5 || (major === 5 && minor >= 5))
}

const gpt5Defaults = ({ model, sessionID, providerOptions }: Call): CallOptions => {
  const { providerID } = model
  const { id, npm } = model.api
  // Excludes "gpt-5-chat-latest" but not an id like "gpt-5.1-chat", which goes on and loses the
  // verbosity alone.
  if (!id.includes("gpt-5") || id.includes("gpt-5-chat")) return {}
  const mantle = "@ai-sdk/amazon-bedrock/mantle"
  // The last rule goes by provider, not by package. So gpt-5 at "zodezidez" on the
  // OpenAI-compatible package gets its effort from the first rule, and its summary and encrypted
  // reasoning from the last.
  return {
    ...(!id.includes("gpt-5-pro") && {
      reasoningEffort: "medium",
      ...(oneOf(npm, "@ai-sdk/openai", "@ai-sdk/azure", "@ai-sdk/github-copilot", mantle) && {
        reasoningSummary: "auto",
      }),
      ...(oneOf(npm, "@ai-sdk/openai", mantle) && { include: INCLUDE_ENCRYPTED_REASONING }),
    }),
    ...(id.includes("gpt-5.") &&
      !id.includes("codex") &&
      !id.includes("-chat") &&
      providerID !== "azure" && { textVerbosity: "low" }),
    ...(providerID.startsWith("zodezidez") &&
      providerOptions?.setCacheKey !== false && {
        promptCacheKey: sessionID,
        include: INCLUDE_ENCRYPTED_REASONING,
        reasoningSummary: "auto",
      }),
  }
}

/** For titles and the like: the least effort that the model offers. */
export const smallOptions = ({ providerID, api: { id, npm }, variants }: Model): CallOptions => {
  // Takes the first variant in the order of the record, so variants must be listed from the least
  // effort upwards.
  const least: CallOptions = Object.values(variants ?? {})[0] ?? {}
  const none = Object.keys(least).length === 0
  if (providerID === "openai" || oneOf(npm, "@ai-sdk/openai", "@ai-sdk/github-copilot", "@ai-sdk/xai")) {
    // Without variants this leaves `store: false` alone.
    return mergeDeep({ store: false }, least)
  }
  // With no variant to choose from, reasoning is switched off outright; a model that has variants
  // gets its least one instead.
  if ((providerID === "openrouter" || providerID === "llmgateway") && none && id.includes("google")) {
    return { reasoning: { enabled: false } }
  }
  return providerID === "venice" && none ? { veniceParameters: { disableThinking: true } } : least
}

/** The gateway's name for a maker, where the package of that maker's models has another. */
const SLUG_OVERRIDES = new Map([["amazon", "bedrock"]])

/** The options under the key, or keys, at which the SDK package looks for them. */
export const providerOptions = (model: Model, options: CallOptions): Record<string, CallOptions> => {
  const { id, npm } = model.api
  if (npm === "@ai-sdk/gateway") return gatewayOptions(id, options)
  // Options that ask for reasoning count as much as the model's declared ability, so
  // forceReasoning is also set for a model not declared as reasoning when an effort or a summary
  // is given.
  const reasons = model.capabilities.reasoning || options.reasoningEffort || options.reasoningSummary
  const forced = reasons && oneOf(npm, "@ai-sdk/openai", "@ai-sdk/azure", "@ai-sdk/amazon-bedrock/mantle")
  const all = forced ? { ...options, forceReasoning: true } : options
  // Both keys get the same object, so the options are found under either name.
  if (npm === "@ai-sdk/azure") return { openai: all, azure: all }
  // The compatible package looks under the provider's name up to the first dot: "my.host" becomes
  // "my". For other packages without a key of their own the id stays whole.
  const providerKey = npm === "@ai-sdk/openai-compatible" ? model.providerID.split(".", 1)[0]! : model.providerID
  return { [sdkKey(npm) ?? providerKey]: all }
}

/**
 * Separates the gateway's own settings from those meant for the model's maker. "amazon/nova" with
 * { a: 1 } becomes { bedrock: { a: 1 } }, and `gateway` keeps its own key beside it.
 */
const gatewayOptions = (id: string, { gateway, ...others }: CallOptions): Record<string, CallOptions> => {
  const own = gateway === undefined ? {} : { gateway }
  if (Object.keys(others).length === 0) return own
  // Without a slash indexOf gives -1, which Math.max turns into 0, so the slug is empty and the
  // last line applies.
  const slug = id.slice(0, Math.max(0, id.indexOf("/")))
  if (slug) return { ...own, [SLUG_OVERRIDES.get(slug) ?? slug]: others }
  // No maker is known, so the options go to the gateway itself and win over its settings of the
  // same name. A gateway value that isn't a plain object is replaced.
  return { gateway: isPlainObject(gateway) ? { ...gateway, ...others } : others }
}

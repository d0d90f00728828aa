// The provider options that OpenAI's models get unless they are told otherwise.
import { unlessEmpty } from "../protocols/shared.ts"
import type { RouteDefaults } from "../route/route.ts"
import { mergeProviderOptions } from "../schema/merge.ts"
import type { ProviderOptions } from "../schema/options.ts"

/**
 * Options under other names are not copied by `openAIProviderOptions`, so a new one has to be
 * added here first.
 */
const KEYS = [
  "store",
  "promptCacheKey",
  "reasoningEffort",
  "reasoningSummary",
  "include",
  "textVerbosity",
  "serviceTier",
] as const

interface Switches {
  /** Only the Responses protocol of OpenAI itself takes a verbosity. */
  readonly textVerbosity?: boolean
}

export const openAIProviderOptions = (
  options: Partial<Record<(typeof KEYS)[number], unknown>>,
): ProviderOptions | undefined => {
  // Absent options enter as undefined. If nothing is left, the result is undefined and not an
  // empty `openai` group.
  const openai = unlessEmpty(Object.fromEntries(KEYS.map((key) => [key, options[key]])))
  return openai && { openai }
}

/**
 * Matches on parts of the lowercased ID. "GPT-5-chat-latest" gets nothing; "gpt-5-mini" gets the
 * reasoning fields; "gpt-5.5-pro" gets them too, as it does not contain "gpt-5-pro", and also a
 * low verbosity if the switch is on; "gpt-5.3-codex" gets no verbosity.
 */
export const gpt5DefaultOptions = (modelID: string, { textVerbosity }: Switches = {}) => {
  const has = (text: string) => modelID.toLowerCase().includes(text)
  if (!has("gpt-5") || has("gpt-5-chat") || has("gpt-5-pro")) return undefined
  return openAIProviderOptions({
    reasoningEffort: "medium",
    reasoningSummary: "auto",
    include: ["reasoning.encrypted_content"],
    textVerbosity: textVerbosity && has("gpt-5.") && !has("codex") && !has("-chat") ? "low" : undefined,
  })
}

/**
 * `store: false` applies to any model ID, even where the GPT-5 defaults are undefined.
 */
export const openAIDefaultOptions = (modelID: string, switches?: Switches) =>
  mergeProviderOptions({ openai: { store: false } }, gpt5DefaultOptions(modelID, switches))

/**
 * The caller's provider options are merged last and so win over the defaults, key by key: setting
 * `store` leaves the default reasoning effort in place.
 */
export const withOpenAIOptions = <Defaults extends RouteDefaults>(
  modelID: string,
  defaults: Defaults,
  switches?: Switches,
): Defaults => ({
  ...defaults,
  providerOptions: mergeProviderOptions(openAIDefaultOptions(modelID, switches), defaults.providerOptions),
})

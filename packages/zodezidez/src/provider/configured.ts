// Lays a provider of the configuration over the one that the catalogue knows, value by value. What neither says gets a
// default, so that a name and an address are enough for a provider of the user's own.
import type * as ModelFeed from "@zodezidez/core/model-feed/record"
import { mergeDeep } from "@zodezidez/core/util/merge"
import { wantsThoughts } from "@zodezidez/core/util/wants-thoughts"
import type * as Configuration from "@zodezidez/core/v1/config/provider"
import * as ModelV2 from "@zodezidez/schema/model"
import * as ProviderV2 from "@zodezidez/schema/provider"
import { isPackageName } from "./catalogue.ts"
import type { Info, Modality, Model, ProviderInterleaved, ProviderModalities } from "./record.ts"
import * as ProviderTransform from "./transform.ts"

type Variants = NonNullable<Model["variants"]>

/**
 * Known models that the configuration doesn't name stay as they are; named ones are replaced or
 * added under their key. Provider options are merged, but a configured `env` replaces the known
 * list as a whole.
 */
export const configuredProvider = (
  id: string,
  config: Configuration.Info,
  known: Info | undefined,
  feed: ModelFeed.Provider | undefined,
): Info => {
  const models = new Map(Object.entries(known?.models ?? {}))
  for (const [name, model] of Object.entries(config.models ?? {})) {
    // The id is looked up before the key, so an alias starts from the model it points to. The map
    // is filled during the loop: an alias listed after a configured gpt-5 builds on the configured
    // record, one listed before it on the known record.
    const existing = models.get(model.id ?? name)
    models.set(name, configuredModel(id, name, model, { config, existing, feed }))
  }
  return {
    id: ProviderV2.ID.make(id),
    name: config.name ?? known?.name ?? id,
    env: [...(config.env ?? known?.env ?? [])],
    options: mergeDeep(known?.options ?? {}, config.options ?? {}),
    source: "config",
    models: Object.fromEntries(models),
  }
}

interface Sources {
  readonly config: Configuration.Info
  readonly existing: Model | undefined
  readonly feed: ModelFeed.Provider | undefined
}

/**
 * Most values come from the model's settings, then from the existing record, then from a default.
 * The chain uses `??`, so a false, 0 or empty string that the user has set holds and doesn't fall
 * through.
 */
const configuredModel = (
  providerID: string,
  key: string,
  model: Configuration.Model,
  { config, existing, feed }: Sources,
): Model => {
  const { capabilities } = existing ?? {}
  const listed = feed?.npm && isPackageName(feed.npm) ? feed.npm : undefined
  const api = {
    ...existing?.api,
    id: model.id ?? existing?.api.id ?? key,
    npm: model.provider?.npm ?? config.npm ?? existing?.api.npm ?? listed ?? "@ai-sdk/openai-compatible",
    url: model.provider?.api ?? config.api ?? existing?.api.url ?? feed?.api ?? "",
  }
  // Without this an alias would bear the name of the model it points to, and a list would show two
  // alike. A `name` in the settings still comes first.
  const isAlias = model.id !== undefined && model.id !== key
  const result: Model = {
    id: ModelV2.ID.make(key),
    providerID: ProviderV2.ID.make(providerID),
    api,
    name: model.name ?? (isAlias ? key : (existing?.name ?? key)),
    status: model.status ?? existing?.status ?? "active",
    capabilities: {
      temperature: model.temperature ?? capabilities?.temperature ?? false,
      reasoning: model.reasoning ?? capabilities?.reasoning ?? false,
      attachment: model.attachment ?? capabilities?.attachment ?? false,
      toolcall: model.tool_call ?? capabilities?.toolcall ?? true,
      input: modalities(model.modalities?.input, capabilities?.input),
      output: modalities(model.modalities?.output, capabilities?.output),
      interleaved: interleaved(model, existing, api),
    },
    cost: {
      input: model.cost?.input ?? existing?.cost.input ?? 0,
      output: model.cost?.output ?? existing?.cost.output ?? 0,
      cache: {
        read: model.cost?.cache_read ?? existing?.cost.cache.read ?? 0,
        write: model.cost?.cache_write ?? existing?.cost.cache.write ?? 0,
      },
    },
    options: mergeDeep(existing?.options ?? {}, model.options ?? {}),
    headers: mergeDeep(existing?.headers ?? {}, model.headers ?? {}),
    limit: {
      context: model.limit?.context ?? existing?.limit.context ?? 0,
      input: model.limit?.input ?? existing?.limit.input,
      output: model.limit?.output ?? existing?.limit.output ?? 0,
    },
    family: model.family ?? existing?.family ?? "",
    release_date: model.release_date ?? existing?.release_date ?? "",
  }
  // Variants hold options meant for one SDK package. When the settings switch the package, the
  // existing ones no longer fit and new ones are derived from the finished record, which is why
  // `result` is built before them.
  const inherited = existing?.api.npm === api.npm ? existing.variants : undefined
  return { ...result, variants: withConfiguredVariants(inherited ?? ProviderTransform.variants(result), model) }
}

/**
 * A configured list is complete: `["image"]` turns text off even if the known model reads text.
 * Without a list the known flags hold, and with neither the model handles text only.
 */
const modalities = (
  listed: ReadonlyArray<Modality> | undefined,
  known: ProviderModalities | undefined,
): ProviderModalities => {
  const flag = (name: Modality) => (listed ? listed.includes(name) : (known?.[name] ?? name === "text"))
  return { text: flag("text"), audio: flag("audio"), image: flag("image"), video: flag("video"), pdf: flag("pdf") }
}

/**
 * A known model's value is final, even when it is false. The guess from the id is left to models
 * that no record describes, and only under the OpenAI-compatible package; otherwise the result is
 * false.
 */
const interleaved = (
  { interleaved }: Configuration.Model,
  existing: Model | undefined,
  { npm, id }: Model["api"],
): ProviderInterleaved => {
  // An explicit false must count as an answer here, so the test is for undefined and not for
  // truth.
  if (interleaved !== undefined) return typeof interleaved === "string" ? { field: interleaved } : interleaved
  if (existing) return existing.capabilities.interleaved
  return npm === "@ai-sdk/openai-compatible" && wantsThoughts(id) && { field: "reasoning_content" }
}

/**
 * Settings are merged into the known variants by name before the filter runs, so `low: { disabled:
 * true }` removes a known `low`, and `high: { x: 1 }` adds to the known `high`. The `disabled` key
 * is taken out of those that remain, as it is no option for a request.
 */
export const withConfiguredVariants = (known: Variants, { variants }: Configuration.Model): Variants =>
  Object.fromEntries(
    Object.entries<Variants[string]>(mergeDeep(known, variants ?? {}))
      .filter(([, { disabled }]) => disabled !== true)
      .map(([name, { disabled: _, ...options }]) => [name, options]),
  )

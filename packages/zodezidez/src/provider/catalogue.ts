// Turns a provider of the model catalogue into the registry's records. Other request modes of a model become models of
// their own.
import type * as ModelFeed from "@zodezidez/core/model-feed/record"
import { isPlainObject, mergeDeep } from "@zodezidez/core/util/merge"
import * as ModelV2 from "@zodezidez/schema/model"
import * as ProviderV2 from "@zodezidez/schema/provider"
import type { Info, Model, ProviderCost, ProviderModalities } from "./record.ts"
import type { CallOptions } from "./transform/call-options.ts"
import * as ProviderTransform from "./transform.ts"

/** An entry that can't be read: a provider, or one of its models. */
export interface Unreadable {
  readonly provider: string
  readonly model?: string
  readonly cause: unknown
}

type Catalogue = Readonly<Record<string, ModelFeed.Provider>>

/** Keeps the result for each catalogue: it has thousands of models, stays the same for long, and every project asks. */
export const once = <A>(convert: (feed: Catalogue) => A) => {
  const results = new WeakMap<Catalogue, A>()
  return (feed: Catalogue): A => {
    const result = results.get(feed) ?? convert(feed)
    results.set(feed, result)
    return result
  }
}

/**
 * Nobody has checked the catalogue, so what can't be read is left out and told apart. All projects share the records:
 * copy what you change.
 */
export const convertCatalogue = once((feed) => {
  const providers: Array<[string, Info]> = []
  const unreadable: Array<Unreadable> = []
  for (const [key, entry] of Object.entries(feed)) {
    try {
      providers.push([key, convertProvider(entry, (model, cause) => unreadable.push({ provider: key, model, cause }))])
    } catch (cause) {
      unreadable.push({ provider: key, cause })
    }
  }
  return { providers: Object.fromEntries(providers), unreadable }
})

export const fromModelFeedProvider = (feed: ModelFeed.Provider): Info => convertProvider(feed, () => {})

const convertProvider = (feed: ModelFeed.Provider, leaveOut: (model: string, cause: unknown) => void): Info => {
  const models: Array<[string, Model]> = []
  const add = (id: string, convert: () => Model) => {
    try {
      models.push([id, convert()])
    } catch (cause) {
      leaveOut(id, cause)
    }
  }
  const entries = Object.entries(feed.models)
  for (const [key, model] of entries) add(key, () => fromModelFeedModel(feed, model))
  for (const [, model] of entries) {
    for (const [name, mode] of Object.entries(model?.experimental?.modes ?? {})) {
      const id = `${model.id}-${name}`
      add(id, () => modeModel(fromModelFeedModel(feed, model), id, name, mode))
    }
  }
  return {
    id: ProviderV2.ID.make(feed.id),
    source: "custom",
    name: feed.name,
    env: [...(feed.env ?? [])],
    options: {},
    models: Object.fromEntries(models),
  }
}

export const fromModelFeedModel = (provider: ModelFeed.Provider, feed: ModelFeed.Model): Model => {
  const { interleaved = false } = feed
  const model: Model = {
    id: ModelV2.ID.make(feed.id),
    providerID: ProviderV2.ID.make(provider.id),
    api: {
      id: feed.id,
      url: feed.provider?.api ?? provider.api ?? "",
      npm: packageName(feed.provider?.npm ?? provider.npm ?? "@ai-sdk/openai-compatible"),
    },
    name: feed.name,
    family: feed.family,
    capabilities: {
      temperature: feed.temperature ?? false,
      reasoning: feed.reasoning ?? false,
      attachment: feed.attachment ?? false,
      toolcall: feed.tool_call ?? true,
      input: modalities(feed.modalities?.input),
      output: modalities(feed.modalities?.output),
      interleaved: typeof interleaved === "string" ? { field: interleaved } : interleaved,
    },
    cost: cost(feed.cost),
    limit: { context: feed.limit.context, input: feed.limit.input, output: feed.limit.output },
    status: feed.status ?? "active",
    options: {},
    headers: {},
    release_date: feed.release_date ?? "",
  }
  return { ...model, variants: ProviderTransform.reasoningVariants(feed, model) ?? ProviderTransform.variants(model) }
}

/**
 * The catalogue comes from outside: it may name a package, but no file or address to load code from. Two words with a
 * slash between them would mean a repository.
 */
export const isPackageName = (name: string) => /^(?:[\w-][\w.-]*|@[\w.-]+\/[\w-][\w.-]*(?:\/[\w-]+)?)$/.test(name)

const packageName = (name: string) => {
  if (isPackageName(name)) return name
  throw new Error(`not the name of a package: ${name}`)
}

const modalities = (names: ReadonlyArray<string> = []): ProviderModalities => ({
  text: names.includes("text"),
  audio: names.includes("audio"),
  image: names.includes("image"),
  video: names.includes("video"),
  pdf: names.includes("pdf"),
})

const prices = (feed: Partial<ModelFeed.Cost>) => ({
  input: feed.input ?? 0,
  output: feed.output ?? 0,
  cache: { read: feed.cache_read ?? 0, write: feed.cache_write ?? 0 },
})

export const cost = (feed: Partial<ModelFeed.Cost> = {}): ProviderCost => ({
  ...prices(feed),
  ...(feed.tiers && { tiers: feed.tiers.map((tier) => ({ ...prices(tier), tier: tier.tier })) }),
  ...(feed.context_over_200k && { experimentalOver200K: prices(feed.context_over_200k) }),
})

/** Requests name the base model; only its options, headers and prices differ. */
const modeModel = (base: Model, id: string, name: string, mode: ModelFeed.Mode): Model => ({
  ...base,
  id: ModelV2.ID.make(id),
  name: `${base.name} ${name.charAt(0).toUpperCase()}${name.slice(1)}`,
  cost: mode.cost ? mergeDeep(base.cost, cost(mode.cost)) : base.cost,
  options: modeOptions(base, mode.provider?.body),
  headers: { ...(mode.provider?.headers ?? base.headers) },
})

/** The catalogue gives fields of a request body; the SDK packages know them under names in camel case. */
export const modeOptions = (model: Model, body?: Readonly<Record<string, unknown>>): CallOptions => {
  if (!body) return model.options
  const options = Object.fromEntries(Object.entries(body).map(([name, value]) => [camelCase(name), value]))
  const { reasoning, ...others } = options
  return model.api.npm === "@ai-sdk/openai" && isPlainObject(reasoning) && typeof reasoning.mode === "string"
    ? { ...others, reasoningMode: reasoning.mode }
    : options
}

const camelCase = (name: string) => name.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase())

// Builds the registry of one project instance: which providers and models exist and can be used. The catalogue, the
// plugins, the configuration, the environment and the stored credentials have their say one after the other.
import type { Catalogue } from "@zodezidez/core/model-feed"
import type { LanguageModel, SDK } from "@zodezidez/core/provider/sdk/object"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { isPlainObject, mergeDeep, own } from "@zodezidez/core/util/merge"
import type { Hooks } from "@zodezidez-ai/plugin"
import { Effect } from "effect"
import type * as Auth from "../auth/index.ts"
import type * as Config from "../config/config.ts"
import * as EffectBridge from "../effect/bridge.ts"
import type { Variables } from "../env/index.ts"
import { convertCatalogue } from "./catalogue.ts"
import { configuredProvider, withConfiguredVariants } from "./configured.ts"
import type * as Loader from "./loader/loader.ts"
import { custom } from "./loader/table.ts"
import { type Info, toPublicInfo } from "./record.ts"
import * as ProviderTransform from "./transform.ts"

export interface Registry {
  readonly providers: Readonly<Record<string, Info>>
  /** All that the catalogue knows, also what can't be used. */
  readonly catalog: Readonly<Record<string, Info>>
  /** What the custom loaders said of the providers that are in use. */
  readonly loaded: ReadonlyMap<string, Loader.Result>
  /** Language models by "provider/model" (and chat, where each has its own), and SDK objects by what they were made of. */
  readonly models: Map<string, LanguageModel>
  readonly sdk: Map<string, SDK>
}

export interface Sources {
  readonly config: Config.Info
  readonly directory: string
  readonly feed: Catalogue
  readonly env: Variables
  readonly auth: Pick<Auth.Interface, "all" | "get">
  readonly plugins: ReadonlyArray<Hooks>
  readonly experimentalModels: boolean
}

/** Calls code that is not the registry's own. What it would have added is missing when it fails; the rest goes on. */
const attempt = <A>(failure: string, providerID: string, run: () => A | PromiseLike<A>) =>
  EffectBridge.fromPromise(run).pipe(
    Effect.catchDefect((error) =>
      Effect.as(Effect.logError(failure, { providerID, error: errorMessage(error) }), undefined),
    ),
  )

export const build = Effect.fn("Provider.build")(function* (sources: Sources) {
  const { config, directory, feed, env, auth, plugins, experimentalModels } = sources
  const { providers: catalog, unreadable } = convertCatalogue(feed)
  for (const { provider: providerID, model, cause } of unreadable) {
    yield* Effect.logWarning("left out of the model catalogue", { providerID, model, error: errorMessage(cause) })
  }

  const configured = new Map(Object.entries(config.provider ?? {}))
  const disabled = new Set(config.disabled_providers)
  const enabled = config.enabled_providers && new Set(config.enabled_providers)
  const credentials = new Map(Object.entries(yield* auth.all()))

  /** What a provider would be if it were in use; plugins and loaders may change it. Few of the catalogue's are copied. */
  const candidates = new Map<string, Info>()
  const candidate = (id: string) => {
    if (!candidates.has(id) && Object.hasOwn(catalog, id)) candidates.set(id, toPublicInfo(catalog[id]!))
    return candidates.get(id)
  }
  const registry = new Map<string, Info>()
  const merge = (id: string, patch: Partial<Info>) => {
    const known = registry.get(id) ?? candidate(id)
    if (known) registry.set(id, mergeDeep(known, patch))
  }
  const add = (id: string, options: Info["options"]) =>
    merge(id, registry.has(id) ? { options } : { source: "custom", options })

  for (const { provider: hook } of plugins) {
    const provider = hook && candidate(hook.id)
    if (!hook?.models || !provider || disabled.has(hook.id)) continue
    const context = { auth: credentials.get(hook.id) }
    const changed = yield* attempt("plugin models hook failed", hook.id, async () =>
      withModels(provider, await hook.models?.(toPublicInfo(provider), context)),
    )
    if (!changed) continue
    candidates.set(hook.id, changed.provider)
    if (changed.incomplete.length === 0) continue
    yield* Effect.logWarning("models of a plugin are incomplete", { providerID: hook.id, models: changed.incomplete })
  }

  for (const [id, provider] of configured) {
    candidates.set(id, configuredProvider(id, provider, candidate(id), own(feed, id)))
  }

  for (const id of new Set([...Object.keys(catalog), ...configured.keys()])) {
    const { env: names } = candidates.get(id) ?? catalog[id]!
    const found = !disabled.has(id) && names.map((name) => env[name]).find(Boolean)
    if (!found) continue
    // Of several variables the SDK package knows which is which.
    merge(id, { source: "env", ...(names.length === 1 && { key: found }) })
  }
  for (const [id, credential] of credentials) {
    if (disabled.has(id) || credential.type !== "api") continue
    merge(id, { source: "api", key: credential.key })
  }

  const bridge = yield* EffectBridge.make()
  for (const { auth: hook } of plugins) {
    if (!hook?.loader || disabled.has(hook.provider) || !credentials.has(hook.provider)) continue
    const id = hook.provider
    const provider = candidate(id)
    if (!provider) {
      yield* Effect.logWarning("Skipping plugin auth loader for missing provider", { providerID: id })
      continue
    }
    const getAuth = () => bridge.promise(auth.get(id))
    const options = yield* attempt(
      "plugin auth loader failed",
      id,
      async () => (await hook.loader?.(getAuth, toPublicInfo(provider))) ?? {},
    )
    if (isPlainObject(options)) add(id, options)
  }

  const loaded = new Map<string, Loader.Result>()
  for (const [id, load] of custom) {
    const provider = candidate(id)
    if (!provider || disabled.has(id)) continue
    const setup = { config, directory, env, credential: credentials.get(id) }
    const result = yield* attempt("provider loader failed", id, () => load(provider, setup))
    const isKnown = result?.autoload || registry.has(id)
    if (!result || !(isKnown || configured.get(id)?.options?.apiKey)) continue
    loaded.set(id, result)
    if (isKnown) add(id, result.options ?? {})
  }

  for (const [id, { name, env, options }] of configured) {
    // With its only key in the configuration, a provider enters here, and keeps this place among the others.
    const missed = registry.has(id) ? undefined : loaded.get(id)
    if (missed) add(id, missed.options ?? {})
    merge(id, { source: "config", ...(env && { env: [...env] }), ...(name && { name }), ...(options && { options }) })
  }

  const isAllowed = (id: string) => (!enabled || enabled.has(id)) && !disabled.has(id)
  for (const [id, { discoverModels }] of loaded) {
    const models = registry.get(id)?.models
    if (!discoverModels || !models || !isAllowed(id)) continue
    for (const model of (yield* attempt("model discovery failed", id, discoverModels)) ?? []) {
      if (!Object.hasOwn(models, model.id)) models[model.id] = model
    }
  }

  for (const [id, provider] of registry) {
    keepUsableModels(provider, configured.get(id), experimentalModels)
    if (!isAllowed(id) || Object.keys(provider.models).length === 0) registry.delete(id)
  }
  const providers = Object.fromEntries(registry)
  return { providers, catalog, loaded, models: new Map(), sdk: new Map() } satisfies Registry
})

/** The provider with a plugin's models, under the names that it gave them. */
const withModels = (provider: Info, models: Readonly<Record<string, object>> | undefined) => {
  if (!isPlainObject(models)) throw new Error("The hook gave no models")
  const named = Object.entries(models).map(([id, model]) => [id, { ...model, id, providerID: provider.id }])
  const changed = toPublicInfo({ ...provider, models: Object.fromEntries(named) })
  return { provider: changed, incomplete: Object.keys(models).filter((id) => !Object.hasOwn(changed.models, id)) }
}

/** Models that are never offered. */
const unsuited = new Set([
  "openai/gpt-5-chat-latest",
  "github-copilot/gpt-5-chat-latest",
  "openrouter/gpt-5-chat-latest",
  "openrouter/openai/gpt-5-chat",
])

const keepUsableModels = (
  provider: Info,
  config: NonNullable<Config.Info["provider"]>[string] | undefined,
  experimentalModels: boolean,
) => {
  const { models } = provider
  for (const [id, model] of Object.entries(models)) {
    model.api.id ||= model.id || id
    const isUsable =
      !unsuited.has(`${provider.id}/${id}`) &&
      model.status !== "deprecated" &&
      (model.status !== "alpha" || experimentalModels) &&
      !config?.blacklist?.includes(id) &&
      (!config?.whitelist || config.whitelist.includes(id))
    if (!isUsable) {
      delete models[id]
      continue
    }
    model.variants ??= ProviderTransform.variants(model)
    const configured = own(config?.models, id)
    if (configured?.variants) model.variants = withConfiguredVariants(model.variants, configured)
  }
}

// Lays the configured providers and models over those of the feed, and names the default model.
import { Effect } from "effect"
import type * as Catalog from "../../catalog.ts"
import * as Config from "../../config.ts"
import * as Integration from "../../integration.ts"
import * as Model from "../../model.ts"
import { define } from "../../plugin/define.ts"
import * as Provider from "../../provider.ts"
import type { Mutable } from "../../state.ts"
import type * as ConfigProvider from "../provider.ts"

type Providers = ReadonlyArray<readonly [id: string, entry: Mutable<ConfigProvider.Info>]>

/** Copies, because later transforms edit what gets into a draft. */
const providersOf = (entries: ReadonlyArray<Config.Entry>) =>
  structuredClone(Config.all(entries, "providers")).flatMap((providers) => Object.entries(providers)) as Providers

/**
 * Gives a provider an integration of its own only if some entry for it names environment
 * variables. Otherwise an entry can just rename an integration that exists.
 */
const applyIntegrations = (draft: Integration.Draft, providers: Providers) => {
  // Gathered over all entries first: if one document sets only the name of "acme" and a later one
  // its `env`, the name still counts.
  const withVariables = new Set(providers.flatMap(([id, { env }]) => (env ? [id] : [])))
  for (const [id, { name, env }] of providers) {
    const integrationID = Integration.ID.make(id)
    if (!withVariables.has(id) && !draft.get(integrationID)) continue
    draft.update(integrationID, (integration) => {
      integration.name = name ?? integration.name
    })
    if (env) draft.method.update({ integrationID, method: { type: "env", names: env } })
  }
}

const applyModel = (model: Catalog.EditableModel, entry: Mutable<ConfigProvider.Model>) => {
  const { api, request, variants = [], cost, disabled, limit, ...settings } = entry
  Object.assign(model, settings)
  // The API and the limits merge key by key, so an entry that sets only `limit.output` keeps the
  // earlier `limit.context`.
  Object.assign(model.api, api)
  Object.assign(model.limit, limit)
  Provider.overlayRequest(model.request, request)
  if (request?.variant !== undefined) model.request.variant = request.variant
  for (const { id, ...changes } of variants) {
    // An unknown variant is first added empty, so the lookup on the next line finds one in either
    // case.
    if (!model.variants.some((each) => each.id === id)) model.variants.push({ id, headers: {}, body: {} })
    Provider.overlayRequest(model.variants.find((each) => each.id === id)!, changes)
  }
  if (cost) {
    // A configured cost replaces the whole earlier list. A single { input: 3, output: 15 } becomes
    // a list of one, with cache prices of 0 for read and write.
    model.cost = [cost]
      .flat()
      .map(({ cache, ...prices }) => ({ ...prices, cache: { read: cache?.read ?? 0, write: cache?.write ?? 0 } }))
  }
  // `disabled: false` switches a model on that was off, while leaving it out changes nothing.
  if (disabled !== undefined) model.enabled = !disabled
}

const applyCatalog = (draft: Catalog.Draft, entries: ReadonlyArray<Config.Entry>) => {
  const wanted = Config.latest(entries, "model")
  if (wanted !== undefined) {
    const { providerID, modelID } = Model.parse(wanted)
    draft.model.default.set(providerID, modelID)
  }
  for (const [id, { name, api, request, models = {} }] of providersOf(entries)) {
    const providerID = Provider.ID.make(id)
    draft.provider.update(providerID, (provider) => {
      provider.name = name ?? provider.name
      // Unlike the API of a model, that of a provider is replaced as a whole.
      provider.api = api ?? provider.api
      Provider.overlayRequest(provider.request, request)
    })
    for (const [id, entry] of Object.entries(models)) {
      draft.model.update(providerID, Model.ID.make(id), (model) => applyModel(model, entry))
    }
  }
}

export const ConfigProviderPlugin = define({
  id: "config-provider",
  effect: Effect.fnUntraced(function* (host) {
    // The entries are read once, when the plugin starts. `providersOf` is called inside the
    // transforms, so each run edits fresh copies and not these entries.
    const entries = yield* (yield* Config.Service).entries()
    yield* host.integration.transform((draft) => applyIntegrations(draft, providersOf(entries)))
    yield* host.catalog.transform((draft) => applyCatalog(draft, entries))
  }),
})

// Turns the model feed into providers, models and integrations. Nobody has checked the feed, and one odd entry must not
// cost the others: what it leaves out gets an empty value.
import { Effect, Stream } from "effect"
import type * as Catalog from "../catalog.ts"
import * as Event from "../event.ts"
import * as Integration from "../integration.ts"
import * as Model from "../model.ts"
import type { Mode } from "../model-feed/record.ts"
import * as ModelFeed from "../model-feed.ts"
import * as Provider from "../provider.ts"
import { define } from "./define.ts"
import { cost, mergeCost } from "./model-feed/cost.ts"

export { cost, mergeCost }

/**
 * Date.parse gives NaN for a missing or malformed date, and since NaN is falsy the result is 0. A
 * valid "1970-01-01" gives 0 as well, so 0 can't be told from unknown.
 */
export const released = (date: string) => Date.parse(date) || 0

/**
 * Only the first letter of the mode changes: a model named "Nova" with the mode "fast" becomes
 * "Nova Fast".
 */
export const modeName = ({ name }: ModelFeed.Model, mode: string) =>
  `${name} ${mode.charAt(0).toUpperCase()}${mode.slice(1)}`

/** What sets a mode apart from its model. */
interface Differences {
  readonly name?: string
  readonly cost?: Array<Model.Cost>
  readonly request?: Mode["provider"]
}

/**
 * Serves both the model itself, where mode stays empty, and each of its modes, where the
 * differences win over what the feed gives for the model.
 */
export const applyModel = (model: Catalog.EditableModel, given: ModelFeed.Model, mode: Differences = {}) => {
  const { provider, modalities, limit } = given
  const id = Model.ID.make(given.id)
  model.name = mode.name ?? given.name ?? id
  model.family = given.family as Model.Family | undefined
  // The API gets the id of the feed even for a mode: the catalogue may list "m-fast", but requests
  // still ask for "m". A package named here belongs to this model alone, apart from the one that
  // addProvider sets for the whole provider.
  model.api = provider?.npm
    ? { id, type: "aisdk", package: provider.npm, url: provider.api }
    : { id, type: "native", url: provider?.api, settings: {} }
  model.capabilities = {
    tools: given.tool_call ?? false,
    input: [...(modalities?.input ?? [])],
    output: [...(modalities?.output ?? [])],
  }
  model.variants = []
  model.time.released = released(given.release_date)
  model.cost = mode.cost ?? cost(given.cost)
  model.status = given.status ?? "active"
  model.enabled = true
  // A missing context or output limit becomes 0, while a missing input limit stays undefined.
  model.limit = { context: limit?.context ?? 0, input: limit?.input, output: limit?.output ?? 0 }
  if (mode.request) Provider.overlayRequest(model.request, mode.request)
}

const addProvider = (draft: Catalog.Draft, { id, name, npm, api: url, models }: ModelFeed.Provider) => {
  const providerID = Provider.ID.make(id)
  draft.provider.update(providerID, (provider) => {
    provider.name = name ?? id
    provider.api = npm ? { type: "aisdk", package: npm, url } : { type: "native", url, settings: {} }
  })
  for (const given of Object.values(models)) {
    // Skips null entries and those without a string id before applyModel reads them, so the
    // provider's other models still get in.
    if (typeof given?.id !== "string") continue
    const update = (id: string, mode?: Differences) =>
      draft.model.update(providerID, Model.ID.make(id), (model) => applyModel(model, given, mode))
    update(given.id)
    // Each mode becomes a model of its own beside the plain one: "m" with a mode "fast" also
    // yields "m-fast", with its own name, prices and request.
    for (const [key, mode] of Object.entries(given.experimental?.modes ?? {})) {
      // Tiers that the mode doesn't price keep the model's prices; a mode without a cost takes
      // over the whole list.
      const prices = mergeCost(cost(given.cost), mode.cost)
      update(`${given.id}-${key}`, { name: modeName(given, key), cost: prices, request: mode.provider })
    }
  }
}

const addIntegration = (draft: Integration.Draft, { id, name, env }: ModelFeed.Provider) => {
  // Without the name of a variable for the key, the provider is still in the catalogue but gets no
  // integration.
  if (!env?.length) return
  const integrationID = Integration.ID.make(id)
  draft.update(integrationID, (integration) => {
    integration.name = name ?? id
  })
  draft.method.update({ integrationID, method: { type: "key" } })
  draft.method.update({ integrationID, method: { type: "env", names: [...env] } })
}

export const ModelFeedPlugin = define({
  id: "model-feed",
  effect: Effect.fnUntraced(function* (host) {
    const feed = yield* ModelFeed.Service
    const events = yield* Event.Service
    // Asks the feed anew on each call, so a rebuild after a refresh works with the new entries.
    const providers = () => Effect.map(feed.get(), (catalogue) => Object.values(catalogue))
    yield* host.integration.transform(
      Effect.fnUntraced(function* (draft) {
        for (const provider of yield* providers()) addIntegration(draft, provider)
      }),
    )
    yield* host.catalog.transform(
      Effect.fnUntraced(function* (draft) {
        for (const provider of yield* providers()) {
          // There are thousands of models, and the request that booted the location is waiting for its turn.
          yield* Effect.yieldNow
          addProvider(draft, provider)
        }
      }),
    )

    // Each registry catches its own defect. A failed rebuild of the integrations doesn't hold up
    // the catalogue, nor does it end the subscription below, which must outlive it for later
    // refreshes.
    const reload = Effect.forEach([host.integration, host.catalog], (registry) =>
      Effect.catchDefect(registry.reload(), (error) => Effect.logError("failed to apply the model feed", { error })),
    )
    // The subscription runs in the background for as long as the plugin's scope is open. Rebuilds
    // run one after another, as the stream waits for each.
    yield* events.subscribe(ModelFeed.Refreshed).pipe(
      Stream.runForEach(() => reload),
      Effect.forkScoped({ startImmediately: true }),
    )
  }),
})

// What makes the catalogue's entries usable: which provider can be reached, what a model inherits, which one is small.
import type * as Integration from "@zodezidez/schema/integration"
import * as Model from "@zodezidez/schema/model"
import type * as Provider from "@zodezidez/schema/provider"

/**
 * The order matters: a disabled provider stays out even with a key, and a key makes a connection
 * needless.
 */
export const isAvailable = (provider: Provider.Info, integrations: ReadonlyMap<string, Integration.Info>) => {
  if (provider.disabled) return false
  if (typeof provider.request.body.apiKey === "string") return true
  const integration = integrations.get(provider.integrationID ?? provider.id)
  // An unknown integration rules a provider out only if the provider names it. One that names none
  // needs no connection.
  return integration ? integration.connections.length > 0 : provider.integrationID === undefined
}

/**
 * A native model takes the provider's API whole or not at all; one address or setting of its own
 * is enough to keep its own. Two aisdk APIs are merged, with the model's package and settings
 * winning.
 */
const inheritApi = (own: Model.Api, inherited: Provider.Api): Model.Api => {
  if (own.type === "native") {
    return !own.url && Object.keys(own.settings).length === 0 ? { id: own.id, ...inherited } : own
  }
  if (inherited.type !== "aisdk") return own
  return { ...own, url: own.url || inherited.url, settings: { ...inherited.settings, ...own.settings } }
}

/** A model with what it inherits from its provider. */
export const project = (model: Model.Info, { api, request }: Provider.Info): Model.Info => ({
  ...model,
  api: inheritApi(model.api, api),
  request: {
    ...model.request,
    headers: { ...request.headers, ...model.request.headers },
    body: { ...request.body, ...model.request.body },
  },
})

/**
 * The word boundaries keep "gemini" from counting as "mini". It knows lower case only, so the text
 * has to be lowered first.
 */
export const SMALL_MODEL_RE = /\b(nano|flash|lite|mini|haiku|small|fast)\b/

const month = 1000 * 60 * 60 * 24 * 30
const gatewayModel = Model.ID.make("gpt-5-nano")

const isInUse = ({ enabled, status }: Model.Info) => enabled && status === "active"
const hasText = (modalities: ReadonlyArray<string>) => modalities.some((each) => each.startsWith("text"))

/** For cheap side tasks: by price above all, then by age. */
export const smallModel = (providerID: string, models: ReadonlyMap<Model.ID, Model.Info>, now: number) => {
  if (providerID === "azure" || providerID === "azure-cognitive-services") return undefined
  // This model is taken even if it is free or old, since the filters on price and age come later.
  const usual = providerID === "zodezidez" ? models.get(gatewayModel) : undefined
  if (usual && isInUse(usual)) return usual

  // A model without a price counts as 999, so it isn't dropped as a free one is, but ranks as
  // expensive.
  const candidates = [...models.values()]
    .filter((model) => isInUse(model) && hasText(model.capabilities.input) && hasText(model.capabilities.output))
    .map((model) => ({
      model,
      cost: model.cost[0] ? model.cost[0].input + model.cost[0].output : 999,
      age: (now - model.time.released) / month,
      small: SMALL_MODEL_RE.test(`${model.id} ${model.family ?? ""} ${model.name}`.toLowerCase()),
    }))
    .filter(({ cost, age }) => cost > 0 && age <= 18)
  // Once one name looks small, the others are out, however cheap.
  const group = candidates.some(({ small }) => small) ? candidates.filter(({ small }) => small) : candidates
  // The floor of 0.01 prevents a division by zero when all ages are 0.
  const maxCost = Math.max(0.01, ...group.map(({ cost }) => cost))
  const maxAge = Math.max(0.01, ...group.map(({ age }) => age))
  // The lowest score wins. Cost 1 at 10 months gives 0.4 + 0.2 = 0.6, cost 2 at 1 month 0.8 + 0.02
  // = 0.82, so the cheaper one is taken.
  const score = ({ cost, age }: (typeof group)[number]) => (cost / maxCost) * 0.8 + (age / maxAge) * 0.2
  return group.sort((a, b) => score(a) - score(b))[0]?.model
}

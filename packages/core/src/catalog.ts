// The model providers of a location and their models. Plugins fill the registry; policies take providers out of it.
import { Event as Events } from "@zodezidez/schema/catalog"
import type * as Model from "@zodezidez/schema/model"
import type * as Provider from "@zodezidez/schema/provider"
import { Clock, Context, Effect, Layer } from "effect"
import { type Draft, draft, type Value } from "./catalog/draft.ts"
import { isAvailable, project, smallModel } from "./catalog/rules.ts"
import { makeLocationNode } from "./effect/app-node.ts"
import * as Event from "./event.ts"
import * as Integration from "./integration.ts"
import * as Policy from "./policy.ts"
import * as State from "./state.ts"

export { Event } from "@zodezidez/schema/catalog"
export type { Draft, EditableModel, EditableProvider } from "./catalog/draft.ts"
export { SMALL_MODEL_RE } from "./catalog/rules.ts"

/**
 * `finalize` passes the same name as a literal to `policy.evaluate`, so a renamed action has to
 * change in both places.
 */
export const PolicyActions = ["provider.use"] as const

export interface Interface extends State.Registry<Draft> {
  readonly provider: {
    readonly get: (id: Provider.ID) => Effect.Effect<Provider.Info | undefined>
    readonly all: () => Effect.Effect<ReadonlyArray<Provider.Info>>
    /** Those that are connected, or need no connection. */
    readonly available: () => Effect.Effect<ReadonlyArray<Provider.Info>>
  }
  /** Models come with what they inherit from their provider; lists begin with the newest. */
  readonly model: {
    /**
     * Finds disabled models and those of unreachable providers too; undefined when either id is
     * unknown.
     */
    readonly get: (providerID: Provider.ID, id: Model.ID) => Effect.Effect<Model.Info | undefined>
    readonly all: () => Effect.Effect<ReadonlyArray<Model.Info>>
    /** The enabled models of the available providers. */
    readonly available: () => Effect.Effect<ReadonlyArray<Model.Info>>
    /** The configured one if it is available, else the newest that is. */
    readonly default: () => Effect.Effect<Model.Info | undefined>
    /**
     * Doesn't ask whether the provider can be reached, and gives nothing when no model of it
     * qualifies.
     */
    readonly small: (providerID: Provider.ID) => Effect.Effect<Model.Info | undefined>
  }
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/Catalog") {}

/**
 * Follows the order of the map, which is the order in which providers were first added.
 */
const providersOf = ({ providers }: Value) => Array.from(providers.values(), ({ provider }): Provider.Info => provider)

/** There are thousands of models, and a value never changes once it is committed. */
const listed = new WeakMap<Value, ReadonlyArray<Model.Info>>()

/**
 * Projects each model onto its provider once per value and keeps the result under that value's
 * identity. A value altered in place after the first call would still give the old list. Callers
 * share one array, so they have to filter or copy it, not sort or change it.
 */
const modelsOf = (value: Value) => {
  const models =
    listed.get(value) ??
    [...value.providers.values()]
      .flatMap(({ provider, models }) => Array.from(models.values(), (model) => project(model, provider)))
      .sort((a, b) => b.time.released - a.time.released)
  listed.set(value, models)
  return models
}

const make = Effect.gen(function* () {
  const events = yield* Event.Service
  const policy = yield* Policy.Service
  const integration = yield* Integration.Service

  // Drops denied providers from the draft before the change is announced. The models go with them,
  // as they live in the provider's record. Without any policy statement the loop runs over an
  // empty array and nothing is evaluated.
  const finalize = Effect.fn("CatalogV2.finalize")(function* (draft: Draft) {
    for (const { provider } of policy.hasStatements() ? draft.provider.list() : []) {
      // `list` gives a copy of the records, so removing one here doesn't disturb the loop.
      if ((yield* policy.evaluate("provider.use", provider.id, "allow")) === "deny") draft.provider.remove(provider.id)
    }
    yield* events.publish(Events.Updated, {})
  })
  const store = State.create<Value, Draft>({ initial: () => ({ providers: new Map() }), draft, finalize })

  // Integrations are listed at each call and the answer isn't cached with the value, because a
  // provider's availability also depends on connections, which the value doesn't hold.
  const availableProviders = Effect.fnUntraced(function* (value: Value) {
    const integrations = new Map((yield* integration.list()).map((each) => [each.id, each]))
    return providersOf(value).filter((provider) => isAvailable(provider, integrations))
  })

  // Filtering keeps the order of `modelsOf`, newest first. `default` relies on that when it takes
  // the first one.
  const availableModels = Effect.fnUntraced(function* (value: Value) {
    const providers = new Set((yield* availableProviders(value)).map(({ id }) => id))
    return modelsOf(value).filter(({ enabled, providerID }) => enabled && providers.has(providerID))
  })

  const recordOf = (id: Provider.ID) => Effect.map(store.read, ({ providers }) => providers.get(id))

  return Service.of({
    ...State.registry(store),
    provider: {
      get: Effect.fn("CatalogV2.provider.get")((id) => Effect.map(recordOf(id), (record) => record?.provider)),
      all: Effect.fn("CatalogV2.provider.all")(() => Effect.map(store.read, providersOf)),
      available: Effect.fn("CatalogV2.provider.available")(() => Effect.flatMap(store.read, availableProviders)),
    },
    model: {
      get: Effect.fn("CatalogV2.model.get")(function* (providerID, id) {
        const record = yield* recordOf(providerID)
        const model = record?.models.get(id)
        // Projects just the one model asked for, without building the whole sorted list.
        return record && model && project(model, record.provider)
      }),
      all: Effect.fn("CatalogV2.model.all")(() => Effect.map(store.read, modelsOf)),
      available: Effect.fn("CatalogV2.model.available")(() => Effect.flatMap(store.read, availableModels)),
      default: Effect.fn("CatalogV2.model.default")(function* () {
        // The list and the configured default come from the same value, so a change committed in
        // between can't mix two states.
        const value = yield* store.read
        const models = yield* availableModels(value)
        const wanted = value.default
        // Both ids are compared, since two providers may offer a model of the same id. If the
        // default is p/m and m is disabled, m isn't in the list and the newest available model is
        // given; an empty list gives undefined.
        return (
          models.find(({ id, providerID }) => providerID === wanted?.providerID && id === wanted.modelID) ?? models[0]
        )
      }),
      small: Effect.fn("CatalogV2.model.small")(function* (providerID) {
        const record = yield* recordOf(providerID)
        // The choice is made on the models as stored. Projection changes only `api` and `request`,
        // which `smallModel` doesn't read, so it can wait until one is chosen.
        const model = record && smallModel(providerID, record.models, yield* Clock.currentTimeMillis)
        return record && model && project(model, record.provider)
      }),
    },
  })
})

export const layer = Layer.effect(Service, make)
/**
 * Names the three services that `make` takes from its context.
 */
export const node = makeLocationNode({ service: Service, layer, deps: [Event.node, Policy.node, Integration.node] })

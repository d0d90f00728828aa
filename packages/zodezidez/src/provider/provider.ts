// The provider registry: which language models the current project instance can use, and how to call them.
import { join } from "node:path"
import { NoSuchModelError } from "@ai-sdk/provider"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Global from "@zodezidez/core/global"
import { parse as parseModel } from "@zodezidez/core/model"
import * as ModelFeed from "@zodezidez/core/model-feed"
import type { LanguageModel } from "@zodezidez/core/provider/sdk/object"
import { isPlainObject, own } from "@zodezidez/core/util/merge"
import * as ModelV2 from "@zodezidez/schema/model"
import type * as ProviderV2 from "@zodezidez/schema/provider"
import { Context, Effect, Layer, Schema } from "effect"
import * as Auth from "../auth/index.ts"
import * as Config from "../config/config.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as Env from "../env/index.ts"
import * as Plugin from "../plugin/index.ts"
import { modelNotFound, ProviderModelNotFoundError } from "./model-not-found.ts"
import { sort } from "./preference.ts"
import { type Info, isWorkflowModel, type Model, toPublicInfo } from "./record.ts"
import * as Registry from "./registry.ts"
import { resolveSDK } from "./sdk/resolve.ts"
import { smallModel } from "./select.ts"

export { parse as parseModel } from "@zodezidez/core/model"
export { ResponseStreamError } from "@zodezidez/core/provider/response-stream-error"
export type { LanguageModel } from "@zodezidez/core/provider/sdk/object"
export { ProviderModelNotFoundError } from "./model-not-found.ts"
export { defaultModelIDs, sort } from "./preference.ts"
export { ConfigProvidersResult, Info, isWorkflowModel, ListResult, Model, toPublicInfo } from "./record.ts"
export { HeaderTimeoutError } from "./sdk/request.ts"
export { ProviderInitError } from "./sdk/resolve.ts"

export class ProviderNoProvidersError extends Schema.TaggedError<ProviderNoProvidersError>()(
  "ProviderNoProvidersError",
  {},
) {
  override get message() {
    return "No providers are available"
  }
}

export class ProviderNoModelsError extends Schema.TaggedError<ProviderNoModelsError>()("ProviderNoModelsError", {
  providerID: Schema.String,
}) {
  override get message() {
    return `No models are available for provider: ${this.providerID}`
  }
}

export interface ModelRef {
  readonly providerID: ProviderV2.ID
  readonly modelID: ModelV2.ID
}

/** Every operation is about the current instance, whose registry the first one builds. */
export interface Interface {
  /** The usable providers by id, in the order in which one is preferred. */
  readonly list: () => Effect.Effect<Readonly<Record<string, Info>>>
  readonly getProvider: (providerID: string) => Effect.Effect<Info | undefined>
  readonly getModel: (providerID: string, modelID: string) => Effect.Effect<Model, ProviderModelNotFoundError>
  /**
   * The model as the SDK calls it. An SDK object that can't be made ends the operation as a defect. A workflow model
   * holds the state of its chat: each chat has its own, and a call that names none gets a new one.
   */
  readonly getLanguage: (model: Model, chat?: string) => Effect.Effect<LanguageModel, ProviderModelNotFoundError>
  /** The first model whose id holds one of the texts; earlier texts go first. */
  readonly closest: (providerID: string, queries: ReadonlyArray<string>) => Effect.Effect<ModelRef | undefined>
  /** A quick model for side tasks; nothing when the provider has none. */
  readonly getSmallModel: (providerID: string) => Effect.Effect<Model | undefined>
  /** The model for those who have not chosen one. */
  readonly defaultModel: () => Effect.Effect<ModelRef, ProviderNoProvidersError | ProviderNoModelsError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Provider") {}

/** Runs asynchronous code. A rejection that `refine` knows is the operation's failure, any other a defect. */
export const refineRejection = <A, E>(run: () => Promise<A>, refine: (rejection: unknown) => E | undefined) =>
  Effect.tryPromise({ try: run, catch: (rejection) => rejection }).pipe(
    Effect.catch((rejection) => {
      const refined = refine(rejection)
      return refined === undefined ? Effect.die(rejection) : Effect.fail(refined)
    }),
  )

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const config = yield* Config.Service
  const auth = yield* Auth.Service
  const environment = yield* Env.Service
  const plugin = yield* Plugin.Service
  const feed = yield* ModelFeed.Service
  const { enableExperimentalModels: experimental } = yield* RuntimeFlags.Service

  const state = yield* InstanceState.make(
    Effect.fn("Provider.state")(function* () {
      // Plugins may change the configuration while they load.
      const plugins = yield* plugin.list()
      const catalogue = yield* feed.get()
      const registry = yield* Registry.build({
        config: yield* config.get(),
        directory: (yield* InstanceState.context).directory,
        feed: catalogue,
        env: yield* environment.all(),
        auth,
        plugins,
        experimentalModels: experimental,
      })
      return { registry, lacksCatalogue: Object.keys(catalogue).length === 0 }
    }),
  )

  /** A registry that was built without a catalogue gives way to one with it, as soon as there is one. */
  const current = Effect.gen(function* () {
    const built = yield* InstanceState.get(state)
    if (!built.lacksCatalogue || Object.keys(yield* feed.get()).length === 0) return built.registry
    if (built.lacksCatalogue) {
      built.lacksCatalogue = false
      yield* InstanceState.invalidate(state)
    }
    return (yield* InstanceState.get(state)).registry
  })

  const getModel = Effect.fn("Provider.getModel")(function* (providerID: string, modelID: string) {
    const { providers, catalog } = yield* current
    const model = own(own(providers, providerID)?.models, modelID)
    return model ?? (yield* modelNotFound({ providerID, modelID, providers, catalog, experimental }))
  })

  const getLanguage = Effect.fn("Provider.getLanguage")(function* (model: Model, chat?: string) {
    const registry = yield* current
    const env = yield* environment.all()
    const { id: modelID, providerID, api } = model
    const isShared = !isWorkflowModel(model)
    const key = isShared ? `${providerID}/${modelID}` : `${providerID}/${modelID} ${chat}`
    const known = registry.models.get(key)
    if (known) return known
    return yield* refineRejection(
      async () => {
        const sdk = await resolveSDK(model, registry, env)
        const getModel = registry.loaded.get(providerID)?.getModel
        const options = { ...registry.providers[providerID]?.options, ...model.options }
        const language = await (getModel ? getModel(sdk, api.id, options, model) : sdk.languageModel(api.id))
        if (isShared || chat) registry.models.set(key, language)
        return language
      },
      (cause) =>
        NoSuchModelError.isInstance(cause) ? new ProviderModelNotFoundError({ modelID, providerID, cause }) : undefined,
    )
  })

  const getSmallModel = Effect.fn("Provider.getSmallModel")(function* (providerID: string) {
    const { small_model: chosen } = yield* config.get()
    if (chosen) {
      const { providerID, modelID } = parseModel(chosen)
      return yield* Effect.orElseSucceed(getModel(providerID, modelID), () => undefined)
    }
    const provider = own((yield* current).providers, providerID)
    if (!provider) return undefined
    const input = { provider: toPublicInfo(provider) }
    const { model } = yield* plugin.trigger("experimental.provider.small_model", input, {})
    return (model as Model | undefined) ?? smallModel(provider)
  })

  const recentModels = fs.readJson(join(Global.Path.state, "model.json")).pipe(
    Effect.map((document) => (isPlainObject(document) && Array.isArray(document.recent) ? document.recent : [])),
    Effect.orElseSucceed((): Array<unknown> => []),
  )

  const defaultModel = Effect.fn("Provider.defaultModel")(function* () {
    const { model, provider: configured = {} } = yield* config.get()
    if (model) return parseModel(model)
    const { providers } = yield* current
    for (const recent of yield* recentModels) {
      if (!isPlainObject(recent)) continue
      const { providerID, modelID } = recent
      if (typeof providerID !== "string" || typeof modelID !== "string") continue
      const found = own(own(providers, providerID)?.models, modelID)
      if (found) return { providerID: found.providerID, modelID: found.id }
    }
    const isConfigured =
      Object.keys(configured).length === 0 ? () => true : ({ id }: Info) => Object.hasOwn(configured, id)
    const provider = Object.values(providers).find(isConfigured)
    if (!provider) return yield* new ProviderNoProvidersError()
    const [first] = sort(Object.values(provider.models))
    if (!first) return yield* new ProviderNoModelsError({ providerID: provider.id })
    return { providerID: provider.id, modelID: first.id }
  })

  return Service.of({
    list: Effect.fn("Provider.list")(() => Effect.map(current, ({ providers }) => providers)),
    getProvider: Effect.fn("Provider.getProvider")((id) => Effect.map(current, ({ providers }) => own(providers, id))),
    getModel,
    getLanguage,
    closest: Effect.fn("Provider.closest")(function* (id, queries) {
      const provider = own((yield* current).providers, id)
      const ids = Object.keys(provider?.models ?? {})
      const found = queries
        .map((query) => ids.find((modelID) => modelID.includes(query)))
        .find((id) => id !== undefined)
      return provider && found ? { providerID: provider.id, modelID: ModelV2.ID.make(found) } : undefined
    }),
    getSmallModel,
    defaultModel,
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [FSUtil.node, Config.node, Auth.node, Env.node, Plugin.node, ModelFeed.node, RuntimeFlags.node],
})
export const use = serviceUse(Service)

// Finds the model of a session in the catalogue, and binds it to a route of the LLM client with its address, credential
// and request defaults.
import * as RouteAuth from "@zodezidez/llm/route/auth"
import type { Route } from "@zodezidez/llm/route/route"
import type { Model as LLMModel } from "@zodezidez/llm/schema/model"
import type * as Credential from "@zodezidez/schema/credential"
import * as IntegrationID from "@zodezidez/schema/integration-id"
import type * as Model from "@zodezidez/schema/model"
import { Context, Effect, Layer } from "effect"
import * as Catalog from "../../catalog.ts"
import { makeLocationNode } from "../../effect/app-node.ts"
import type { AuthorizationError } from "../../integration/errors.ts"
import * as Integration from "../../integration.ts"
import type { Info } from "../schema.ts"
import * as Errors from "./model-errors.ts"

export * from "./model-errors.ts"

type Session = Pick<Info, "id" | "model">

export interface Interface {
  readonly resolve: (session: Session) => Effect.Effect<LLMModel, Errors.ResolutionError | AuthorizationError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/SessionRunnerModel") {}

/**
 * The one package here that also needs `api.url`: without it there is no binding.
 */
const COMPATIBLE = "@ai-sdk/openai-compatible"

/** The packages whose protocol the client speaks. Each protocol is loaded when a model first needs it. */
const packages = new Map<string, { load: () => Promise<{ route: Route }>; auth: (key: string) => RouteAuth.Auth }>([
  ["@ai-sdk/openai", { load: () => import("@zodezidez/llm/protocols/openai-responses"), auth: RouteAuth.bearer }],
  [
    "@ai-sdk/anthropic",
    { load: () => import("@zodezidez/llm/protocols/anthropic-messages"), auth: RouteAuth.header("x-api-key") },
  ],
  [COMPATIBLE, { load: () => import("@zodezidez/llm/protocols/openai-compatible-chat"), auth: RouteAuth.bearer }],
])

/**
 * Narrows the choice for a session that names no model. A model named by the session does not pass
 * through here; if it cannot be bound, `fromCatalogModel` refuses it.
 */
export const supported = ({ api }: Model.Info) =>
  api.type === "aisdk" && packages.has(api.package) && (api.package !== COMPATIBLE || api.url !== undefined)

/**
 * Gives a copy in which the later values win, one level deep: `{ effort: "low", apiKey }` under `{
 * effort: "high" }` becomes `{ effort: "high", apiKey }`, but a nested object is replaced whole.
 */
const overlaid = (model: Model.Info, { headers, body }: Partial<Model.Info["request"]>): Model.Info => ({
  ...model,
  request: {
    ...model.request,
    headers: { ...model.request.headers, ...headers },
    body: { ...model.request.body, ...body },
  },
})

/**
 * No id counts as "default", which stands for the variant in the model's own request. If that one
 * is not listed, the model is used as it is; a missing variant with any other id is an error.
 */
export const withVariant = Effect.fnUntraced(function* (model: Model.Info, id: string = "default") {
  const wanted = id === "default" ? model.request.variant : id
  const variant = model.variants.find((each) => each.id === wanted)
  if (variant) return overlaid(model, variant)
  if (id === "default") return model
  return yield* new Errors.VariantUnavailableError({ providerID: model.providerID, modelID: model.id, variant: id })
})

/**
 * A credential goes before configuration, and the request body before the API's settings. A
 * configured value that is no string counts as no key.
 */
export const apiKey = ({ request, api }: Model.Info, credential?: Credential.Value) => {
  if (credential) return credential.type === "key" ? credential.key : credential.access
  const key: unknown = request.body.apiKey ?? api.settings?.apiKey
  return typeof key === "string" ? key : undefined
}

export const withDefaults = ({ providerID, api, request, limit }: Model.Info, route: Route) => {
  // The key is taken out of the body, which is sent to the provider; it reaches the request
  // through the route's auth instead.
  const { apiKey: _, ...body } = request.body
  return route.with({
    provider: providerID,
    endpoint: api.url ? { baseURL: api.url } : undefined,
    headers: request.headers,
    http: { body },
    limits: { context: limit.context, output: limit.output },
  })
}

export const fromCatalogModel = Effect.fnUntraced(function* (given: Model.Info, credential?: Credential.Value) {
  // Metadata stored with a key goes over the body last, so it wins over the variant that `resolve`
  // has already applied.
  const model =
    credential?.type === "key" && credential.metadata ? overlaid(given, { body: credential.metadata }) : given
  const { api, providerID, id: modelID } = model
  const kind = api.type === "aisdk" && (api.package !== COMPATIBLE || api.url) && packages.get(api.package)
  if (!kind) {
    const name = api.type === "aisdk" ? `aisdk:${api.package}` : api.type
    return yield* new Errors.UnsupportedApiError({ providerID, modelID, api: name })
  }
  // A protocol that fails to load is a defect, not one of the typed errors.
  const { route } = yield* Effect.promise(kind.load)
  const key = apiKey(model, credential)
  // A missing key is no error here: the request then goes out without auth.
  const auth = key === undefined ? RouteAuth.none : kind.auth(key)
  // The route gets `api.id`, the name used towards the provider, whereas errors name the
  // catalogue's id. In the test these are "wire-name" and "m".
  return withDefaults(model, route).with({ auth }).model({ id: api.id })
})

/**
 * The variant comes first, so an unknown one is reported even if the API is unsupported too.
 */
export const resolve = (session: Session, model: Model.Info, credential?: Credential.Value) =>
  Effect.flatMap(withVariant(model, session.model?.variant), (model) => fromCatalogModel(model, credential))

const make = Effect.gen(function* () {
  const catalog = yield* Catalog.Service
  const { connection } = yield* Integration.Service

  // A named model must be available and is never swapped for another. Without a name the default
  // is taken if it is supported, else the first available model that is.
  const select = Effect.fnUntraced(function* ({ id: sessionID, model: named }: Session) {
    if (named) {
      const { providerID, id: modelID } = named
      const found = (yield* catalog.model.available()).find((it) => it.providerID === providerID && it.id === modelID)
      return found ?? (yield* new Errors.ModelUnavailableError({ providerID, modelID }))
    }
    const preferred = yield* catalog.model.default()
    if (preferred && supported(preferred)) return preferred
    return (
      (yield* catalog.model.available()).find(supported) ?? (yield* new Errors.ModelNotSelectedError({ sessionID }))
    )
  })

  return Service.of({
    resolve: Effect.fn("SessionRunnerModel.resolve")(function* (session) {
      const model = yield* select(session)
      const provider = yield* catalog.provider.get(model.providerID)
      // A provider that has no integration of its own, or is not found, is looked up under its
      // provider id.
      const active = yield* connection.active(provider?.integrationID ?? IntegrationID.ID.make(model.providerID))
      // Without an active connection there is no credential, and `apiKey` falls back to the
      // configured one.
      return yield* resolve(session, model, active && (yield* connection.resolve(active)))
    }),
  })
})

export const layer = Layer.effect(Service, make)
/**
 * Puts a given function in the place of `resolve`, with no need for a catalogue or integrations.
 */
export const layerWith = (resolve: Interface["resolve"]) => Layer.succeed(Service, { resolve })
export const node = makeLocationNode({ service: Service, layer, deps: [Catalog.node, Integration.node] })

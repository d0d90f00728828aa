// Turns a model of the catalogue into a language model of an SDK package. It loads no package itself: plugins register
// hooks that make the SDK object, and hooks that pick the model from it.
import { Context, Effect, Layer, Schema, type Scope } from "effect"
import { prepareOptions } from "./aisdk/options.ts"
import { makeLocationNode } from "./effect/app-node.ts"
import type * as Model from "./model.ts"
import type { LanguageModel, Options, SDK } from "./provider/sdk/object.ts"
import * as Provider from "./provider.ts"
import type { Registration } from "./state.ts"

export interface SDKEvent {
  readonly model: Model.Info
  readonly package: string
  /** A hook may change them in place, for the hooks after it. */
  readonly options: Options
  sdk?: SDK | undefined
}

export interface LanguageEvent {
  readonly model: Model.Info
  readonly sdk: SDK
  readonly options: Options
  language?: LanguageModel | undefined
}

/** A task that the callback returns is run before the next callback. It is called until the scope closes. */
export type Hook<Event> = (callback: (event: Event) => unknown) => Effect.Effect<Registration, never, Scope.Scope>

export class InitError extends Schema.TaggedError<InitError>()("AISDK.InitError", {
  providerID: Provider.ID,
  cause: Schema.Defect(),
}) {}

export interface Interface {
  readonly hook: { readonly sdk: Hook<SDKEvent>; readonly language: Hook<LanguageEvent> }
  readonly runSDK: (event: SDKEvent) => Effect.Effect<SDKEvent, unknown>
  readonly runLanguage: (event: LanguageEvent) => Effect.Effect<LanguageEvent, unknown>
  /** Made once for each model and variant, and kept as long as the location lives. */
  readonly language: (model: Model.Info) => Effect.Effect<LanguageModel, InitError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/AISDK") {}

/** Calls a hook's callback, and runs the task that it may return. */
export const call = <Event>(callback: (event: Event) => unknown, event: Event) =>
  Effect.suspend(() => {
    const task = callback(event)
    return Effect.isEffect(task) ? (task as Effect.Effect<unknown, unknown>) : Effect.void
  })

const chain = <Event>() => {
  /** Replaced at every change, so that a run keeps the callbacks with which it began. */
  let entries: ReadonlyArray<{ readonly callback: (event: Event) => unknown }> = []

  const hook: Hook<Event> = Effect.fn("AISDK.hook")(function* (callback) {
    const entry = { callback }
    const dispose = Effect.sync(() => {
      entries = entries.filter((each) => each !== entry)
    })
    entries = [...entries, entry]
    yield* Effect.addFinalizer(() => dispose)
    return { dispose }
  }, Effect.uninterruptible)

  const run = Effect.fnUntraced(function* (event: Event) {
    for (const { callback } of entries) yield* call(callback, event)
    return event
  })
  return { hook, run }
}

const make = Effect.sync(() => {
  const sdkChain = chain<SDKEvent>()
  const languageChain = chain<LanguageEvent>()
  const sdks = new Map<string, SDK>()
  const languages = new Map<string, LanguageModel>()

  const create = Effect.fnUntraced(function* (model: Model.Info) {
    const { providerID, api } = model
    if (api.type !== "aisdk") return yield* Effect.fail(new Error(`Unsupported api ${api.type}`))
    const options = prepareOptions(model, api.package)
    const key = JSON.stringify({ providerID, api, options })
    const sdk = sdks.get(key) ?? (yield* sdkChain.run({ model, package: api.package, options })).sdk
    if (!sdk) return yield* Effect.fail(new Error("No AISDK provider plugin returned an SDK"))
    sdks.set(key, sdk)
    return (yield* languageChain.run({ model, sdk, options })).language ?? sdk.languageModel(api.id)
  })

  return Service.of({
    hook: { sdk: sdkChain.hook, language: languageChain.hook },
    runSDK: sdkChain.run,
    runLanguage: languageChain.run,
    language: Effect.fn("AISDK.language")(function* (model) {
      const { providerID, id, request } = model
      const key = `${providerID}/${id}/${request.variant ?? "default"}`
      const language =
        languages.get(key) ??
        (yield* create(model).pipe(
          Effect.catchDefect(Effect.fail),
          Effect.mapError((cause) => new InitError({ providerID, cause })),
        ))
      languages.set(key, language)
      return language
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [] })

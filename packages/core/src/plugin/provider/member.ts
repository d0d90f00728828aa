// How a provider plugin is written down: as what it does to the catalogue, how it makes an SDK object, and which model it
// picks from one. No SDK package is loaded before a hook needs it.
import { Effect } from "effect"
import type { LanguageEvent, SDKEvent } from "../../aisdk.ts"
import type { ProviderRecord } from "../../catalog/draft.ts"
import type * as Catalog from "../../catalog.ts"
import * as Model from "../../model.ts"
import type { LanguageModel, Options, SDK } from "../../provider/sdk/object.ts"
import { loadFactory } from "../../provider/sdk/package.ts"
import { define, type Services } from "../define.ts"
import type { Load } from "../host.ts"

export const COMPATIBLE = "@ai-sdk/openai-compatible"

export interface Member {
  readonly id: string
  /** Registers what the other fields can't say. It runs before them. */
  readonly setup?: Load<Services>
  /** Called for every provider of the catalogue that has an SDK package, with that package. */
  readonly catalog?: (record: ProviderRecord, name: string, draft: Catalog.Draft) => void
  /** Nothing for an event that is left to others. */
  readonly sdk?: (event: SDKEvent) => Promise<SDK> | undefined
  /** For the models of the provider that has the plugin's id. */
  readonly language?: (event: LanguageEvent) => LanguageModel | Promise<LanguageModel>
}

export const member = ({ id, setup, catalog, sdk, language }: Member) =>
  define({
    id,
    effect: Effect.fnUntraced(function* (host) {
      if (setup) yield* setup(host)
      if (catalog) {
        yield* host.catalog.transform((draft) => {
          for (const record of draft.provider.list()) {
            if (record.provider.api.type === "aisdk") catalog(record, record.provider.api.package, draft)
          }
        })
      }
      if (sdk) {
        yield* host.aisdk.sdk((event) =>
          Effect.promise(async () => {
            event.sdk = (await sdk(event)) ?? event.sdk
          }),
        )
      }
      if (language) {
        yield* host.aisdk.language((event) =>
          Effect.promise(async () => {
            if (event.model.providerID === id) event.language = await language(event)
          }),
        )
      }
    }),
  })

export const build = async (name: string, options: Options) => (await loadFactory(name))(options)

/** Serves one package with the options as they are. */
export const factoryOf = (name: string) => (event: SDKEvent) =>
  event.package === name ? build(name, event.options) : undefined

/** Makes no entry for a model that the provider does not have. */
export const disable = ({ models }: ProviderRecord, ...ids: ReadonlyArray<string>) => {
  for (const id of ids) {
    const model = models.get(Model.ID.make(id))
    if (model) model.enabled = false
  }
}

/** Streams end without the number of tokens unless it is asked for. */
export const askForUsage = (options: Options) => {
  options.includeUsage = options.includeUsage !== false
}

/** A step that is written with promises, as a task that fails with its own error and aborts it when interrupted. */
export const abortable = <A>(step: (signal: AbortSignal) => Promise<A>) =>
  Effect.tryPromise({ try: step, catch: (error) => error })

/** A refresh can't be interrupted, and everybody who needs the credential waits for it. */
export const refreshDeadline = () => AbortSignal.timeout(30_000)

// The catalogue as plugins edit it: providers with their models, and the default model.
import * as Model from "@zodezidez/schema/model"
import * as Provider from "@zodezidez/schema/provider"
import type { Mutable } from "../state.ts"

export type EditableProvider = Mutable<Provider.Info>
export type EditableModel = Mutable<Model.Info>

export interface ProviderRecord {
  /**
   * Its `id` equals the key of the record in `Value.providers`; `update` restores it after each
   * change.
   */
  readonly provider: EditableProvider
  readonly models: Map<Model.ID, EditableModel>
}

export interface DefaultModel {
  readonly providerID: Provider.ID
  readonly modelID: Model.ID
}

/**
 * The maps' insertion order is the order of the lists. `default` may name a model that doesn't
 * exist, as nothing checks it when it is set.
 */
export interface Value {
  readonly providers: Map<Provider.ID, ProviderRecord>
  default?: DefaultModel
}

/** `update` makes what is missing. */
export interface Draft {
  readonly provider: {
    readonly list: () => ReadonlyArray<ProviderRecord>
    readonly get: (id: Provider.ID) => ProviderRecord | undefined
    /**
     * The change edits the object in place; what it returns is ignored.
     */
    readonly update: (id: Provider.ID, change: (provider: EditableProvider) => void) => void
    readonly remove: (id: Provider.ID) => void
  }
  readonly model: {
    /** Without what it inherits from its provider. */
    readonly get: (providerID: Provider.ID, id: Model.ID) => EditableModel | undefined
    readonly update: (providerID: Provider.ID, id: Model.ID, change: (model: EditableModel) => void) => void
    readonly remove: (providerID: Provider.ID, id: Model.ID) => void
    readonly default: {
      readonly get: () => DefaultModel | undefined
      readonly set: (providerID: Provider.ID, modelID: Model.ID) => void
    }
  }
}

/** An address that was given as an option belongs to the API, and into no request. */
const normalize = (item: EditableProvider | EditableModel) => {
  // A `baseURL` that isn't a string stays in the body.
  if (typeof item.request.body.baseURL !== "string") return
  const { baseURL, ...body } = item.request.body
  item.api = { ...item.api, url: baseURL }
  item.request.body = body
}

/**
 * Works directly on the given value and keeps no copy, so `get` and `list` see each edit at once.
 */
export const draft = (value: Value): Draft => {
  const { providers } = value
  const ensure = (id: Provider.ID) => {
    const record = providers.get(id) ?? { provider: Provider.Info.empty(id), models: new Map() }
    // Setting a known record again leaves its place in the map as it was; a new one goes to the
    // end.
    providers.set(id, record)
    return record as ProviderRecord
  }
  return {
    provider: {
      list: () => [...providers.values()],
      get: (id) => providers.get(id),
      update: (id, change) => {
        const { provider } = ensure(id)
        change(provider)
        // Policies go by the provider's id.
        provider.id = id
        normalize(provider)
      },
      // The default stays even if it names this provider; the catalogue's `default` then falls
      // back to another model.
      remove: (id) => void providers.delete(id),
    },
    model: {
      get: (providerID, id) => providers.get(providerID)?.models.get(id),
      update: (providerID, id, change) => {
        // A model may come before its provider, which is then made with empty settings.
        const { models } = ensure(providerID)
        const model = models.get(id) ?? (Model.Info.empty(providerID, id) as EditableModel)
        models.set(id, model)
        change(model)
        // The change could have overwritten both ids. They must agree with the map keys, because
        // availability is matched by `providerID` and lookups go by key.
        model.id = id
        model.providerID = providerID
        normalize(model)
      },
      remove: (providerID, id) => void providers.get(providerID)?.models.delete(id),
      default: {
        get: () => value.default,
        set: (providerID, modelID) => {
          value.default = { providerID, modelID }
        },
      },
    },
  }
}

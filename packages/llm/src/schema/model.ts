// The handle by which a request names its model: which model, by which provider, reached through which route.
import { Schema } from "effect"
import { ModelID, ProviderID, type RouteID } from "./ids.ts"
import { ModelCompatibility, ModelDefaults } from "./options.ts"

/** What a request knows of the way to its model. The whole of it is a `Route`, which `Route.of` gives back. */
export interface ModelRoute {
  readonly id: RouteID
  readonly defaults: ModelDefaults
}

interface Fields {
  readonly id: string
  readonly provider: string
  readonly route: ModelRoute
  /** Laid over the route's own defaults. */
  readonly defaults?: ModelDefaults | undefined
  readonly compatibility?: ModelCompatibility | undefined
}

/** Holds its route, so it lives in memory only and is never written out. */
export class Model implements Fields {
  readonly id: ModelID
  readonly provider: ProviderID
  readonly route: ModelRoute
  readonly defaults: ModelDefaults | undefined
  readonly compatibility: ModelCompatibility | undefined

  private constructor(fields: Fields) {
    this.id = ModelID.make(fields.id)
    this.provider = ProviderID.make(fields.provider)
    this.route = fields.route
    this.defaults = fields.defaults && ModelDefaults.make(fields.defaults)
    this.compatibility = fields.compatibility && ModelCompatibility.make(fields.compatibility)
  }

  static make(fields: Fields): Model {
    return new Model(fields)
  }

  static input(model: Model): Pick<Model, keyof Fields> {
    return { ...model }
  }

  /** A field that the patch names without a value is cleared. */
  static update(model: Model, patch: Partial<Fields>): Model {
    return Object.keys(patch).length === 0 ? model : Model.make({ ...model, ...patch })
  }
}

export const ModelSchema = Schema.declare((value): value is Model => value instanceof Model, {
  identifier: "LLM.Model",
})

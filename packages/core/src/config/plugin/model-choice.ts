// How the `model` and `variant` of a configured agent or command change the model that it had.
import * as Model from "../../model.ts"

interface Choice {
  readonly model?: string | undefined
  readonly variant?: string | undefined
}

/** The model of an agent or a command after an entry: a new model keeps the old variant, and a variant needs a model. */
export const chooseModel = (current: Model.Ref | undefined, { model, variant }: Choice): Model.Ref | undefined => {
  const named = model === undefined ? undefined : Model.parse(model)
  const chosen = named ? { ...current, id: named.modelID, providerID: named.providerID } : current
  return chosen && variant !== undefined ? { ...chosen, variant: Model.VariantID.make(variant) } : chosen
}

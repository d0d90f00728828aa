// Models as the services of this package know them, and the text form "provider/model" in which people name them.
import * as Model from "@zodezidez/schema/model"
import * as Provider from "@zodezidez/schema/provider"

export * from "@zodezidez/schema/model"

/** Splits at the first slash: a model's name may hold more. Without a slash the text names a provider only. */
export const parse = (text: string) => {
  const [providerID = "", ...rest] = text.split("/")
  return { providerID: Provider.ID.make(providerID), modelID: Model.ID.make(rest.join("/")) }
}

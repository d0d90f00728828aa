// A model of the catalogue that is called through an SDK package.
import * as Model from "../model.ts"

interface Traits {
  readonly url?: string | undefined
  readonly settings?: Record<string, any>
  readonly headers?: Record<string, string>
  readonly body?: Record<string, any> | undefined
  readonly variant?: string
}

/** `name` is "provider/model". */
export const sdkModel = (name: string, sdkPackage: string, traits: Traits = {}) => {
  const { url, settings, headers = {}, body = {}, variant } = traits
  const { providerID, modelID: id } = Model.parse(name)
  return {
    ...Model.Info.empty(providerID, id),
    api: { id, type: "aisdk", package: sdkPackage, url, settings },
    request: { headers, body, variant },
  } as Model.Info
}

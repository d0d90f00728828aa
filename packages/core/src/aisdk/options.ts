// The options with which an SDK object is made for a model of the catalogue.
import { isRecord } from "@zodezidez/llm/utils/record"
import type * as Model from "../model.ts"
import { withLimits } from "../provider/sdk/limits.ts"
import type { Options } from "../provider/sdk/object.ts"

type Fetch = typeof globalThis.fetch

const responsesPackages = new Set(["@ai-sdk/openai", "@ai-sdk/azure", "@ai-sdk/amazon-bedrock/mantle"])

/** The Responses API looks an item up by its id, and fails when the earlier answer was not stored. */
const withoutItemIDs =
  (send: Fetch): Fetch =>
  async (target, init) => {
    if (init?.method !== "POST" || typeof init.body !== "string") return send(target, init)
    const body = JSON.parse(init.body)
    if (body?.store === true || !Array.isArray(body?.input)) return send(target, init)
    for (const item of body.input) if (isRecord(item)) Reflect.deleteProperty(item, "id")
    return send(target, { ...init, body: JSON.stringify(body) })
  }

export const prepareOptions = ({ providerID, api, request }: Model.Info, name: string): Options => {
  const { settings, url } = api.type === "aisdk" ? api : { settings: undefined, url: undefined }
  const given: Options = { name: providerID, ...settings, ...request.body, ...(url && { baseURL: url }) }
  // The SDK packages take headers as an option only; one that is given by that name has the last word.
  if (Object.keys(request.headers).length > 0) given.headers = { ...request.headers, ...given.headers }
  const { fetch, chunkTimeout, ...options } = given
  const send = withLimits({ timeout: options.timeout, chunkTimeout }, typeof fetch === "function" ? fetch : undefined)
  return { ...options, fetch: responsesPackages.has(name) ? withoutItemIDs(send) : send }
}

// Azure's two providers: their addresses hold the name of the user's resource.
import type { LanguageEvent } from "../../aisdk.ts"
import * as Address from "../../provider/addresses.ts"
import { MISSING_RESOURCE, resourceName, selectLanguage } from "../../provider/azure.ts"
import { build, COMPATIBLE, member } from "./member.ts"

const AZURE = "@ai-sdk/azure"

/**
 * An absent `useCompletionUrls` counts as false.
 */
const language = ({ sdk, model, options }: LanguageEvent) =>
  selectLanguage(sdk, model.api.id, Boolean(options.useCompletionUrls))

export const AzureCognitiveServicesPlugin = member({
  id: "azure-cognitive-services",
  catalog: ({ provider: { id } }, name, draft) => {
    // The id only has to contain this text, so a provider with a longer id that includes it gets
    // the address too.
    if (name !== COMPATIBLE || !id.includes("azure-cognitive-services")) return
    const resource = process.env.AZURE_COGNITIVE_SERVICES_RESOURCE_NAME
    if (!resource) return
    draft.provider.update(id, ({ request }) => {
      request.body.baseURL = `${Address.azureCognitiveServices(resource)}/openai`
    })
  },
  language,
})

export const AzurePlugin = member({
  id: "azure",
  catalog: ({ provider: { request } }, name) => {
    // For another package this is false rather than a name, and the request body stays untouched.
    const resource = name === AZURE && resourceName(request.body.resourceName, process.env.AZURE_RESOURCE_NAME)
    if (resource) request.body.resourceName = resource
  },
  sdk: ({ model, package: name, options }) => {
    if (name !== AZURE) return undefined
    // One of the three is enough. The check covers only the provider "azure"; another provider
    // that uses this package goes straight to the factory. The throw happens inside the promise
    // that `member` wraps with `Effect.promise`, so it surfaces as a defect and not as a typed
    // failure.
    const hasAddress = options.resourceName || options.baseURL || model.api.url
    if (model.providerID === "azure" && !hasAddress) throw new Error(MISSING_RESOURCE)
    return build(AZURE, options)
  },
  language,
})

// Azure's providers: their addresses hold the name of the user's resource.
import * as Address from "@zodezidez/core/provider/addresses"
import * as Azure from "@zodezidez/core/provider/azure"
import { apiCredential, type GetModel, type Loader, unusable } from "./loader.ts"

/**
 * This choice is shared by both loaders below. The flag comes from the options given at the call,
 * so a missing `useCompletionUrls` counts as false.
 */
export const selectAzureLanguageModel: GetModel = (sdk, id, { useCompletionUrls }) =>
  Azure.selectLanguage(sdk, id, Boolean(useCompletionUrls))

export const azure: Loader = ({ options }, setup) => {
  const names = [options.resourceName, apiCredential(setup)?.metadata?.resourceName, setup.env.AZURE_RESOURCE_NAME]
  const resourceName = Azure.resourceName(...names)
  // A configured `baseURL` makes the resource name needless. Only when both are missing does the
  // loader give up, and the message then appears when a model is used.
  if (!resourceName && !options.baseURL) return unusable(Azure.MISSING_RESOURCE)
  return {
    autoload: false,
    getModel: selectAzureLanguageModel,
    options: { resourceName },
    vars: () => (resourceName ? { AZURE_RESOURCE_NAME: resourceName } : {}),
  }
}

export const azureCognitiveServices: Loader = ({ options }, { env }) => {
  const resource = env.AZURE_COGNITIVE_SERVICES_RESOURCE_NAME
  const version = options.useDeploymentBasedUrls ? "" : "/v1"
  // Resource "r1" gives an address ending in "/openai/v1", or in "/openai" with deployment-based
  // URLs.
  const baseURL = resource && `${Address.azureCognitiveServices(resource)}/openai${version}`
  return { autoload: false, getModel: selectAzureLanguageModel, options: { baseURL: baseURL || undefined } }
}

// Azure's providers: their addresses hold the name of the user's resource.
import * as Address from "../addresses.ts"
import { construct } from "../sdk/object.ts"
import { apiCredential, type GetModel, type Loader } from "./loader.ts"

const missingResource =
  "AZURE_RESOURCE_NAME is missing, set it using env var or reconnecting the azure provider and setting it"

export const selectAzureLanguageModel: GetModel = (sdk, id, { useCompletionUrls }) =>
  useCompletionUrls
    ? construct(sdk, id, "chat", "responses", "messages")
    : construct(sdk, id, "responses", "messages", "chat")

export const azure: Loader = ({ options }, setup) => {
  const names = [options.resourceName, apiCredential(setup)?.metadata?.resourceName, setup.env.AZURE_RESOURCE_NAME]
  const resourceName = names.find((name): name is string => typeof name === "string" && name.trim() !== "")
  if (!resourceName && !options.baseURL) {
    const getModel = () => {
      throw new Error(missingResource)
    }
    return { autoload: false, getModel }
  }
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
  const baseURL = resource && `${Address.azureCognitiveServices(resource)}/openai${version}`
  return { autoload: false, getModel: selectAzureLanguageModel, options: { baseURL: baseURL || undefined } }
}

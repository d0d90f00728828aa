// SAP AI Core. Its package takes the service key from the environment only, and its SDK object is a function.
import { first, type LanguageModel, type Options, type SDK } from "../../provider/sdk/object.ts"
import { offerKey } from "../../provider/shared-key.ts"
import { build, member } from "./member.ts"

const create = (name: string, options: Options) => {
  const key = offerKey("AICORE_SERVICE_KEY", first(options.serviceKey))
  const { AICORE_DEPLOYMENT_ID: deploymentId, AICORE_RESOURCE_GROUP: resourceGroup } = process.env
  return build(name, key ? { deploymentId, resourceGroup } : {})
}

export const SapAICorePlugin = member({
  id: "sap-ai-core",
  sdk: ({ model, package: name, options }) => (model.providerID === "sap-ai-core" ? create(name, options) : undefined),
  language: ({ sdk, model }) => (sdk as SDK & ((id: string) => LanguageModel))(model.api.id),
})

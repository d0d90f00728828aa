// Amazon Bedrock: its region, its credentials, and the prefix that a model's id needs there.
import { credentialChain, DEFAULT_REGION, MANTLE, resolveModelID, selectMantleModel } from "../../provider/bedrock.ts"
import { first, type Options } from "../../provider/sdk/object.ts"
import { loadFactory } from "../../provider/sdk/package.ts"
import { offerKey } from "../../provider/shared-key.ts"
import { member } from "./member.ts"

const BEDROCK = "@ai-sdk/amazon-bedrock"

const regionOf = (options: Options) => first(options.region, process.env.AWS_REGION) ?? DEFAULT_REGION

const create = async (name: string, given: Options) => {
  // Loaded first: the package reads the token from the environment, where another location may put its own meanwhile.
  const factory = await loadFactory(name)
  const options: Options = { ...given, region: regionOf(given) }
  if (typeof given.endpoint === "string") options.baseURL = given.endpoint
  if (!offerKey("AWS_BEARER_TOKEN_BEDROCK", first(given.bearerToken))) {
    options.credentialProvider ??= credentialChain(first(given.profile, process.env.AWS_PROFILE))
  }
  return factory(options)
}

export const AmazonBedrockPlugin = member({
  id: "amazon-bedrock",
  catalog: ({ provider }, name) => {
    const { endpoint, ...body } = provider.request.body
    if (name !== BEDROCK || typeof endpoint !== "string") return
    provider.api.url = endpoint
    provider.request.body = body
  },
  sdk: ({ package: name, options }) => (name === BEDROCK || name === MANTLE ? create(name, options) : undefined),
  language: ({ sdk, model: { api }, options }) =>
    api.type === "aisdk" && api.package === MANTLE
      ? selectMantleModel(sdk, api.id)
      : sdk.languageModel(resolveModelID(api.id, regionOf(options))),
})

// Amazon Bedrock: where its credentials come from, and the region that a model's id must name.
import { construct } from "../sdk/object.ts"
import { apiCredential, configured, first, type GetModel, type Loader } from "./loader.ts"
import { shareKey } from "./shared-key.ts"

const named = (id: string, ...parts: ReadonlyArray<string>) => parts.some((part) => id.includes(part))

const europe = /eu-(?:west-[123]|north-1|central-1|south-[12])/

/** Models that serve several regions carry the name of the group in front of their own. */
export const resolveModelID = (id: string, region: string) => {
  if (/^(?:global|us|eu|jp|apac|au)\./.test(id)) return id
  const group = groupOf(id, region)
  return group ? `${group}.${id}` : id
}

const groupOf = (id: string, region: string) => {
  switch (region.split("-", 1)[0]) {
    case "us": {
      const nova = ["nova-micro", "nova-lite", "nova-pro", "nova-premier", "nova-2"]
      return named(id, ...nova, "claude", "deepseek") && !region.startsWith("us-gov") && "us"
    }
    case "eu":
      return named(id, "claude", "nova-lite", "nova-micro", "llama3", "pixtral") && europe.test(region) && "eu"
    case "ap": {
      const australia = region === "ap-southeast-2" || region === "ap-southeast-4"
      if (australia && named(id, "anthropic.claude-sonnet-4-5", "anthropic.claude-haiku")) return "au"
      const shared = named(id, "claude", "nova-lite", "nova-micro", "nova-pro")
      return shared && (region === "ap-northeast-1" ? "jp" : "apac")
    }
    default:
      return undefined
  }
}

const chatOnly = new Set(["openai.gpt-oss-safeguard-20b", "openai.gpt-oss-safeguard-120b"])

export const selectBedrockMantleLanguageModel: GetModel = (sdk, id) =>
  construct(sdk, id, chatOnly.has(id) ? "chat" : "responses")

/** AWS looks for credentials in many places, each time that the last ones have expired. */
const credentialChain = (profile: string | undefined) => {
  let chain: Promise<() => Promise<unknown>> | undefined
  return async () => {
    chain ??= import("@aws-sdk/credential-provider-node").then(({ defaultProvider }) =>
      defaultProvider(profile ? { profile } : {}),
    )
    return (await chain)()
  }
}

export const amazonBedrock: Loader = (_, setup) => {
  const { env } = setup
  const options = configured(setup, "amazon-bedrock")
  const region = first(options.region, env.AWS_REGION) ?? "us-east-1"
  const profile = first(options.profile, env.AWS_PROFILE)
  const key = shareKey("AWS_BEARER_TOKEN_BEDROCK", apiCredential(setup)?.key) || options.apiKey
  const { AWS_CONTAINER_CREDENTIALS_RELATIVE_URI: relative, AWS_CONTAINER_CREDENTIALS_FULL_URI: full } = process.env
  if (!first(profile, env.AWS_ACCESS_KEY_ID, key, env.AWS_WEB_IDENTITY_TOKEN_FILE, relative, full)) {
    return { autoload: false }
  }
  const baseURL = options.endpoint ?? options.baseURL
  return {
    autoload: true,
    options: { region, ...(!key && { credentialProvider: credentialChain(profile) }), ...(baseURL && { baseURL }) },
    vars: (current) => ({ AWS_REGION: first(current.region) ?? region }),
    getModel: (sdk, id, current, model) =>
      model.api.npm === "@ai-sdk/amazon-bedrock/mantle"
        ? selectBedrockMantleLanguageModel(sdk, id, current, model)
        : sdk.languageModel(resolveModelID(id, first(current.region) ?? region)),
  }
}

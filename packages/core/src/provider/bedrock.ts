// Amazon Bedrock: where its credentials come from, and the region that a model's id must name.
import { construct, type SDK } from "./sdk/object.ts"

export const DEFAULT_REGION = "us-east-1"
export const MANTLE = "@ai-sdk/amazon-bedrock/mantle"

const named = (id: string, ...parts: ReadonlyArray<string>) => parts.some((part) => id.includes(part))

const europe = /eu-(?:west-[123]|north-1|central-1|south-[12])/

/** Models that serve several regions carry the name of the group in front of their own. */
export const resolveModelID = (id: string, region = DEFAULT_REGION) => {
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

export const selectMantleModel = (sdk: SDK, id: string) => construct(sdk, id, chatOnly.has(id) ? "chat" : "responses")

/** AWS looks for credentials in many places, each time that the last ones have expired. */
export const credentialChain = (profile: string | undefined) => {
  let chain: Promise<() => Promise<unknown>> | undefined
  return async () => {
    chain ??= import("@aws-sdk/credential-provider-node").then(({ defaultProvider }) =>
      defaultProvider(profile ? { profile } : {}),
    )
    return (await chain)()
  }
}

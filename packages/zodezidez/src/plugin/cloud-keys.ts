// Cloudflare and Azure take a key and want to know whose it is. What the environment tells already is not asked.
import type { Hooks, TextPrompt } from "@zodezidez-ai/plugin"

const unlessSet = (variable: string, key: string, message: string, placeholder: string): Array<TextPrompt> =>
  process.env[variable] ? [] : [{ type: "text", key, message, placeholder }]

const byKey = (provider: string, label: string, prompts: Array<TextPrompt>): Hooks => ({
  auth: { provider, methods: [{ type: "api", label, prompts }] },
})

const account = () =>
  unlessSet(
    "CLOUDFLARE_ACCOUNT_ID",
    "accountId",
    "Enter your Cloudflare Account ID",
    "e.g. 1234567890abcdef1234567890abcdef",
  )

export const CloudflareWorkersAuthPlugin = () => byKey("cloudflare-workers-ai", "API key", account())

export const CloudflareAIGatewayAuthPlugin = (): Hooks => ({
  ...byKey("cloudflare-ai-gateway", "Gateway API token", [
    ...account(),
    ...unlessSet("CLOUDFLARE_GATEWAY_ID", "gatewayId", "Enter your Cloudflare AI Gateway ID", "e.g. my-gateway"),
  ]),
  // The gateway names the limit in a way that OpenAI's reasoning models refuse.
  "chat.params": ({ model: { providerID, api, capabilities } }, output) => {
    const isOpenAI = providerID === "cloudflare-ai-gateway" && api.id.toLowerCase().startsWith("openai/")
    if (isOpenAI && capabilities.reasoning) output.maxOutputTokens = undefined
  },
})

export const AzureAuthPlugin = () =>
  byKey(
    "azure",
    "API key",
    unlessSet("AZURE_RESOURCE_NAME", "resourceName", "Enter Azure Resource Name", "e.g. my-models"),
  )

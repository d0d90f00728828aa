// Cloudflare's AI Gateway and Workers AI. Both belong to an account, and here the environment wins over the options.
import { workersEndpoint } from "../../provider/addresses.ts"
import { createGateway, type GatewayConfig } from "../../provider/cloudflare.ts"
import { userAgent } from "../../provider/headers.ts"
import { first, type Options } from "../../provider/sdk/object.ts"
import { build, COMPATIBLE, member } from "./member.ts"

const WORKERS = "cloudflare-workers-ai"

const resolveAccountId = (options: Options) => first(process.env.CLOUDFLARE_ACCOUNT_ID, options.accountId)

/**
 * Gives a configuration only when account, gateway and key are all found. Otherwise the plugin
 * makes no SDK object and the event goes on to the plugins after it.
 */
const gatewayConfig = (options: Options): GatewayConfig | undefined => {
  const { CLOUDFLARE_GATEWAY_ID, CLOUDFLARE_API_TOKEN, CF_AIG_TOKEN } = process.env
  const accountId = resolveAccountId(options)
  const gateway = first(CLOUDFLARE_GATEWAY_ID, options.gatewayId, options.gateway)
  const apiKey = first(CLOUDFLARE_API_TOKEN, CF_AIG_TOKEN, options.apiKey)
  return accountId && gateway && apiKey ? { accountId, gateway, apiKey } : undefined
}

export const CloudflareAIGatewayPlugin = member({
  id: "cloudflare-ai-gateway",
  sdk: ({ package: name, options }) => {
    // A `baseURL` in the options switches this route off, even when the account, gateway and key
    // are known.
    const config = name === "ai-gateway-provider" && !options.baseURL ? gatewayConfig(options) : undefined
    return config && createGateway(config, options)
  },
})

/**
 * Only the environment fills the placeholder; without the variable it stays in the address. The
 * replacement is a function so that a `$` in the value is inserted as it is and not read as a
 * pattern. The configured headers come after the user agent and can replace it.
 */
const sdkOptions = (options: Options, baseURL: string): Options => {
  const { CLOUDFLARE_ACCOUNT_ID, CLOUDFLARE_API_KEY } = process.env
  return {
    ...options,
    baseURL: baseURL.replace(/\$\{CLOUDFLARE_ACCOUNT_ID\}/g, (placeholder) => CLOUDFLARE_ACCOUNT_ID || placeholder),
    apiKey: CLOUDFLARE_API_KEY || options.apiKey,
    headers: { ...userAgent(WORKERS), ...options.headers },
    name: WORKERS,
  }
}

export const CloudflareWorkersAIPlugin = member({
  id: WORKERS,
  catalog: ({ provider }) => {
    // Fills in a missing address only; one that the catalogue already has is kept.
    const account = provider.id === WORKERS && !provider.api.url && resolveAccountId(provider.request.body)
    if (account) provider.api.url = workersEndpoint(account)
  },
  sdk: ({ model, package: name, options }) => {
    if (model.providerID !== WORKERS || name !== COMPATIBLE) return undefined
    const account = resolveAccountId(options)
    // The endpoint of the account comes before the address of the model, and a `baseURL` option
    // before both. With neither account nor address the event is left to "openai-compatible",
    // which comes later in the list.
    const usual = account ? workersEndpoint(account) : model.api.url
    return usual ? build(COMPATIBLE, sdkOptions(options, first(options.baseURL) ?? usual)) : undefined
  },
  language: ({ sdk, model }) => sdk.languageModel(model.api.id),
})

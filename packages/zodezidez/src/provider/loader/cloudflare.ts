// The loaders of Cloudflare's two services. Both belong to an account; with a `baseURL` the user has set them up alone.
import { createGateway } from "@zodezidez/core/provider/cloudflare"
import { userAgent } from "@zodezidez/core/provider/headers"
import type { SDK } from "@zodezidez/core/provider/sdk/object"
import { apiCredential, first, type Loader, unusable } from "./loader.ts"

export const cloudflareWorkersAI: Loader = ({ options }, setup) => {
  // The user's own address needs neither account nor key from here, so this comes before the
  // checks that could make the provider unusable.
  if (options.baseURL) return { autoload: false }
  const stored = apiCredential(setup)
  // The environment outranks the stored credential, here and for the key.
  const account = first(setup.env.CLOUDFLARE_ACCOUNT_ID, stored?.metadata?.accountId)
  if (!account) {
    return unusable("CLOUDFLARE_ACCOUNT_ID is missing. Set it with: export CLOUDFLARE_ACCOUNT_ID=<your-account-id>")
  }
  const apiKey = first(setup.env.CLOUDFLARE_API_KEY, stored?.key)
  // An account without a key still gives a complete result. The provider then just doesn't enter
  // the registry by itself.
  return {
    autoload: Boolean(apiKey),
    options: { ...(apiKey && { apiKey }), headers: userAgent("cloudflare-workers-ai") },
    vars: () => ({ CLOUDFLARE_ACCOUNT_ID: account }),
  }
}

export const cloudflareAIGateway: Loader = ({ options }, setup) => {
  if (options.baseURL) return { autoload: false }
  const { env } = setup
  const stored = apiCredential(setup)
  const accountId = first(env.CLOUDFLARE_ACCOUNT_ID, stored?.metadata?.accountId)
  const gateway = first(env.CLOUDFLARE_GATEWAY_ID, stored?.metadata?.gatewayId)
  if (!accountId || !gateway) {
    // Names only what is absent: with an account but no gateway, the message holds one name and
    // one export command; with neither, both are joined.
    const missing = [!accountId && "CLOUDFLARE_ACCOUNT_ID", !gateway && "CLOUDFLARE_GATEWAY_ID"].filter(Boolean)
    const commands = missing.map((name) => `export ${name}=<value>`)
    return unusable(`${missing.join(" and ")} missing. Set with: ${commands.join(" && ")}`)
  }
  const apiKey = first(env.CLOUDFLARE_API_TOKEN, env.CF_AIG_TOKEN, stored?.key)
  if (!apiKey) {
    return unusable(
      "CLOUDFLARE_API_TOKEN (or CF_AIG_TOKEN) is required for Cloudflare AI Gateway. Set it via environment variable or run `zodezidez auth cloudflare-ai-gateway`.",
    )
  }

  // Kept by the closure, so later models of this load reuse the gateway made for the first one.
  let sdk: SDK | undefined
  return {
    autoload: true,
    // The SDK object that the caller passes is ignored, since models come from the gateway's own.
    getModel: async (_, id) => {
      sdk ??= await createGateway({ accountId, gateway, apiKey }, options)
      return sdk.languageModel(id)
    },
  }
}

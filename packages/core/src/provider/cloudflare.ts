// Cloudflare's AI Gateway. Its package makes no models itself: it wraps those of one API that serves all providers.
import { parseRecord } from "../util/parse-record.ts"
import { userAgent } from "./headers.ts"
import type { Options, SDK } from "./sdk/object.ts"

export interface GatewayConfig {
  readonly accountId: string
  readonly gateway: string
  readonly apiKey: string
}

/**
 * The option wins over the header, even as an empty object; only null or undefined lets the header
 * count, and then only if it is a string.
 */
export const gatewayMetadata = ({ metadata, headers }: Options) => {
  const header = headers?.["cf-aig-metadata"]
  return metadata ?? (typeof header === "string" ? parseRecord(header) : undefined)
}

/**
 * Picks out the settings meant for the gateway; other options of the provider are not passed on.
 */
export const gatewayOptions = (options: Options) => {
  const { cacheTtl, cacheKey, skipCache, collectLog } = options
  const headers = userAgent("cloudflare-ai-gateway")
  return { metadata: gatewayMetadata(options), cacheTtl, cacheKey, skipCache, collectLog, headers }
}

/** `options` are the provider's. */
export const createGateway = async (config: GatewayConfig, options: Options): Promise<SDK> => {
  const [{ createAiGateway }, { createUnified }] = await Promise.all([
    import("ai-gateway-provider"),
    import("ai-gateway-provider/providers/unified"),
  ])
  const gateway = createAiGateway({ ...config, options: gatewayOptions(options) })
  const unified = createUnified({ apiKey: config.apiKey } as Parameters<typeof createUnified>[0])
  // The unified provider makes the model and the gateway wraps it; both were given the same key.
  return { languageModel: (id) => gateway(unified(id)) }
}

// A first-generation provider with its models, in the shape of the second generation. What has no value is undefined.
import { mapValues } from "../../util/merge.ts"
import type * as Provider from "./provider.ts"
import * as ProviderOptions from "./provider-options.ts"

/**
 * Cuts the fraction off, then clamps to the safe integers: 128000.7 becomes 128000, and 1e30
 * becomes `Number.MAX_SAFE_INTEGER`.
 */
const int = (value: number) => Math.max(Number.MIN_SAFE_INTEGER, Math.min(Number.MAX_SAFE_INTEGER, Math.trunc(value)))

const prices = ({ input, output, cache_read, cache_write }: NonNullable<Provider.Model["cost"]>) => ({
  input,
  output,
  cache: { read: cache_read, write: cache_write },
})

const migrateModel = (model: Provider.Model, providerPackage: string | undefined) => {
  const { id, provider, tool_call, modalities, headers, options, variants, cost, limit } = model
  const { request } = ProviderOptions.get(provider?.npm ?? providerPackage)
  // With `??`, a `tool_call` of `false` counts as a statement. Such a model gets capabilities
  // without tools, where a silent one gets none at all.
  const hasCapabilities = (tool_call ?? modalities?.input ?? modalities?.output) !== undefined
  const large = cost?.context_over_200k
  // Disabled variants are dropped, and the flag is split off so that it never reaches the body.
  // The base price comes first, without a tier; the price above 200,000 tokens follows as a second
  // entry.
  return {
    family: model.family,
    name: model.name,
    api: provider?.npm
      ? { id, type: "aisdk", package: provider.npm, url: provider.api, settings: {} }
      : id === undefined
        ? undefined
        : { id },
    capabilities: hasCapabilities
      ? { tools: tool_call ?? false, input: modalities?.input ?? [], output: modalities?.output ?? [] }
      : undefined,
    request: (headers ?? options) && { headers, body: options && request(options) },
    variants:
      variants &&
      Object.entries(variants).flatMap(([id, { disabled, ...options }]) =>
        disabled ? [] : [{ id, body: request(options) }],
      ),
    cost: cost && [prices(cost), ...(large ? [{ tier: { type: "context", size: 200_000 }, ...prices(large) }] : [])],
    disabled: model.status === "deprecated" || undefined,
    limit: limit && { context: int(limit.context), input: limit.input && int(limit.input), output: int(limit.output) },
  }
}

export const migrateProvider = ({ name, env, npm, api, options, models }: Provider.Info) => {
  // Options are split by package: an API key may end up in a header for one package and in the
  // body for another.
  const { url, settings = {}, headers, body } = ProviderOptions.get(npm).provider(options ?? {})
  // `api` beats an address found in the options. Without a package there is no `api` section, and
  // a written address is dropped.
  return {
    name,
    env,
    api: npm ? { type: "aisdk", package: npm, url: api ?? url, settings } : undefined,
    request: options && { headers, body },
    models: models && mapValues(models, (model) => migrateModel(model, npm)),
  }
}

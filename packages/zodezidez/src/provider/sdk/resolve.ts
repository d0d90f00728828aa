// Makes the SDK object that serves a model: finds the package, prepares its options, and has all its requests sent with
// the provider's time limits. Models of one provider share the object when their options are the same.

import type { Options, SDK } from "@zodezidez/core/provider/sdk/object"
import { loadFactory } from "@zodezidez/core/provider/sdk/package"
import { googleVertexAnthropicBaseURL } from "@zodezidez/core/provider/vertex"
import * as Hash from "@zodezidez/core/util/hash"
import { own } from "@zodezidez/core/util/merge"
import { Schema } from "effect"
import type { Variables } from "../../env/index.ts"
import type { Info, Model } from "../record.ts"
import type { Registry } from "../registry.ts"
import { makeRequest } from "./request.ts"

/**
 * The cause may be anything that was thrown, not just an Error. The message leaves it out and
 * names the provider alone.
 */
export class ProviderInitError extends Schema.TaggedError<ProviderInitError>()("ProviderInitError", {
  providerID: Schema.String,
  cause: Schema.optional(Schema.Defect()),
}) {
  override get message() {
    return `Failed to initialize provider: ${this.providerID}`
  }
}

export const resolveSDK = async (model: Model, registry: Registry, env: Variables): Promise<SDK> => {
  const { providerID, api } = model
  // The lookup, the options, the loading and the factory call all stand inside, so a failure in
  // any of them reaches the caller as a ProviderInitError.
  try {
    const provider = own(registry.providers, providerID)
    if (!provider) throw new Error("The provider is not in the registry")
    const options = prepareOptions(provider, model, registry, env)
    // The model's id is left out, so that models can share an object. Provider and package are in
    // the key because two of them may have equal options.
    const key = Hash.fast(JSON.stringify({ providerID, npm: api.npm, options }))
    const known = registry.sdk.get(key)
    if (known) return known

    // The two limits taken out here go to the request wrapper alone; `timeout` stays in `others`
    // and reaches both the wrapper and the factory.
    const { fetch, chunkTimeout, headerTimeout, ...others } = options
    const create = await loadFactory(api.npm)
    const request = makeRequest({ timeout: others.timeout, chunkTimeout, headerTimeout }, fetch)
    // The options come after `name`, so a name among them replaces the provider's id.
    const sdk = create({ name: providerID, ...others, fetch: request })
    // Stored after the factory has succeeded, so a failed attempt leaves no entry and the next
    // call tries again.
    registry.sdk.set(key, sdk)
    return sdk
  } catch (cause) {
    throw new ProviderInitError({ providerID, cause })
  }
}

export const prepareOptions = (
  provider: Info,
  { api, headers }: Model,
  { loaded }: Pick<Registry, "loaded">,
  env: Variables,
): Options => {
  // A copy, because the steps below set and delete fields, and the provider's record in the
  // registry must not change with them.
  const options: Options = { ...provider.options }
  const isCompatible = api.npm.includes("@ai-sdk/openai-compatible")
  if (provider.id === "google-vertex") {
    if (api.npm === "@ai-sdk/google-vertex/anthropic") {
      options.baseURL ||= googleVertexAnthropicBaseURL(options.project, options.location)
    }
    // The other packages have credentials of their own.
    if (!isCompatible) delete options.fetch
  }
  // An explicit false is respected; a missing value becomes true.
  if (isCompatible && options.includeUsage !== false) options.includeUsage = true

  const address = (typeof options.baseURL === "string" && options.baseURL) || api.url
  // The provider's variables win over the environment. They are computed from the options as they
  // stand here, before the provider's key and the model's headers are added.
  if (address) options.baseURL = fillIn(address, loaded.get(provider.id)?.vars?.(options) ?? {}, env)
  if (!options.apiKey && provider.key) options.apiKey = provider.key
  // Names are compared exactly: the model's "X-A" replaces the provider's "X-A" but would stand
  // beside an "x-a".
  options.headers = { ...options.headers, ...headers }
  return options
}

/** Placeholders without a value stay as they are. */
const fillIn = (address: string, vars: Readonly<Record<string, string>>, env: Variables) =>
  address.replace(/\$\{([^}]+)\}/g, (placeholder, name: string) => own(vars, name) ?? env[name] ?? placeholder)

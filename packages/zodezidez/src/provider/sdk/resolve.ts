// Makes the SDK object that serves a model: finds the package, prepares its options, and has all its requests sent with
// the provider's time limits. Models of one provider share the object when their options are the same.
import * as Npm from "@zodezidez/core/npm"
import * as Hash from "@zodezidez/core/util/hash"
import { own } from "@zodezidez/core/util/merge"
import { Schema } from "effect"
import type { Variables } from "../../env/index.ts"
import { googleVertexAnthropicBaseURL } from "../loader/vertex.ts"
import type { Info, Model } from "../record.ts"
import type { Registry } from "../registry.ts"
import { BUNDLED_PROVIDERS } from "./bundled.ts"
import type { Factory, Options, SDK } from "./object.ts"
import { makeRequest } from "./request.ts"

export class ProviderInitError extends Schema.TaggedError<ProviderInitError>()("ProviderInitError", {
  providerID: Schema.String,
  cause: Schema.optional(Schema.Defect()),
}) {
  override get message() {
    return `Failed to initialize provider: ${this.providerID}`
  }
}

/** Later versions of these packages make models that this server can't call. */
const versions = new Map([["@jerome-benoit/sap-ai-provider", "4.9.1"]])

export const resolveSDK = async (model: Model, registry: Registry, env: Variables): Promise<SDK> => {
  const { providerID, api } = model
  try {
    const provider = own(registry.providers, providerID)
    if (!provider) throw new Error("The provider is not in the registry")
    const options = prepareOptions(provider, model, registry, env)
    const key = Hash.fast(JSON.stringify({ providerID, npm: api.npm, options }))
    const known = registry.sdk.get(key)
    if (known) return known

    const { fetch, chunkTimeout, headerTimeout, ...others } = options
    const create = await factory(api.npm)
    const request = makeRequest({ timeout: others.timeout, chunkTimeout, headerTimeout }, fetch)
    const sdk = create({ name: providerID, ...others, fetch: request })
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
  const options: Options = { ...provider.options }
  const isCompatible = api.npm.includes("@ai-sdk/openai-compatible")
  if (provider.id === "google-vertex") {
    if (api.npm === "@ai-sdk/google-vertex/anthropic") {
      options.baseURL ||= googleVertexAnthropicBaseURL(options.project, options.location)
    }
    // The other packages have credentials of their own.
    if (!isCompatible) delete options.fetch
  }
  if (isCompatible && options.includeUsage !== false) options.includeUsage = true

  const address = (typeof options.baseURL === "string" && options.baseURL) || api.url
  if (address) options.baseURL = fillIn(address, loaded.get(provider.id)?.vars?.(options) ?? {}, env)
  if (!options.apiKey && provider.key) options.apiKey = provider.key
  options.headers = { ...options.headers, ...headers }
  return options
}

/** Placeholders without a value stay as they are. */
const fillIn = (address: string, vars: Readonly<Record<string, string>>, env: Variables) =>
  address.replace(/\$\{([^}]+)\}/g, (placeholder, name: string) => own(vars, name) ?? env[name] ?? placeholder)

const factory = async (name: string): Promise<Factory> => {
  const bundled = BUNDLED_PROVIDERS.get(name)
  if (bundled) return bundled()
  // It will come with this server, under a name that nobody owns on the registry.
  if (name === "@ai-sdk/github-copilot") throw new Error("GitHub Copilot is not supported yet")
  const module: Record<string, unknown> = await import(await location(name))
  const create = Object.entries(module).find(([name]) => name.startsWith("create"))?.[1]
  if (typeof create !== "function") throw new Error(`Package ${name} has no provider factory`)
  return create as Factory
}

const location = async (name: string) => {
  if (name.startsWith("file://")) return name
  const version = versions.get(name)
  const { entrypoint } = await Npm.add(version ? `${name}@${version}` : name)
  if (!entrypoint) throw new Error(`Package ${name} has no import entrypoint`)
  return entrypoint
}

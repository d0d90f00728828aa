// Google's Vertex AI, with Google's own models and with Anthropic's: each needs the user's project and a location.
import type { LanguageEvent } from "../../aisdk.ts"
import type { Options } from "../../provider/sdk/object.ts"
import * as Vertex from "../../provider/vertex.ts"
import { own } from "../../util/merge.ts"
import { build, COMPATIBLE, member } from "./member.ts"

const VERTEX = "@ai-sdk/google-vertex"
const ANTHROPIC = "@ai-sdk/google-vertex/anthropic"

/**
 * Spaces around the id in the catalogue are not sent along.
 */
const language = ({ sdk, model }: LanguageEvent) => sdk.languageModel(model.api.id.trim())

/**
 * The package name only has to contain the compatible one, but the provider's id must match
 * exactly.
 */
const isCompatible = (providerID: string, name: string) => providerID === "google-vertex" && name.includes(COMPATIBLE)

/**
 * The catalogue hook calls this with the request body and the SDK hook with the options, so both
 * look for the place by the same rules.
 */
const placeOf = (options: Options) => ({
  project: Vertex.resolveProject(options, process.env),
  location: Vertex.resolveLocation(options, process.env),
})

/** Without a project, its placeholder stays. */
const replaceVertexVars = (url: string, project: string | undefined, location: string) => {
  const values = Vertex.variables(project, location)
  // A name that `values` does not hold is left in the address as it was written, and the other
  // placeholders are still replaced.
  return url.replace(/\$\{(\w+)\}/g, (placeholder, name: string) => own(values, name) ?? placeholder)
}

export const GoogleVertexPlugin = member({
  id: "google-vertex",
  catalog: ({ provider: { id, api, request } }, name) => {
    if (name !== VERTEX && !isCompatible(id, name)) return
    const { project, location } = placeOf(request.body)
    // Without a project nothing is assigned for it, so the body does not gain an undefined entry.
    // The location is written either way.
    Object.assign(request.body, project && { project }, { location })
    if (api.url) api.url = replaceVertexVars(api.url, project, location)
  },
  // For a compatible package this changes the options of the event in place and returns nothing.
  // It works only while this plugin stands before "openai-compatible" in the list, which then
  // builds with the changed `fetch`.
  sdk: ({ model, package: name, options }) => {
    // The plugin of that package comes later, and makes the SDK object.
    if (isCompatible(model.providerID, name)) options.fetch = Vertex.authFetch(options.fetch)
    if (name !== VERTEX) return undefined
    // The Vertex package is built without the `fetch` of the options. The resolved place is spread
    // last and replaces the configured one.
    const { fetch: _, ...others } = options
    return build(VERTEX, { ...others, ...placeOf(options) })
  },
  language,
})

export const GoogleVertexAnthropicPlugin = member({
  id: "google-vertex-anthropic",
  catalog: ({ provider: { request } }, name) => {
    if (name !== ANTHROPIC) return
    // Anthropic's models have their own resolver here, so their project and location need not
    // equal those of the plugin above.
    const { project, location } = Vertex.anthropicPlace(request.body, process.env)
    Object.assign(request.body, project && { project }, { location })
  },
  sdk: ({ package: name, options }) => {
    if (name !== ANTHROPIC) return undefined
    const { project, location } = Vertex.anthropicPlace(options, process.env)
    // A configured address wins over the one derived from project and location. If neither gives
    // one, the key is left out and not passed as undefined.
    const baseURL = options.baseURL || Vertex.googleVertexAnthropicBaseURL(project, location)
    return build(ANTHROPIC, { ...options, project, location, ...(baseURL && { baseURL }) })
  },
  language,
})

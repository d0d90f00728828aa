// Google's Vertex AI: the user's project and location, and tokens from Google's own credential sources.
import { fetch as platformFetch } from "../util/fetch.ts"
import * as Address from "./addresses.ts"
import { first, type Options } from "./sdk/object.ts"

type Environment = Readonly<Record<string, string | undefined>>
type Fetch = typeof globalThis.fetch

const cloudProject = (env: Environment) => first(env.GOOGLE_CLOUD_PROJECT, env.GCP_PROJECT, env.GCLOUD_PROJECT)
const cloudLocation = (env: Environment) => first(env.GOOGLE_CLOUD_LOCATION, env.VERTEX_LOCATION)

export const resolveProject = (options: Options, env: Environment) =>
  first(options.project, env.GOOGLE_VERTEX_PROJECT, cloudProject(env))

export const resolveLocation = (options: Options, env: Environment) =>
  first(options.location, env.GOOGLE_VERTEX_LOCATION, cloudLocation(env)) ?? "us-central1"

/** Where Anthropic's models run. */
export const anthropicPlace = (options: Options, env: Environment) => ({
  project: first(options.project, cloudProject(env)),
  location: first(options.location, cloudLocation(env)) ?? "global",
})

/** Values for the placeholders of an address. */
export const variables = (project: string | undefined, location: string): Readonly<Record<string, string>> => ({
  ...(project && { GOOGLE_VERTEX_PROJECT: project }),
  GOOGLE_VERTEX_LOCATION: location,
  GOOGLE_VERTEX_ENDPOINT: Address.vertexHost(location),
})

/** The SDK package knows the addresses of single regions only. */
export const googleVertexAnthropicBaseURL = (project: string | undefined, location: string | undefined) => {
  if (!project || (location !== "eu" && location !== "us")) return undefined
  const host = Address.vertexMultiRegionHost(location)
  return `https://${host}/v1/projects/${project}/locations/${location}/publishers/anthropic/models`
}

/** Sends each request with a token of the moment. */
export const authFetch = (send: Fetch = platformFetch): Fetch => {
  let source: Promise<{ getAccessToken: () => Promise<string | null | undefined> }> | undefined
  return async (target, init) => {
    source ??= import("google-auth-library").then(
      ({ GoogleAuth }) => new GoogleAuth({ scopes: [Address.googleScope()] }),
    )
    const token = await (await source).getAccessToken()
    const headers = new Headers(init?.headers)
    headers.set("Authorization", `Bearer ${token}`)
    return send(target, { ...init, headers })
  }
}

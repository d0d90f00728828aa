// Google's Vertex AI: the user's project and location, and tokens from Google's own credential sources.
import { fetch as platformFetch } from "@zodezidez/core/util/fetch"
import * as Address from "../addresses.ts"
import { first, type GetModel, type Loader } from "./loader.ts"

const scopes = ["https://www.googleapis.com/auth/cloud-platform"]

const trimmed: GetModel = (sdk, id) => sdk.languageModel(id.trim())

/** Sends each request with a token of the moment. */
const authorized = (): typeof globalThis.fetch => {
  let source: Promise<{ getAccessToken: () => Promise<string | null | undefined> }> | undefined
  return async (target, init) => {
    source ??= import("google-auth-library").then(({ GoogleAuth }) => new GoogleAuth({ scopes }))
    const token = await (await source).getAccessToken()
    const headers = new Headers(init?.headers)
    headers.set("Authorization", `Bearer ${token}`)
    return platformFetch(target, { ...init, headers })
  }
}

export const googleVertex: Loader = ({ options }, { env }) => {
  const { GOOGLE_VERTEX_PROJECT, GOOGLE_CLOUD_PROJECT, GCP_PROJECT, GCLOUD_PROJECT } = env
  const project = first(options.project, GOOGLE_VERTEX_PROJECT, GOOGLE_CLOUD_PROJECT, GCP_PROJECT, GCLOUD_PROJECT)
  if (!project) return { autoload: false }
  const { GOOGLE_VERTEX_LOCATION, GOOGLE_CLOUD_LOCATION, VERTEX_LOCATION } = env
  const location =
    first(options.location, GOOGLE_VERTEX_LOCATION, GOOGLE_CLOUD_LOCATION, VERTEX_LOCATION) ?? "us-central1"
  return {
    autoload: true,
    options: { project, location, fetch: authorized() },
    getModel: trimmed,
    vars: () => ({
      GOOGLE_VERTEX_PROJECT: project,
      GOOGLE_VERTEX_LOCATION: location,
      GOOGLE_VERTEX_ENDPOINT: Address.vertexHost(location),
    }),
  }
}

export const googleVertexAnthropic: Loader = (_, { env }) => {
  const project = first(env.GOOGLE_CLOUD_PROJECT, env.GCP_PROJECT, env.GCLOUD_PROJECT)
  if (!project) return { autoload: false }
  const location = first(env.GOOGLE_CLOUD_LOCATION, env.VERTEX_LOCATION) ?? "global"
  const baseURL = googleVertexAnthropicBaseURL(project, location)
  return { autoload: true, options: { project, location, ...(baseURL && { baseURL }) }, getModel: trimmed }
}

/** The SDK package knows the addresses of single regions only. */
export const googleVertexAnthropicBaseURL = (project: string | undefined, location: string | undefined) => {
  if (!project || (location !== "eu" && location !== "us")) return undefined
  const host = Address.vertexMultiRegionHost(location)
  return `https://${host}/v1/projects/${project}/locations/${location}/publishers/anthropic/models`
}

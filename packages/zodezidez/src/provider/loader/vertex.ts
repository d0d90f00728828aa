// Google's Vertex AI enters the registry as soon as the user's project is known.
import * as Vertex from "@zodezidez/core/provider/vertex"
import type { GetModel, Loader } from "./loader.ts"

const trimmed: GetModel = (sdk, id) => sdk.languageModel(id.trim())

export const googleVertex: Loader = ({ options }, { env }) => {
  const project = Vertex.resolveProject(options, env)
  if (!project) return { autoload: false }
  const location = Vertex.resolveLocation(options, env)
  return {
    autoload: true,
    options: { project, location, fetch: Vertex.authFetch() },
    getModel: trimmed,
    vars: () => Vertex.variables(project, location),
  }
}

export const googleVertexAnthropic: Loader = (_, { env }) => {
  const { project, location } = Vertex.anthropicPlace({}, env)
  if (!project) return { autoload: false }
  const baseURL = Vertex.googleVertexAnthropicBaseURL(project, location)
  return { autoload: true, options: { project, location, ...(baseURL && { baseURL }) }, getModel: trimmed }
}

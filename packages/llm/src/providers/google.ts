// Google's models, over the Gemini protocol.
import { route } from "../protocols/gemini.ts"
import { credential } from "../route/auth-options.ts"
import { configured, singleRoute } from "./facade.ts"

export const routes = [route]

/**
 * An empty or absent key falls through to the variable, and `auth` among the options replaces
 * both.
 */
export const configure = singleRoute((options) =>
  configured(route, options, credential(options, "GOOGLE_GENERATIVE_AI_API_KEY").header("x-goog-api-key")),
)

export const provider = configure()
export const { id, model } = provider

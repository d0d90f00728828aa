// Anthropic's models, over the Messages protocol.
import { route } from "../protocols/anthropic-messages.ts"
import { credential } from "../route/auth-options.ts"
import { configured, singleRoute } from "./facade.ts"

export const routes = [route]

/**
 * The given key is tried first, then the variable. An `auth` among the options replaces this rule
 * altogether, inside `configured`.
 */
export const configure = singleRoute((options) =>
  configured(route, options, credential(options, "ANTHROPIC_API_KEY").header("x-api-key")),
)

export const provider = configure()
export const { id, model } = provider

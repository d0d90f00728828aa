// xAI's models, over Responses or Chat Completions, without the defaults of OpenAI's own models.
import * as OpenAICompatibleChat from "../protocols/openai-compatible-chat.ts"
import * as OpenAIResponses from "../protocols/openai-responses.ts"
import type { FacadeOptions } from "../provider.ts"
import { bearer } from "../route/auth-options.ts"
import type { Route } from "../route/route.ts"
import { ProviderID } from "../schema/ids.ts"
import { configured } from "./facade.ts"
import { profiles } from "./openai-compatible-profile.ts"

export const id = ProviderID.make("xai")

export const configure = (options: FacadeOptions = {}) => {
  // Replaces the provider and address of the borrowed routes, since the Responses route is
  // OpenAI's own.
  const variant = { provider: id, endpoint: { baseURL: profiles.xai.baseURL } }
  // `options` goes in without `withOpenAIOptions`, so neither `store: false` nor reasoning
  // defaults are added here. A base URL among the options is applied after `variant`.
  const on = (route: Route) => (id: string) =>
    configured(route.with(variant), options, bearer(options, "XAI_API_KEY")).model({ id })
  const responses = on(OpenAIResponses.route)
  // Responses is the default protocol; `chat` has to be chosen explicitly.
  return { id, model: responses, responses, chat: on(OpenAICompatibleChat.route), configure }
}

export const provider = configure()
export const { model, responses, chat } = provider

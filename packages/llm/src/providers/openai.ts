// OpenAI's models, over Responses (HTTP or WebSocket) or Chat Completions.
import * as OpenAIChat from "../protocols/openai-chat.ts"
import * as OpenAIResponses from "../protocols/openai-responses.ts"
import type { FacadeOptions } from "../provider.ts"
import { bearer } from "../route/auth-options.ts"
import type { Route } from "../route/route.ts"
import { ProviderID } from "../schema/ids.ts"
import { configured } from "./facade.ts"
import { withOpenAIOptions } from "./openai-options.ts"

export interface Options extends FacadeOptions {
  readonly queryParams?: Readonly<Record<string, string>> | undefined
}

export const id = ProviderID.make("openai")
export const routes = [OpenAIResponses.route, OpenAIResponses.webSocketRoute, OpenAIChat.route]

/**
 * Starts from the plain routes on each call, so options of an earlier `configure` are not carried
 * over to the next.
 */
export const configure = ({ queryParams: query, ...options }: Options = {}) => {
  // The route is finished only when a model ID is known, since the default options depend on it.
  // `textVerbosity` permits the verbosity default; it does not force one on models that fail the
  // test in `gpt5DefaultOptions`.
  const on = (route: Route, textVerbosity: boolean) => (id: string) =>
    configured(route, withOpenAIOptions(id, options, { textVerbosity }), bearer(options, "OPENAI_API_KEY"))
      .with({ endpoint: { query } })
      .model({ id })
  const responses = on(OpenAIResponses.route, true)
  const responsesWebSocket = on(OpenAIResponses.webSocketRoute, true)
  // `model` is the HTTP Responses variant; Chat Completions and the WebSocket have to be asked for
  // by name.
  return { id, model: responses, responses, responsesWebSocket, chat: on(OpenAIChat.route, false), configure }
}

export const provider = configure()
export const { model, responses, responsesWebSocket, chat } = provider

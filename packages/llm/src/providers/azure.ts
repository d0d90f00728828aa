// OpenAI's models as deployed in an Azure resource.
import * as OpenAIChat from "../protocols/openai-chat.ts"
import * as OpenAIResponses from "../protocols/openai-responses.ts"
import type { FacadeOptions } from "../provider.ts"
import * as RouteAuth from "../route/auth.ts"
import { credential } from "../route/auth-options.ts"
import type { Route } from "../route/route.ts"
import { ProviderID } from "../schema/ids.ts"
import { configured } from "./facade.ts"
import { withOpenAIOptions } from "./openai-options.ts"

/**
 * `resourceName` yields the address when there is no `baseURL`, and `useCompletionUrls` decides
 * which protocol `model` speaks.
 */
export interface Options extends FacadeOptions {
  readonly resourceName?: string | undefined
  readonly apiVersion?: string | undefined
  readonly queryParams?: Readonly<Record<string, string>> | undefined
  readonly useCompletionUrls?: boolean | undefined
}

export const id = ProviderID.make("azure")

/**
 * Drops an authorization header that is already on the request, such as one from the caller's
 * `headers`, so that `api-key` remains the credential.
 */
const withoutBearer = RouteAuth.remove("authorization")
// The empty base URL takes the place of OpenAI's, where an Azure key must never go.
const variant = { provider: id, auth: withoutBearer, endpoint: { baseURL: "", query: { "api-version": "v1" } } }
const responsesRoute = OpenAIResponses.route.with({ ...variant, id: "azure-openai-responses" })
const chatRoute = OpenAIChat.route.with({ ...variant, id: "azure-openai-chat" })
export const routes = [responsesRoute, chatRoute]

export const configure = ({ resourceName, apiVersion, queryParams, useCompletionUrls, ...options }: Options = {}) => {
  const resource = resourceName?.trim()
  // A resource name of blanks trims to an empty string, which leaves the base URL empty, and
  // `model` then throws instead of making a model without an address.
  const baseURL = options.baseURL ?? (resource && `https://${resource}.openai.azure.com/openai/v1`)
  // `queryParams` is spread last, so its `api-version` beats `apiVersion`: "1" there and "2" here
  // sends 2.
  const query = { ...(apiVersion && { "api-version": apiVersion }), ...queryParams }
  const auth = withoutBearer.andThen(credential(options, "AZURE_OPENAI_API_KEY").header("api-key"))
  // The options are worked out for each model ID, as the defaults depend on its text. No switches
  // are passed, so no verbosity is set by default.
  const on = (route: Route) => (id: string) =>
    configured(route, withOpenAIOptions(id, options), auth).with({ endpoint: { baseURL, query } }).model({ id })
  const responses = on(responsesRoute)
  const chat = on(chatRoute)
  return { id, model: useCompletionUrls === true ? chat : responses, responses, chat, configure }
}

export const provider = { id, configure }

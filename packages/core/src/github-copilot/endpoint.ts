// Where a model sends its requests, and how: each once, as JSON. Trying again is the caller's business.
import type { LanguageModelV3CallOptions } from "@ai-sdk/provider"
import { combineHeaders, type FetchFunction, postJsonToApi, type ResponseHandler } from "@ai-sdk/provider-utils"
import { failedResponseHandler } from "./openai-error.ts"

export interface Endpoint {
  readonly provider: string
  /**
   * A function and not a value, so the headers are built afresh for each request.
   */
  readonly headers: () => Record<string, string | undefined>
  readonly url: (request: { readonly path: string; readonly modelId: string }) => string
  readonly fetch?: FetchFunction | undefined
}

/**
 * Builds the address from the config, sends the body once and hands a successful answer to the
 * caller's handler. A failing status is read by `failedResponseHandler` and rejects.
 */
export const post = async <T>(
  { config, modelId }: { readonly config: Endpoint; readonly modelId: string },
  path: string,
  body: unknown,
  { headers, abortSignal }: LanguageModelV3CallOptions,
  successfulResponseHandler: ResponseHandler<T>,
) => {
  const url = config.url({ path, modelId })
  // The caller's headers come second in the merge, so they replace a configured header of the same
  // name.
  const { value, rawValue, responseHeaders } = await postJsonToApi({
    url,
    headers: combineHeaders(config.headers(), headers),
    body,
    failedResponseHandler,
    successfulResponseHandler,
    ...(abortSignal && { abortSignal }),
    ...(config.fetch && { fetch: config.fetch }),
  })
  // `url` goes back too, because `doGenerate` names it in the error it throws itself.
  return { url, value, rawValue, headers: responseHeaders ?? {} }
}

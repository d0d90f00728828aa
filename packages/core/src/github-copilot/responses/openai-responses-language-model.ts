// Copilot's Responses model. It keeps nothing between calls, so one object serves many at once.
import { APICallError, type LanguageModelV3, type LanguageModelV3CallOptions } from "@ai-sdk/provider"
import { createEventSourceResponseHandler, createJsonResponseHandler, generateId } from "@ai-sdk/provider-utils"
import { type Endpoint, post } from "../endpoint.ts"
import { partStream } from "../part-stream.ts"
import { type Reading, readAnswer, responseMetadata } from "./answer.ts"
import { getArgs } from "./request.ts"
import { ResponsesStream } from "./stream.ts"
import { answerSchema, eventSchema } from "./wire.ts"

export interface ResponsesConfig extends Endpoint {
  /** The data of a file that begins with one of these is the id of an upload. */
  readonly fileIdPrefixes?: ReadonlyArray<string>
  /**
   * Replaces the SDK's generator for the ids of sources, for instance to make them predictable.
   */
  readonly generateId?: () => string
}

const PATH = "/responses"
const WEB = /^https?:\/\/.*$/

export class OpenAIResponsesLanguageModel implements LanguageModelV3 {
  readonly specificationVersion = "v3"
  /**
   * Addresses that match are passed on to the service as they are; the SDK downloads others and
   * hands over their data.
   */
  readonly supportedUrls = { "image/*": [WEB], "application/pdf": [WEB] }
  readonly modelId: string
  readonly config: ResponsesConfig
  readonly provider: string

  constructor(modelId: string, config: ResponsesConfig) {
    this.modelId = modelId
    this.config = config
    this.provider = config.provider
  }

  /**
   * Builds the request, posts it and reads the whole answer. The same `getArgs` serves streaming,
   * so both ways send the same arguments apart from `stream`.
   */
  async doGenerate(options: LanguageModelV3CallOptions) {
    const { args, warnings, webSearchToolName } = await getArgs(this, options)
    const handler = createJsonResponseHandler(answerSchema)
    const { url, value, rawValue, headers } = await post(this, PATH, args, options, handler)
    // The service can report a failure in the body of a successful response, which the handler for
    // failed statuses never sees. It is turned into the same kind of error here, marked as not
    // worth retrying.
    if (value.error) {
      throw new APICallError({
        message: value.error.message,
        url,
        requestBodyValues: args,
        statusCode: 400,
        responseHeaders: headers,
        responseBody: JSON.stringify(rawValue),
        isRetryable: false,
      })
    }
    return {
      ...readAnswer(value, this.#reading(options, webSearchToolName)),
      request: { body: args },
      response: { ...responseMetadata(value), headers, body: rawValue },
      warnings,
    }
  }

  /**
   * Resolves once the response has begun; the events are read as the caller consumes the stream. A
   * failure after that point appears in the stream and doesn't reject this promise.
   */
  async doStream(options: LanguageModelV3CallOptions) {
    const { args, warnings, webSearchToolName } = await getArgs(this, options)
    const handler = createEventSourceResponseHandler(eventSchema)
    const { value, headers } = await post(this, PATH, { ...args, stream: true }, options, handler)
    const call = { warnings, includeRawChunks: options.includeRawChunks }
    // A new `ResponsesStream` for each call keeps the state of parallel streams apart.
    return {
      stream: partStream(value, call, (emit) => new ResponsesStream(emit, this.#reading(options, webSearchToolName))),
      request: { body: args },
      response: { headers },
    }
  }

  /**
   * The default name applies when `getArgs` gives none. Any truthy `logprobs` option turns
   * collecting on, so 1 and true do, while 0 and false don't.
   */
  #reading({ providerOptions }: LanguageModelV3CallOptions, webSearchToolName = "web_search"): Reading {
    return {
      webSearchToolName,
      collectsLogprobs: Boolean(providerOptions?.copilot?.logprobs),
      generateId: this.config.generateId ?? generateId,
    }
  }
}

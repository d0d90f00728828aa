// Copilot's chat-completions model. It keeps nothing between calls, so one object serves many at once.
import type { LanguageModelV3, LanguageModelV3CallOptions } from "@ai-sdk/provider"
import { createEventSourceResponseHandler, createJsonResponseHandler } from "@ai-sdk/provider-utils"
import { type Endpoint, post } from "../endpoint.ts"
import { partStream } from "../part-stream.ts"
import { getResponseMetadata, readAnswer } from "./answer.ts"
import { getArgs } from "./request.ts"
import { ChatStream } from "./stream.ts"
import { chunkSchema, OpenAICompatibleChatResponseSchema } from "./wire.ts"

/**
 * Both flags may be left out, which counts as off: no usage is asked for in a stream, and a JSON
 * schema is dropped with a warning.
 */
export interface ChatConfig extends Endpoint {
  readonly includeUsage?: boolean
  readonly supportsStructuredOutputs?: boolean
}

const PATH = "/chat/completions"

export class OpenAICompatibleChatLanguageModel implements LanguageModelV3 {
  readonly specificationVersion = "v3"
  /**
   * With no address patterns listed here, the AI SDK downloads linked files itself and passes
   * their bytes in the prompt.
   */
  readonly supportedUrls = {}
  readonly modelId: string
  readonly config: ChatConfig
  readonly provider: string
  readonly providerOptionsName: string

  constructor(modelId: string, config: ChatConfig) {
    this.modelId = modelId
    this.config = config
    this.provider = config.provider
    // The part before the first dot, so "openai-compatible.chat" gives "openai-compatible". Call
    // options are looked up under this name and metadata is handed back under it, so changing it
    // breaks callers on both sides.
    this.providerOptionsName = config.provider.split(".")[0]!.trim()
  }

  async doGenerate(options: LanguageModelV3CallOptions) {
    const { args, warnings } = await getArgs(this, options)
    const handler = createJsonResponseHandler(OpenAICompatibleChatResponseSchema)
    const { value, rawValue, headers } = await post(this, PATH, args, options, handler)
    return {
      ...readAnswer(value, this.providerOptionsName),
      request: { body: JSON.stringify(args) },
      response: { ...getResponseMetadata(value), headers, body: rawValue },
      warnings,
    }
  }

  async doStream(options: LanguageModelV3CallOptions) {
    const { args, warnings } = await getArgs(this, options)
    // The streaming fields come after the arguments, so an option passed through as "stream" can't
    // turn streaming off. Without includeUsage the last spread adds no key.
    const body = { ...args, stream: true, ...(this.config.includeUsage && { stream_options: { include_usage: true } }) }
    const { value, headers } = await post(this, PATH, body, options, createEventSourceResponseHandler(chunkSchema))
    const call = { warnings, includeRawChunks: options.includeRawChunks }
    // A ChatStream holds the state of one answer, so each call makes its own; sharing one would
    // mix the blocks of parallel calls.
    return {
      stream: partStream(value, call, (emit) => new ChatStream(emit, this.providerOptionsName)),
      request: { body },
      response: { headers },
    }
  }
}

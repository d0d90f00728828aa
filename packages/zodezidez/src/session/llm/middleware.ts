// What happens between the SDK and the provider's package: messages and tools get the form that the model's family takes.
import { InvalidResponseDataError, type LanguageModelV3StreamPart } from "@ai-sdk/provider"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { readToolInput } from "@zodezidez/llm/utils/tool-input"
import type { LanguageModelMiddleware } from "ai"
import type * as Provider from "../../provider/provider.ts"
import * as ProviderTransform from "../../provider/transform.ts"

/** Gets the calls that could not be understood, and tells the model what was wrong. The model needn't see it. */
export const INVALID_TOOL = "invalid"

export const middleware = (model: Provider.Model, options: ProviderTransform.CallOptions): LanguageModelMiddleware => ({
  specificationVersion: "v3",
  transformParams: async ({ type, params }) => {
    if (type !== "stream") return params
    const { tools = [], toolChoice, ...others } = params
    const visible = tools.filter(({ name }) => name !== INVALID_TOOL)
    return {
      ...others,
      prompt: ProviderTransform.message(params.prompt, model, options),
      ...(visible.length > 0 && { tools: visible, ...(toolChoice && { toolChoice }) }),
    }
  },
  wrapStream: async ({ doStream, params }) => {
    const { stream, ...others } = await doStream()
    return { ...others, stream: stream.pipeThrough(runEveryCall(params.maxOutputTokens)) }
  },
})

/** Around an error that came when the provider had begun to answer, and so had accepted the request. */
export class BrokenAnswer extends Error {}

type ToolCall = Extract<LanguageModelV3StreamPart, { readonly type: "tool-call" }>

/** Nothing for a call that isn't whole. */
const readCall = (call: ToolCall): ToolCall | undefined => {
  try {
    return { ...call, input: JSON.stringify(readToolInput(call.input)) }
  } catch {
    return undefined
  }
}

/** What has arrived of the call is left out: it would fill the history, and the model has to write it anew anyway. */
const cutOff = (call: ToolCall, limit: number | undefined): ToolCall => {
  const reached = `Your answer reached the output limit${limit === undefined ? "" : ` of ${limit} tokens`}`
  const error = `${reached} in the middle of this call, so it was not run. Do the same in several smaller calls.`
  return { ...call, toolName: INVALID_TOOL, input: JSON.stringify({ tool: call.toolName, error }) }
}

/**
 * The SDK runs tools only where the provider says that the answer ended for their sake. Some say nothing, and a model
 * that has reached its output limit has still made the calls before.
 */
const runEveryCall = (limit: number | undefined) => {
  let hasBegun = false
  let called = false
  /** Only the end of the answer tells why they are not whole. */
  const broken: Array<ToolCall> = []
  return new TransformStream<LanguageModelV3StreamPart, LanguageModelV3StreamPart>({
    transform: (part, controller) => {
      if (part.type === "tool-call" && !part.providerExecuted) {
        called = true
        const call = readCall(part)
        return call ? controller.enqueue(call) : void broken.push(part)
      }
      // The first chunk of an answer, which often has no words yet.
      hasBegun ||= part.type === "response-metadata"
      // The package itself says that of a stream that only stopped.
      if (part.type === "error" && (hasBegun || InvalidResponseDataError.isInstance(part.error))) {
        const error = new BrokenAnswer(errorMessage(part.error), { cause: part.error })
        return controller.enqueue({ ...part, error })
      }
      if (part.type !== "finish") return controller.enqueue(part)
      const { unified } = part.finishReason
      for (const call of broken) controller.enqueue(unified === "length" ? cutOff(call, limit) : call)
      const isCutShort = called && ["length", "other"].includes(unified)
      controller.enqueue(isCutShort ? { ...part, finishReason: { ...part.finishReason, unified: "tool-calls" } } : part)
    },
  })
}

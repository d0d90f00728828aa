// What happens between the SDK and the provider's package: messages and tools get the form that the model's family takes.
import type { LanguageModelV3StreamPart } from "@ai-sdk/provider"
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
  wrapStream: async ({ doStream }) => {
    const { stream, ...others } = await doStream()
    return { ...others, stream: stream.pipeThrough(runEveryCall()) }
  },
})

/**
 * The SDK runs tools only where the provider says that the answer ended for their sake. Some say nothing, and a model
 * that has reached its output limit has still made the calls before.
 */
const runEveryCall = () => {
  let called = false
  return new TransformStream<LanguageModelV3StreamPart, LanguageModelV3StreamPart>({
    transform: (part, controller) => {
      if (part.type === "tool-call" && !part.providerExecuted) called = true
      const cutShort = part.type === "finish" && ["length", "other"].includes(part.finishReason.unified)
      controller.enqueue(
        called && cutShort ? { ...part, finishReason: { ...part.finishReason, unified: "tool-calls" } } : part,
      )
    },
  })
}

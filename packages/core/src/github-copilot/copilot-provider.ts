// The SDK provider for GitHub Copilot, known to the server as the package "@ai-sdk/github-copilot". Its two models
// speak the chat and Responses protocols with Copilot's additions. Reach it by `import()`: it loads the SDK's helpers.
import { type FetchFunction, withUserAgentSuffix } from "@ai-sdk/provider-utils"
import { OpenAICompatibleChatLanguageModel } from "./chat/openai-compatible-chat-language-model.ts"
import type { Endpoint } from "./endpoint.ts"
import { OpenAIResponsesLanguageModel } from "./responses/openai-responses-language-model.ts"

export const VERSION = "0.1.0"

export interface ProviderOptions {
  readonly baseURL?: string | undefined
  readonly apiKey?: string | undefined
  readonly headers?: Readonly<Record<string, string>> | undefined
  readonly name?: string | undefined
  readonly fetch?: FetchFunction | undefined
}

export const createOpenaiCompatible = (options: ProviderOptions = {}) => {
  const { name = "openai-compatible", apiKey, fetch } = options
  const baseURL = (options.baseURL ?? "https://api.openai.com/v1").replace(/\/$/, "")
  if (!baseURL) throw new Error("baseURL is required")
  const headers = { ...(apiKey && { Authorization: `Bearer ${apiKey}` }), ...options.headers }

  const endpoint = (kind: string): Endpoint => ({
    provider: `${name}.${kind}`,
    headers: () => withUserAgentSuffix(headers, `ai-sdk/openai-compatible/${VERSION}`),
    url: ({ path }) => baseURL + path,
    fetch,
  })
  const chat = (modelId: string) => new OpenAICompatibleChatLanguageModel(modelId, endpoint("chat"))
  const responses = (modelId: string) => new OpenAIResponsesLanguageModel(modelId, endpoint("responses"))
  return Object.assign((modelId: string) => chat(modelId), { languageModel: chat, chat, responses })
}

// The SDK packages that come with the server. Each is loaded when a model first needs it: together they take more time
// and memory than the rest of a start.
import type { Factory } from "./object.ts"

/**
 * Changes only the type and returns the very function it was given: the delay comes from the arrow
 * functions below, and nothing is cached here. The factories differ in the options they take, and
 * the way through `unknown` brings them under the one type `Factory`. The compiler therefore
 * doesn't check that an export fits that type; a wrong one would show only in use.
 */
const lazily = (load: () => Promise<unknown>) => load as () => Promise<Factory>

export const BUNDLED_PROVIDERS: ReadonlyMap<string, () => Promise<Factory>> = new Map([
  ["@ai-sdk/amazon-bedrock", lazily(async () => (await import("@ai-sdk/amazon-bedrock")).createAmazonBedrock)],
  [
    "@ai-sdk/amazon-bedrock/mantle",
    lazily(async () => (await import("@ai-sdk/amazon-bedrock/mantle")).createBedrockMantle),
  ],
  ["@ai-sdk/anthropic", lazily(async () => (await import("@ai-sdk/anthropic")).createAnthropic)],
  ["@ai-sdk/azure", lazily(async () => (await import("@ai-sdk/azure")).createAzure)],
  // Our own, under the name that the catalogue gives it.
  [
    "@ai-sdk/github-copilot",
    lazily(async () => (await import("../../github-copilot/copilot-provider.ts")).createOpenaiCompatible),
  ],
  ["@ai-sdk/google", lazily(async () => (await import("@ai-sdk/google")).createGoogleGenerativeAI)],
  ["@ai-sdk/google-vertex", lazily(async () => (await import("@ai-sdk/google-vertex")).createVertex)],
  [
    "@ai-sdk/google-vertex/anthropic",
    lazily(async () => (await import("@ai-sdk/google-vertex/anthropic")).createVertexAnthropic),
  ],
  ["@ai-sdk/openai", lazily(async () => (await import("@ai-sdk/openai")).createOpenAI)],
  ["@ai-sdk/openai-compatible", lazily(async () => (await import("@ai-sdk/openai-compatible")).createOpenAICompatible)],
  ["@openrouter/ai-sdk-provider", lazily(async () => (await import("@openrouter/ai-sdk-provider")).createOpenRouter)],
  ["@ai-sdk/xai", lazily(async () => (await import("@ai-sdk/xai")).createXai)],
  ["@ai-sdk/mistral", lazily(async () => (await import("@ai-sdk/mistral")).createMistral)],
  ["@ai-sdk/groq", lazily(async () => (await import("@ai-sdk/groq")).createGroq)],
  ["@ai-sdk/deepinfra", lazily(async () => (await import("@ai-sdk/deepinfra")).createDeepInfra)],
  ["@ai-sdk/cerebras", lazily(async () => (await import("@ai-sdk/cerebras")).createCerebras)],
  ["@ai-sdk/cohere", lazily(async () => (await import("@ai-sdk/cohere")).createCohere)],
  ["@ai-sdk/gateway", lazily(async () => (await import("@ai-sdk/gateway")).createGateway)],
  ["@ai-sdk/togetherai", lazily(async () => (await import("@ai-sdk/togetherai")).createTogetherAI)],
  ["@ai-sdk/perplexity", lazily(async () => (await import("@ai-sdk/perplexity")).createPerplexity)],
  ["@ai-sdk/vercel", lazily(async () => (await import("@ai-sdk/vercel")).createVercel)],
  ["@ai-sdk/alibaba", lazily(async () => (await import("@ai-sdk/alibaba")).createAlibaba)],
  ["ai-gateway-provider", lazily(async () => (await import("ai-gateway-provider")).createAiGateway)],
  ["venice-ai-sdk-provider", lazily(async () => (await import("venice-ai-sdk-provider")).createVenice)],
])

// The key under which each SDK package looks for its options, in a call and in the messages. A package without one here
// goes by the provider's id.
const keys = new Map([
  ["@ai-sdk/github-copilot", "copilot"],
  ["@ai-sdk/azure", "azure"],
  ["@ai-sdk/openai", "openai"],
  ["@ai-sdk/amazon-bedrock/mantle", "openai"],
  ["@ai-sdk/amazon-bedrock", "bedrock"],
  ["@ai-sdk/anthropic", "anthropic"],
  ["@ai-sdk/google-vertex/anthropic", "anthropic"],
  ["@ai-sdk/google-vertex", "vertex"],
  ["@ai-sdk/google", "google"],
  ["@ai-sdk/alibaba", "alibaba"],
  ["@ai-sdk/cerebras", "cerebras"],
  ["@ai-sdk/cohere", "cohere"],
  ["@ai-sdk/deepinfra", "deepinfra"],
  ["@ai-sdk/groq", "groq"],
  ["@ai-sdk/mistral", "mistral"],
  ["@ai-sdk/perplexity", "perplexity"],
  ["@ai-sdk/togetherai", "togetherai"],
  ["@ai-sdk/vercel", "vercel"],
  ["@ai-sdk/xai", "xai"],
  ["venice-ai-sdk-provider", "venice"],
  ["@ai-sdk/gateway", "gateway"],
  ["@openrouter/ai-sdk-provider", "openrouter"],
  ["ai-gateway-provider", "openaiCompatible"],
])

export const sdkKey = (npm: string) => keys.get(npm)

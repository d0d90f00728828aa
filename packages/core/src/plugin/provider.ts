// The plugins that adapt the catalogue and the SDK packages to each provider. The order counts: those that prepare
// options or make an SDK object of their own come before "openai-compatible", and "dynamic-provider" takes what is left.
import { KiloPlugin, LLMGatewayPlugin, NvidiaPlugin, ZenmuxPlugin } from "./provider/aggregators.ts"
import { AmazonBedrockPlugin } from "./provider/amazon-bedrock.ts"
import { AzureCognitiveServicesPlugin, AzurePlugin } from "./provider/azure.ts"
import { CloudflareAIGatewayPlugin, CloudflareWorkersAIPlugin } from "./provider/cloudflare.ts"
import { GitLabPlugin } from "./provider/gitlab.ts"
import { GoogleVertexAnthropicPlugin, GoogleVertexPlugin } from "./provider/google-vertex.ts"
import { OpenAIPlugin } from "./provider/openai.ts"
import * as Packages from "./provider/packages.ts"
import { SapAICorePlugin } from "./provider/sap-ai-core.ts"
import { SnowflakeCortexPlugin } from "./provider/snowflake-cortex.ts"
import { ZodezidezPlugin } from "./provider/zodezidez.ts"

export const ProviderPlugins = [
  Packages.AlibabaPlugin,
  AmazonBedrockPlugin,
  Packages.AnthropicPlugin,
  AzureCognitiveServicesPlugin,
  AzurePlugin,
  Packages.CerebrasPlugin,
  CloudflareAIGatewayPlugin,
  CloudflareWorkersAIPlugin,
  Packages.CoherePlugin,
  Packages.DeepInfraPlugin,
  Packages.GatewayPlugin,
  Packages.GithubCopilotPlugin,
  GitLabPlugin,
  Packages.GooglePlugin,
  GoogleVertexAnthropicPlugin,
  GoogleVertexPlugin,
  Packages.GroqPlugin,
  KiloPlugin,
  LLMGatewayPlugin,
  Packages.MistralPlugin,
  NvidiaPlugin,
  ZodezidezPlugin,
  SnowflakeCortexPlugin,
  Packages.OpenAICompatiblePlugin,
  OpenAIPlugin,
  Packages.OpenRouterPlugin,
  Packages.PerplexityPlugin,
  SapAICorePlugin,
  Packages.TogetherAIPlugin,
  Packages.VercelPlugin,
  Packages.VenicePlugin,
  Packages.XAIPlugin,
  ZenmuxPlugin,
  Packages.DynamicProviderPlugin,
]

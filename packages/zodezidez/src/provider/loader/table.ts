// The custom loaders by provider, in the order in which providers that need no set-up enter the registry.
import { selectCopilotModel } from "@zodezidez/core/provider/copilot-api"
import {
  ANTHROPIC_BETA,
  attribution,
  CEREBRAS_INTEGRATION,
  LLMGATEWAY_SOURCE,
  lowerCaseAttribution,
  NVIDIA_BILLING,
} from "@zodezidez/core/provider/headers"
import { construct, type LanguageModel, type SDK } from "@zodezidez/core/provider/sdk/object"
import { shareKey } from "@zodezidez/core/provider/shared-key"
import { azure, azureCognitiveServices } from "./azure.ts"
import { amazonBedrock } from "./bedrock.ts"
import { cloudflareAIGateway, cloudflareWorkersAI } from "./cloudflare.ts"
import { gitlab } from "./gitlab.ts"
import { apiCredential, configured, type GetModel, type Loader } from "./loader.ts"
import { snowflakeCortex } from "./snowflake.ts"
import { googleVertex, googleVertexAnthropic } from "./vertex.ts"

/**
 * Set as `headerTimeout` by the "openai" entry alone; the other entries of the table leave that
 * option out.
 */
export const OPENAI_HEADER_TIMEOUT_DEFAULT = 300_000

/**
 * Asks for the Responses API whatever the model, for the entries that make no choice by model or
 * option.
 */
const responses: GetModel = (sdk, id) => construct(sdk, id, "responses")

/**
 * For providers that need nothing but fixed headers. The headers are settled when the table is
 * built, and neither the provider nor the set-up is looked at.
 */
const withHeaders =
  (headers: Readonly<Record<string, string>>): Loader =>
  () => ({ autoload: false, options: { headers } })

/** The maker's own gateway. Without a key, its free models can still be used. */
const gateway: Loader = (provider, setup) => {
  // One sign is enough: a variable that the provider names, any stored credential, or an `apiKey`
  // in the configuration.
  const hasKey =
    provider.env.some((name) => setup.env[name]) || setup.credential || configured(setup, "zodezidez").apiKey
  if (!hasKey) {
    // Deletes from the provider itself, so the registry sees the shorter list too. Only the input
    // price counts: a model at 0 stays, one at 1 goes. `Object.entries` has made its list
    // beforehand, so deleting doesn't disturb the loop.
    for (const [id, model] of Object.entries(provider.models)) {
      if (model.cost.input !== 0) delete provider.models[id]
    }
  }
  // Has to follow the deletion, because a provider left without models must not load by itself.
  return { autoload: Object.keys(provider.models).length > 0, options: hasKey ? {} : { apiKey: "public" } }
}

/**
 * The endpoint is read from the model's record and not from the options, so one provider can serve
 * models through different APIs.
 */
export const selectCopilotLanguageModel: GetModel = (sdk, id, _, { api }) => selectCopilotModel(sdk, id, api.endpoint)

const sapAICore: Loader = (_, setup) => {
  // Puts the stored key where the SDK package reads it, in the process environment, which is why
  // the key isn't among the options below.
  const key = shareKey("AICORE_SERVICE_KEY", apiCredential(setup)?.key)
  const { AICORE_DEPLOYMENT_ID: deploymentId, AICORE_RESOURCE_GROUP: resourceGroup } = process.env
  return {
    autoload: Boolean(key),
    options: key ? { deploymentId, resourceGroup } : {},
    // This SDK object is itself the function that makes a model, so it is called directly instead
    // of through a named constructor.
    getModel: (sdk, id) => (sdk as SDK & ((id: string) => LanguageModel))(id),
  }
}

/**
 * A `Map` keeps its entries in the order written, so moving a line changes the order of
 * registration. An id without an entry has no custom loader. An entry with `autoload: false` still
 * matters, as its headers, options or `getModel` serve a provider that enters by a key or a
 * configuration.
 */
export const custom: ReadonlyMap<string, Loader> = new Map<string, Loader>([
  ["anthropic", withHeaders(ANTHROPIC_BETA)],
  ["zodezidez", gateway],
  [
    "openai",
    () => ({ autoload: false, options: { headerTimeout: OPENAI_HEADER_TIMEOUT_DEFAULT }, getModel: responses }),
  ],
  ["meta", () => ({ autoload: false, getModel: responses })],
  ["xai", () => ({ autoload: false, getModel: responses })],
  ["github-copilot", () => ({ autoload: false, getModel: selectCopilotLanguageModel })],
  ["azure", azure],
  ["azure-cognitive-services", azureCognitiveServices],
  ["amazon-bedrock", amazonBedrock],
  ["llmgateway", () => ({ autoload: false, options: { headers: attribution(LLMGATEWAY_SOURCE) } })],
  ["openrouter", () => ({ autoload: false, options: { headers: attribution() } })],
  [
    "nvidia",
    ({ source }) => ({
      autoload: source === "config",
      options: { headers: attribution(NVIDIA_BILLING) },
    }),
  ],
  ["vercel", () => ({ autoload: false, options: { headers: lowerCaseAttribution() } })],
  ["google-vertex", googleVertex],
  ["google-vertex-anthropic", googleVertexAnthropic],
  ["sap-ai-core", sapAICore],
  ["zenmux", () => ({ autoload: false, options: { headers: attribution() } })],
  ["gitlab", gitlab],
  ["cloudflare-workers-ai", cloudflareWorkersAI],
  ["cloudflare-ai-gateway", cloudflareAIGateway],
  ["cerebras", withHeaders(CEREBRAS_INTEGRATION)],
  ["kilo", () => ({ autoload: false, options: { headers: attribution() } })],
  ["snowflake-cortex", snowflakeCortex],
])

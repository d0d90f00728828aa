// The custom loaders by provider, in the order in which providers that need no set-up enter the registry.
import * as Address from "../addresses.ts"
import { construct, type LanguageModel, type SDK } from "../sdk/object.ts"
import { azure, azureCognitiveServices } from "./azure.ts"
import { amazonBedrock } from "./bedrock.ts"
import { apiCredential, configured, type GetModel, type Loader } from "./loader.ts"
import { shareKey } from "./shared-key.ts"
import { googleVertex, googleVertexAnthropic } from "./vertex.ts"

export const OPENAI_HEADER_TIMEOUT_DEFAULT = 300_000

const responses: GetModel = (sdk, id) => construct(sdk, id, "responses")

const withHeaders =
  (headers: Readonly<Record<string, string>>): Loader =>
  () => ({ autoload: false, options: { headers } })

/** Aggregators show which application a request came from. */
const attribution = (others: Readonly<Record<string, string>> = {}) => {
  const address = Address.website()
  return { ...(address && { "HTTP-Referer": address }), "X-Title": "zodezidez", ...others }
}

/** The maker's own gateway. Without a key, its free models can still be used. */
const gateway: Loader = (provider, setup) => {
  const hasKey =
    provider.env.some((name) => setup.env[name]) || setup.credential || configured(setup, "zodezidez").apiKey
  if (!hasKey) {
    for (const [id, model] of Object.entries(provider.models)) {
      if (model.cost.input !== 0) delete provider.models[id]
    }
  }
  return { autoload: Object.keys(provider.models).length > 0, options: hasKey ? {} : { apiKey: "public" } }
}

export const selectCopilotLanguageModel: GetModel = (sdk, id, _, { api }) => {
  const isRecent = Number(/^gpt-(\d+)/.exec(id)?.[1]) >= 5 && !id.startsWith("gpt-5-mini")
  const usual = isRecent ? "responses" : "chat"
  return construct(sdk, id, ...(api.endpoint ? ([api.endpoint, usual] as const) : ([usual] as const)))
}

const sapAICore: Loader = (_, setup) => {
  const key = shareKey("AICORE_SERVICE_KEY", apiCredential(setup)?.key)
  const { AICORE_DEPLOYMENT_ID: deploymentId, AICORE_RESOURCE_GROUP: resourceGroup } = process.env
  return {
    autoload: Boolean(key),
    options: key ? { deploymentId, resourceGroup } : {},
    getModel: (sdk, id) => (sdk as SDK & ((id: string) => LanguageModel))(id),
  }
}

export const custom: ReadonlyMap<string, Loader> = new Map<string, Loader>([
  [
    "anthropic",
    withHeaders({ "anthropic-beta": "interleaved-thinking-2025-05-14,fine-grained-tool-streaming-2025-05-14" }),
  ],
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
  ["llmgateway", () => ({ autoload: false, options: { headers: attribution({ "X-Source": "zodezidez" }) } })],
  ["openrouter", () => ({ autoload: false, options: { headers: attribution() } })],
  [
    "nvidia",
    ({ source }) => ({
      autoload: source === "config",
      options: { headers: attribution({ "X-BILLING-INVOKE-ORIGIN": "ZodezIdez" }) },
    }),
  ],
  [
    "vercel",
    () => {
      const headers = Object.entries(attribution()).map(([name, value]) => [name.toLowerCase(), value])
      return { autoload: false, options: { headers: Object.fromEntries(headers) } }
    },
  ],
  ["google-vertex", googleVertex],
  ["google-vertex-anthropic", googleVertexAnthropic],
  ["sap-ai-core", sapAICore],
  ["zenmux", () => ({ autoload: false, options: { headers: attribution() } })],
  ["cerebras", withHeaders({ "X-Cerebras-3rd-Party-Integration": "zodezidez" })],
  ["kilo", () => ({ autoload: false, options: { headers: attribution() } })],
])

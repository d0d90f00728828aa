// Where outside services are reached. Their public addresses are the defaults.
const setting = (name: string, usual: string) => process.env[name] || usual

export { website } from "../installation/website.ts"

/** Where users of the model gateway buy its paid plan. */
export const subscription = () => process.env.ZODEZIDEZ_SUBSCRIPTION_URL || undefined

export const chatgptPlans = () => setting("ZODEZIDEZ_CHATGPT_PLANS_URL", "https://chatgpt.com/pricing")

export const azureCognitiveServices = (resource: string) =>
  `https://${resource}.${setting("ZODEZIDEZ_AZURE_COGNITIVE_SERVICES_DOMAIN", "cognitiveservices.azure.com")}`

const googleApis = () => setting("ZODEZIDEZ_GOOGLE_APIS_DOMAIN", "googleapis.com")

/** The host of Vertex AI for a region, or for no region in particular. */
export const vertexHost = (location: string) =>
  location === "global" ? `aiplatform.${googleApis()}` : `${location}-aiplatform.${googleApis()}`

/** The host that keeps requests inside a group of regions. */
export const vertexMultiRegionHost = (region: "eu" | "us") => `aiplatform.${region}.rep.${googleApis()}`

export const googleScope = () => setting("ZODEZIDEZ_GOOGLE_SCOPE", "https://www.googleapis.com/auth/cloud-platform")

/** Cloudflare's Workers AI for an account. */
export const workersEndpoint = (account: string) =>
  `${setting("ZODEZIDEZ_CLOUDFLARE_API_URL", "https://api.cloudflare.com")}/client/v4/accounts/${account}/ai/v1`

// Aggregators that have no SDK package of their own are recognised by these.
export const kilo = () => setting("ZODEZIDEZ_KILO_URL", "https://api.kilo.ai/api/gateway")
export const llmGateway = () => setting("ZODEZIDEZ_LLMGATEWAY_URL", "https://api.llmgateway.io/v1")
export const nvidia = () => setting("ZODEZIDEZ_NVIDIA_URL", "https://integrate.api.nvidia.com/v1")
export const zenmux = () => setting("ZODEZIDEZ_ZENMUX_URL", "https://zenmux.ai/api/v1")

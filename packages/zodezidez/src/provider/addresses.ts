// Where outside services are reached. Their public addresses are the defaults.
const setting = (name: string, usual: string) => process.env[name] || usual

export { website } from "@zodezidez/core/installation/website"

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

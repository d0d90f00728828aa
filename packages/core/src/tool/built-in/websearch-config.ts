// The settings of the web search, as the environment has them when a location's services are built.
import { Context, Layer } from "effect"
import { makeLocationNode } from "../../effect/app-node.ts"
import { truthy } from "../../flag/flag.ts"
import { type Provider, toProvider } from "../../web/search.ts"

export interface Settings {
  readonly provider?: Provider | undefined
  /**
   * One truthy flag of its list is enough. ZODEZIDEZ_EXPERIMENTAL switches on Exa but not
   * Parallel, which has two flags of its own.
   */
  readonly enableExa: boolean
  readonly enableParallel: boolean
  readonly exaApiKey?: string | undefined
  readonly parallelApiKey?: string | undefined
}

export class Service extends Context.Service<Service, Settings>()("@zodezidez/v2/WebSearchConfig") {}

/**
 * `Layer.sync` puts off reading `process.env` until the layer is built. A plain object would be
 * filled at import and miss variables set later, as the tests set them for each case.
 */
export const layer = Layer.sync(Service, () => ({
  provider: toProvider(process.env.ZODEZIDEZ_WEBSEARCH_PROVIDER),
  enableExa: ["ZODEZIDEZ_EXPERIMENTAL", "ZODEZIDEZ_ENABLE_EXA", "ZODEZIDEZ_EXPERIMENTAL_EXA"].some(truthy),
  enableParallel: ["ZODEZIDEZ_ENABLE_PARALLEL", "ZODEZIDEZ_EXPERIMENTAL_PARALLEL"].some(truthy),
  exaApiKey: process.env.EXA_API_KEY,
  parallelApiKey: process.env.PARALLEL_API_KEY,
}))
export const node = makeLocationNode({ service: Service, layer, deps: [] })

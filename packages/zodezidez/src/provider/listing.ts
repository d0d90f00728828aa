// The providers as clients see them: those that the current instance uses, and those that the user could connect.
import type * as ModelFeed from "@zodezidez/core/model-feed"
import type { Info as Config } from "@zodezidez/core/v1/config/config"
import { convertCatalogue, once } from "./catalogue.ts"
import { defaultModelIDs } from "./preference.ts"
import { type ConfigProvidersResult, type Info, type ListResult, withoutCredentials } from "./record.ts"

type Providers = Readonly<Record<string, Info>>

const show = (providers: Providers): Providers =>
  Object.fromEntries(Object.entries(providers).map(([id, provider]) => [id, withoutCredentials(provider)]))

const showCatalogue = once((feed) => show(convertCatalogue(feed).providers))

export const listConnected = (connected: Providers): ConfigProvidersResult => {
  const providers = show(connected)
  return { providers: Object.values(providers), default: defaultModelIDs(providers) }
}

/** The catalogue's providers in its order, each connected one in its place. Those that it lacks come last. */
export const listAll = (
  feed: ModelFeed.Catalogue,
  connected: Providers,
  { enabled_providers: enabled, disabled_providers: disabled = [] }: Config,
): ListResult => {
  const isOffered = (id: string) => (!enabled || enabled.includes(id)) && !disabled.includes(id)
  const offered = Object.entries(showCatalogue(feed)).filter(([id]) => isOffered(id))
  const all = { ...Object.fromEntries(offered), ...show(connected) }
  return {
    all: Object.values(all),
    default: defaultModelIDs(all),
    connected: Object.values(connected).map(({ id }) => id),
  }
}

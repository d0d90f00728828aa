// What the facades have in common: putting their options on a route.
import type { Facade, FacadeOptions } from "../provider.ts"
import type { Auth } from "../route/auth.ts"
import type { Route } from "../route/route.ts"
import { ProviderID } from "../schema/ids.ts"

/** `auth` is the facade's own rule, which an auth among the options replaces. */
export const configured = (route: Route, { apiKey: _, baseURL, auth: given, ...defaults }: FacadeOptions, auth: Auth) =>
  route.with({ ...defaults, auth: given ?? auth, endpoint: { baseURL } })

/** The `configure` of a provider that has one route. */
export const singleRoute = <Options extends object = FacadeOptions>(routeFor: (options: Partial<Options>) => Route) => {
  const configure = (options: Partial<Options> = {}): Facade<Options> => {
    const route = routeFor(options)
    return { id: ProviderID.make(route.provider ?? route.id), model: (id) => route.model({ id }), configure }
  }
  return configure
}

// A provider's facade turns its settings into configured routes and hands out models on them. Credentials are read when
// a request is prepared, never when a facade is made.
import type { AuthOptions } from "./route/auth-options.ts"
import type { RouteDefaults } from "./route/route.ts"
import type { ProviderID } from "./schema/ids.ts"
import type { Model } from "./schema/model.ts"

/** What is no credential and no address becomes the defaults of the route. */
export interface FacadeOptions extends AuthOptions, RouteDefaults {
  readonly baseURL?: string | undefined
}

export interface Facade<Options = FacadeOptions> {
  readonly id: ProviderID
  readonly model: (id: string) => Model
  readonly configure: (options?: Options) => Facade<Options>
}

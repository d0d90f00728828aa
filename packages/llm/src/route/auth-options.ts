// The rule by which a provider's facade finds its credentials: an auth given as such, else the key, else the environment.
import * as RouteAuth from "./auth.ts"

export interface AuthOptions {
  readonly auth?: RouteAuth.Auth | undefined
  readonly apiKey?: RouteAuth.SecretSource | undefined
}

export const credential = (options: AuthOptions, names: string | ReadonlyArray<string>) =>
  [names].flat().reduce((key, name) => key.orElse(RouteAuth.config(name)), RouteAuth.optional(options.apiKey, "apiKey"))

export const bearer = (options: AuthOptions, names: string | ReadonlyArray<string>) =>
  options.auth ?? credential(options, names).bearer()

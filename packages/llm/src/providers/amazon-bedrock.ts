// The models of Amazon Bedrock in one region, reached with an API key or with signed requests.
import { type Credentials, route, sigV4Auth } from "../protocols/bedrock-converse.ts"
import type { FacadeOptions } from "../provider.ts"
import * as RouteAuth from "../route/auth.ts"
import { configured, singleRoute } from "./facade.ts"

/**
 * `auth` is taken out of the options because `configure` picks the rule itself, from `apiKey` or
 * `credentials`.
 */
export interface Options extends Omit<FacadeOptions, "auth"> {
  readonly region?: string | undefined
  readonly credentials?: Credentials | undefined
}

export const routes = [route]

export const configure = singleRoute<Options>(({ region, credentials, ...options }) => {
  // A given base URL wins, then `region`, then the region of the credentials: credentials for
  // eu-west-1 and no `region` give bedrock-runtime.eu-west-1.
  const baseURL =
    options.baseURL ?? `https://bedrock-runtime.${region ?? credentials?.region ?? "us-east-1"}.amazonaws.com`
  // Only an undefined key selects signing. An empty one still selects the bearer, whose load then
  // fails as missing.
  const auth = options.apiKey === undefined ? sigV4Auth(credentials) : RouteAuth.bearer(options.apiKey)
  return configured(route.with({ provider: "amazon-bedrock" }), { ...options, baseURL, auth }, auth)
})

export const provider = configure()
export const { id, model } = provider

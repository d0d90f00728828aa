// The models of any provider that speaks Chat Completions, and ready facades for those at a known address.
import { route } from "../protocols/openai-compatible-chat.ts"
import type { FacadeOptions } from "../provider.ts"
import { bearer } from "../route/auth-options.ts"
import { ProviderID } from "../schema/ids.ts"
import { configured, singleRoute } from "./facade.ts"
import { type Profile, profiles } from "./openai-compatible-profile.ts"

export interface Options extends FacadeOptions {
  readonly provider?: string | undefined
}

export const id = ProviderID.make("openai-compatible")
export const routes = [route]

/**
 * The empty list of names means that no environment variable is consulted: without `apiKey` or
 * `auth`, a request fails with a missing credential labelled "apiKey".
 */
const routeFor = ({ provider = id, ...options }: Options) =>
  configured(route.with({ provider }), options, bearer(options, []))

export const configure = singleRoute<Options>(routeFor)
/**
 * There is no ready `model` here, as no address is known before `configure` is called.
 */
export const provider = { id, configure }

/**
 * `provider` stands after the spread, so options cannot rename a profile, while a base URL among
 * them does replace the profile's. The last call makes the facade at once, without options.
 */
const profileFacade = ({ provider, baseURL }: Profile) =>
  singleRoute((options) => routeFor({ ...options, provider, baseURL: options.baseURL ?? baseURL }))()

export const baseten = profileFacade(profiles.baseten)
export const cerebras = profileFacade(profiles.cerebras)
export const deepinfra = profileFacade(profiles.deepinfra)
export const deepseek = profileFacade(profiles.deepseek)
export const fireworks = profileFacade(profiles.fireworks)
export const groq = profileFacade(profiles.groq)
export const togetherai = profileFacade(profiles.togetherai)

// The plugin of the provider "xai": a subscription's sign-in by device code, whose token is refreshed shortly before it
// expires, or a key.
import { parseJwtClaims, tokensOf } from "@zodezidez/core/oauth/tokens"
import { fetch as platformFetch } from "@zodezidez/core/util/fetch"
import { OAUTH_DUMMY_KEY } from "../../auth/index.ts"
import { orFailed } from "../sign-in/authorization.ts"
import type { Host, InternalPlugin } from "../sign-in/host.ts"
import { type Fetch, withBearer } from "../sign-in/request.ts"
import { expiresSoon, type OAuth, tokenRefresh } from "../sign-in/token-refresh.ts"
import { pollForToken, refreshAccessToken, requestDeviceCode } from "./issuer.ts"

const id = "xai"

/** The token may know better than the answer that it came in. */
const isStale = ({ access, expires }: OAuth) => {
  const claimed = parseJwtClaims(access)?.exp
  // `exp` counts seconds since the epoch, so a claim of 1700000000 becomes 1700000000000
  // milliseconds here. Either time being close is enough; without a numeric claim the stored
  // expiry decides alone.
  return expiresSoon(expires) || (typeof claimed === "number" && expiresSoon(claimed * 1000))
}

const refreshingFetch = (host: Host): Fetch => {
  const credential = tokenRefresh(host, id, async ({ refresh }, signal) => ({
    type: "oauth",
    ...tokensOf(await refreshAccessToken(refresh, signal), refresh),
  }))
  return async (target, init) => {
    // Asked for on each request, so a token that goes stale during a long session is replaced on
    // the next call. The request's own signal goes along to the refresh.
    const signedIn = await credential(isStale, init?.signal)
    // Without a stored sign-in the request goes out as the caller made it.
    return platformFetch(target, signedIn ? withBearer(target, init, signedIn.access) : init)
  }
}

export const XaiAuthPlugin: InternalPlugin = (_, host) => ({
  auth: {
    provider: id,
    // Only an OAuth sign-in gets the refreshing fetch; a stored key, or nothing stored, yields no
    // options from here.
    loader: async (getAuth) =>
      (await getAuth())?.type === "oauth" ? { apiKey: OAUTH_DUMMY_KEY, fetch: refreshingFetch(host) } : {},
    methods: [
      {
        type: "oauth",
        label: "SuperGrok Subscription",
        // The callback keeps the `device` requested here, so it polls for the same code that the
        // user was shown.
        authorize: async () => {
          const device = await requestDeviceCode()
          return {
            url: device.verification_uri_complete || device.verification_uri,
            instructions: `Open ${device.verification_uri} on any device and enter code: ${device.user_code}`,
            method: "auto",
            callback: orFailed(host, "xAI", async () => ({ type: "success", ...tokensOf(await pollForToken(device)) })),
          }
        },
      },
      { type: "api", label: "Manually enter API Key" },
    ],
  },
})

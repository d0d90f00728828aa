// The plugin of the provider "snowflake-cortex". The token of a sign-in lives for minutes: it is refreshed shortly before
// it expires, and once more when Snowflake refuses it all the same.
import { cortexFetch } from "@zodezidez/core/provider/cortex"
import { fetch as platformFetch } from "@zodezidez/core/util/fetch"
import { OAUTH_DUMMY_KEY } from "../../auth/index.ts"
import type { InternalPlugin } from "../sign-in/host.ts"
import { type Fetch, withBearer } from "../sign-in/request.ts"
import { expiresSoon, type OAuth, tokenRefresh } from "../sign-in/token-refresh.ts"
import { refreshTokens } from "./issuer.ts"
import { methods } from "./methods.ts"

const id = "snowflake-cortex"

const accountOf = ({ accountId }: OAuth) => {
  if (!accountId) throw new Error("Snowflake OAuth auth is missing accountId")
  return accountId
}

const withFixes = cortexFetch()

export const SnowflakeCortexAuthPlugin: InternalPlugin = (_, host) => {
  const credential = tokenRefresh(host, id, async (old, signal) => {
    const accountId = accountOf(old)
    return { type: "oauth", ...(await refreshTokens(accountId, old.refresh, signal)), accountId }
  })

  const refreshingFetch: Fetch = async (target, init) => {
    const first = await credential(({ access, expires }) => !access || expiresSoon(expires), init?.signal)
    if (!first) return platformFetch(target, init)
    accountOf(first)
    const response = await withFixes(target, withBearer(target, init, first.access))
    if (response.status !== 401) return response
    const second = await credential(({ access }) => access === first.access, init?.signal)
    if (!second) return response
    await response.body?.cancel()
    return withFixes(target, withBearer(target, init, second.access))
  }

  return {
    auth: {
      provider: id,
      methods: methods(host),
      loader: async (getAuth) => {
        if ((await getAuth())?.type !== "oauth") return {}
        await credential(
          ({ accountId, refresh, expires }) => Boolean(accountId && refresh) && expires < Date.now(),
        ).catch((error) => host.warn("failed to refresh the token of Snowflake", error))
        return { apiKey: OAUTH_DUMMY_KEY, fetch: refreshingFetch }
      },
    },
  }
}

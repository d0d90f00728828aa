// The loader of Snowflake Cortex, which each account reaches at a host of its own.
import * as Settings from "@zodezidez/core/oauth/settings"
import { cortexFetch } from "@zodezidez/core/provider/cortex"
import { apiCredential, type Loader, unusable } from "./loader.ts"

export const snowflakeCortex: Loader = ({ options, source }, setup) => {
  const { env, credential } = setup
  const [api, oauth] = [apiCredential(setup), credential?.type === "oauth" ? credential : undefined]
  const account = env.SNOWFLAKE_ACCOUNT ?? api?.metadata?.account ?? oauth?.accountId ?? options.account
  const given = env.SNOWFLAKE_CORTEX_TOKEN ?? env.SNOWFLAKE_CORTEX_PAT ?? api?.key
  const configured = options.token ?? options.apiKey
  const apiKey = given ?? oauth?.access ?? configured

  if (!account || !apiKey) {
    const missing = [!account && "SNOWFLAKE_ACCOUNT", !apiKey && "SNOWFLAKE_CORTEX_TOKEN"].filter(Boolean).join(", ")
    return unusable(
      `Snowflake Cortex: missing credentials (${missing}). Provide a bearer token (OAuth, JWT, or PAT) via env var, zodezidez auth, or provider options.`,
    )
  }
  const fault = Settings.snowflakeAccountFault(account)
  if (fault) return unusable(fault)

  // The sign-in's plugin has a request function of its own, which also keeps the token fresh.
  const isSignedIn = oauth && !given && !configured
  const baseURL = `${Settings.snowflake(account)}/api/v2/cortex/v1`
  return { autoload: source === "config", options: { baseURL, apiKey, ...(!isSignedIn && { fetch: cortexFetch() }) } }
}

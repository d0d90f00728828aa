// The plugin of the provider "digitalocean". The token of its browser sign-in is itself the key for inference. It comes
// after the "#" of the callback's address, so the callback page posts it here.
import * as Page from "@zodezidez/core/oauth/callback-page"
import * as CallbackServer from "@zodezidez/core/oauth/callback-server"
import * as Settings from "@zodezidez/core/oauth/settings"
import { randomState } from "@zodezidez/core/oauth/tokens"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { parseRecord } from "@zodezidez/core/util/parse-record"
import type { OAuthMethod } from "@zodezidez-ai/plugin"
import type * as Auth from "../../auth/index.ts"
import { CALLBACK_TIMEOUT, INVALID_STATE, openBrowser, orFailed } from "../sign-in/authorization.ts"
import type { Host, InternalPlugin } from "../sign-in/host.ts"
import { listRouters, routerMetadata, routerModel, storedRouters } from "./routers.ts"

const id = "digitalocean"
const provider = "DigitalOcean"
/**
 * Both the server and the redirect address in the sign-in link are built from this, and OAuth
 * providers accept only redirect addresses they know.
 */
const PORT = 1456
const [REDIRECT_PATH, TOKEN_PATH] = ["/auth/callback", "/auth/token"]
const SCOPES = "genai:read inference:query"
const USUAL_LIFETIME_SECONDS = 30 * 24 * 3600
const ROUTER_REFRESH_MS = 5 * 60_000
/** Any web page can post to the token's route. */
const BODY_LIMIT = 64 * 1024

/**
 * Metadata holds numbers as text. Whatever can't be read as a number becomes 0, which the callers
 * treat as not given.
 */
const integer = (text: unknown) => Number.parseInt(String(text), 10) || 0

/**
 * All sign-ins share one server. An attempt is known by its random state, and its outcome is the
 * token with its lifetime.
 */
const callbacks = CallbackServer.shared<string, { readonly token: string; readonly seconds: number }>({
  host: "localhost",
  port: PORT,
  timeoutText: CALLBACK_TIMEOUT,
  supersededText: "Superseded by a newer DigitalOcean authorize request",
  // A sign-in takes two requests: the browser first loads the page at the redirect address, and
  // that page then posts what it found after the "#" to the token's path.
  handle: async ({ pathname }, take, request) => {
    if (request.method === "GET" && pathname === REDIRECT_PATH) {
      return CallbackServer.html(200, Page.bootstrap({ provider, tokenPath: TOKEN_PATH }))
    }
    if (request.method !== "POST" || pathname !== TOKEN_PATH) return CallbackServer.notFound
    // Read before the attempt is taken, so a body that is too large leaves the sign-in waiting.
    const text = await CallbackServer.readBody(request, BODY_LIMIT)
    if (text === undefined) return CallbackServer.json(413, { error: "body_too_large" })

    // From here on each return settles the attempt, by failing or resolving it, or the sign-in
    // would wait for its timeout.
    const waiting = take()
    if (!waiting) return CallbackServer.json(409, { error: "no_pending_oauth" })
    // The waiting sign-in fails either way. The page is told of an error only if its own post was
    // at fault; a refusal that it passed on correctly is answered with success.
    const fail = (message: string, error?: string) => {
      waiting.fail(message)
      return error ? CallbackServer.json(400, { error }) : CallbackServer.json(200, { ok: true })
    }
    // A body that can't be parsed counts as empty and ends as a missing token.
    const { error, error_description, access_token: token, state, expires_in } = parseRecord(text) ?? {}
    if (error) return fail(errorMessage(error_description || error))
    if (!token || typeof token !== "string") return fail("Missing access_token in callback", "missing_access_token")
    // A token with another state doesn't belong to this sign-in.
    if (state !== waiting.attempt) return fail(INVALID_STATE, "invalid_state")
    // A lifetime that is missing, unreadable, zero or negative becomes the usual 30 days, or
    // 2,592,000 seconds.
    waiting.resolve({ token, seconds: Math.max(integer(expires_in), 0) || USUAL_LIFETIME_SECONDS })
    return CallbackServer.json(200, { ok: true })
  },
})

/** Without a list the provider keeps its other models. */
const tryListing = (host: Host, token: string) =>
  listRouters(token).catch((error) => host.warn("failed to list the routers of DigitalOcean", error))

const inBrowser = (host: Host): OAuthMethod => ({
  type: "oauth",
  label: "Login with DigitalOcean",
  authorize: async () => {
    const state = randomState()
    // The server must be waiting before the browser opens, or the redirect could find nobody
    // there.
    const { outcome } = await callbacks.begin(state)
    const url = `${Settings.digitalOceanLogin()}/v1/oauth/authorize?${new URLSearchParams({
      response_type: "token",
      client_id: Settings.digitalOceanClientID(),
      redirect_uri: `http://localhost:${PORT}${REDIRECT_PATH}`,
      scope: SCOPES,
      state,
    })}`
    openBrowser(url)
    return {
      url,
      instructions:
        "Sign in to DigitalOcean in your browser. ZodezIdez will use your DigitalOcean API token directly for inference and load your Inference Routers. Re-run /connect to refresh routers later.",
      method: "auto",
      callback: orFailed(host, provider, async () => {
        const { token, seconds } = await outcome()
        // A failed listing doesn't spoil the sign-in, which then starts without routers.
        const routers = (await tryListing(host, token)) ?? []
        // Kept as a moment in milliseconds, so a lifetime of 3600 seconds adds 3,600,000.
        const expires = String(Date.now() + seconds * 1000)
        const metadata = {
          oauth_access: token,
          oauth_expires: expires,
          oauth_scopes: SCOPES,
          ...routerMetadata(routers),
        }
        // Stored as an API key and not as an OAuth credential, which is the type that the models
        // function below looks for.
        return { type: "success", provider: id, key: token, metadata }
      }),
    }
  },
})

const currentRouters = async (host: Host, credential: typeof Auth.Api.Type) => {
  const { oauth_access: token, oauth_expires, routers_fetched_at, routers: stored } = credential.metadata ?? {}
  // A credential without an expiry reads as 0 and so is never due: its stored list is used. One
  // without a fetch time is due at once, as long as its token is valid.
  const isDue = integer(oauth_expires) > Date.now() && Date.now() - integer(routers_fetched_at) > ROUTER_REFRESH_MS
  const routers = token && isDue && (await tryListing(host, token))
  // Covers a missing token, a list that is still fresh and a failed listing. An empty list passes
  // this check and replaces the stored one.
  if (!routers) return storedRouters(stored)
  // The former credential goes along with the new one, which differs only in the routers'
  // metadata. If storing fails, the fresh list is still used this time.
  await host
    .replace(id, credential, { ...credential, metadata: { ...credential.metadata, ...routerMetadata(routers) } })
    .catch((error) => host.warn("failed to store the routers of DigitalOcean", error))
  return routers
}

export const DigitalOceanAuthPlugin: InternalPlugin = (_, host) => ({
  provider: {
    id,
    models: async ({ models }, { auth }) => {
      if (auth?.type !== "api") return models
      const routers = (await currentRouters(host, auth as typeof Auth.Api.Type)).map(routerModel)
      // A model that the provider already has wins over a router with the same id.
      const added = routers.filter((model) => !Object.hasOwn(models, model.id))
      return { ...models, ...Object.fromEntries(added.map((model) => [model.id, model])) }
    },
  },
  auth: { provider: id, methods: [inBrowser(host), { type: "api", label: "Paste Model Access Key" }] },
})

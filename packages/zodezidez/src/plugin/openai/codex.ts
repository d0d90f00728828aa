// The plugin of the provider "openai". With a ChatGPT sign-in its requests go to the subscription's endpoint; with that
// or a key, they may travel over WebSockets.
import { arch, platform, release } from "node:os"
import * as ChatGPT from "@zodezidez/core/oauth/chatgpt"
import * as Settings from "@zodezidez/core/oauth/settings"
import { tokensOf, USER_AGENT } from "@zodezidez/core/oauth/tokens"
import { fetch as platformFetch } from "@zodezidez/core/util/fetch"
import { OAUTH_DUMMY_KEY } from "../../auth/index.ts"
import type { Host, InternalPlugin } from "../sign-in/host.ts"
import { type Fetch, headersOf, urlOf } from "../sign-in/request.ts"
import { tokenRefresh } from "../sign-in/token-refresh.ts"
import { methods } from "./methods.ts"
import { subscriptionModels } from "./models.ts"
import { createWebSocketFetch, TITLE_HEADER, type WebSocketFetch, withoutInternalHeaders } from "./ws-pool.ts"

const id = "openai"

/**
 * The plain fetch would send the title mark to the provider, so it is taken off here. The socket
 * fetch does this for itself.
 */
const overHttp: Fetch = (target, init) => platformFetch(target, withoutInternalHeaders(init))

const chatgptFetch = (host: Host, overSocket: Fetch = overHttp): Fetch => {
  const credential = tokenRefresh(host, id, async (old, signal) => {
    const answer = await ChatGPT.refreshAccessToken(old.refresh, { signal })
    // An answer to a refresh may name no account. The old one is then kept, or later requests
    // would lack their account header.
    const accountId = ChatGPT.extractAccountId(answer) ?? old.accountId
    return { type: "oauth", ...tokensOf(answer, old.refresh), ...(accountId && { accountId }) }
  })

  return async (target, init) => {
    // Drops the authorization that the SDK built from the dummy key. The real one is added below,
    // and only if somebody is signed in.
    const { authorization: _placeholder, ...headers } = headersOf(target, init)
    // The credential is asked for at each request, so a sign-out or a new token counts at once,
    // without a new loader run.
    const signedIn = await credential(({ access, expires }) => !access || expires < Date.now(), init?.signal)
    if (!signedIn) return overSocket(target, { ...init, headers })

    headers.authorization = `Bearer ${signedIn.access}`
    if (signedIn.accountId) headers["chatgpt-account-id"] = signedIn.accountId
    const { pathname } = new URL(urlOf(target))
    const isModelCall = pathname.includes("/v1/responses") || pathname.includes("/chat/completions")
    // Judged by the original path, before the rewrite: `/v1/responses` may use the socket, while
    // `/v1/chat/completions` goes to the same endpoint over HTTP.
    const send = pathname.endsWith("/responses") ? overSocket : overHttp
    return send(isModelCall ? `${Settings.chatgptApi()}/backend-api/codex/responses` : target, { ...init, headers })
  }
}

export const CodexAuthPlugin: InternalPlugin = (_, host) => {
  // Each loader run with WebSockets on adds a pool. They are kept here so that the hooks below can
  // reach the sockets of all of them.
  const pools: Array<WebSocketFetch> = []
  return {
    provider: { id, models: ({ models }, { auth }) => (auth?.type === "oauth" ? subscriptionModels(models) : models) },
    auth: {
      provider: id,
      methods: methods(host),
      loader: async (getAuth) => {
        const credential = await getAuth()
        const pool = host.experimentalWebSockets ? createWebSocketFetch() : undefined
        if (pool) pools.push(pool)
        // The SDK is given a dummy key in place of a real one, and `chatgptFetch` puts the access
        // token in its place. With `pool` undefined it falls back to `overHttp`.
        if (credential?.type === "oauth") return { apiKey: OAUTH_DUMMY_KEY, fetch: chatgptFetch(host, pool) }
        return pool ? { fetch: pool } : {}
      },
    },
    "chat.headers": ({ model, sessionID, agent }, { headers }) => {
      // The hook is called for other providers' models too, which must not get these headers.
      if (model.providerID !== id) return
      headers.originator = "zodezidez"
      headers["User-Agent"] = `${USER_AGENT} (${platform()} ${release()}; ${arch()})`
      headers["session-id"] = sessionID
      // The mark is needed only where a pool exists, to keep the title off the chat's socket.
      if (pools.length > 0 && agent === "title") headers[TITLE_HEADER] = "true"
    },
    "chat.params": ({ model }, output) => {
      if (model.providerID === id) output.maxOutputTokens = undefined
    },
    event: ({ event }) => {
      // The event does not tell which pool holds the chat. Removing an unknown one does nothing.
      if (event.type === "session.deleted") for (const pool of pools) pool.remove(event.properties.info.id)
    },
    dispose: () => {
      // `splice(0)` empties the list while handing it over, so a second call closes nothing twice.
      for (const pool of pools.splice(0)) pool.close()
    },
  }
}

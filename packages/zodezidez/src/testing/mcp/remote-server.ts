// A remote MCP server for tests, on the loopback address. It may want a sign-in at an authorization server, which is
// another server, as it mostly is.
import { randomUUID } from "node:crypto"
import { once } from "node:events"
import { createServer, type IncomingMessage } from "node:http"
import type { AddressInfo } from "node:net"
import { InvalidGrantError, InvalidTokenError } from "@modelcontextprotocol/sdk/server/auth/errors.js"
import { requireBearerAuth } from "@modelcontextprotocol/sdk/server/auth/middleware/bearerAuth.js"
import type { OAuthServerProvider } from "@modelcontextprotocol/sdk/server/auth/provider.js"
import {
  createOAuthMetadata,
  getOAuthProtectedResourceMetadataUrl,
  mcpAuthMetadataRouter,
  mcpAuthRouter,
} from "@modelcontextprotocol/sdk/server/auth/router.js"
import { createMcpExpressApp } from "@modelcontextprotocol/sdk/server/express.js"
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js"
import { SSEServerTransport } from "@modelcontextprotocol/sdk/server/sse.js"
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js"
import type { OAuthClientInformationFull } from "@modelcontextprotocol/sdk/shared/auth.js"
import { isInitializeRequest } from "@modelcontextprotocol/sdk/types.js"
import { Effect } from "effect"

/**
 * Starts HTTP servers on loopback ports that speak MCP in different ways: without sessions, with
 * them, over the older SSE transport, not at all, or behind OAuth. `listen` builds them all as
 * scoped resources, so they close with the scope of the test, and it records each request before
 * the handler sees it. In the protected variant two listeners share one `Authorizer`: the first
 * issues tokens and the second checks them, so a token is valid as long as it stays in that
 * object's set.
 */
type Handler = (request: IncomingMessage, response: any) => void

interface Received {
  readonly path: string
  readonly headers: IncomingMessage["headers"]
}

interface Listening {
  readonly url: URL
  readonly requests: Array<Received>
  readonly cutOff: () => void
  readonly close: () => void
  /** After it was closed. */
  readonly reopen: Effect.Effect<unknown>
}

/**
 * Binds to port 0, so the system picks a free port. `build` runs only once the port is known,
 * because OAuth metadata must contain the server's own address.
 */
const listen = (build: (url: URL) => Handler) =>
  Effect.acquireRelease(
    Effect.callback<Listening>((resume) => {
      const requests: Array<Received> = []
      const server = createServer()
      server.listen(0, "127.0.0.1", () => {
        const url = new URL(`http://127.0.0.1:${(server.address() as AddressInfo).port}`)
        const handler = build(url)
        server.on("request", (request, response) => {
          // Recorded before handling, so requests that are refused or never answered are listed
          // too.
          requests.push({ path: request.url!, headers: request.headers })
          handler(request, response)
        })
        const cutOff = () => server.closeAllConnections()
        // `server.close` only stops new connections and lets running ones finish. Open event
        // streams could last for ever, so they are cut off as well, after the port has stopped
        // accepting clients.
        const close = () => {
          server.close()
          cutOff()
        }
        // Takes the same port again, so the address a client holds stays good. The request
        // listener is still attached, and with it the handler and its state.
        const reopen = Effect.promise(() => once(server.listen(Number(url.port), "127.0.0.1"), "listening"))
        resume(Effect.succeed({ url, requests, cutOff, close, reopen }))
      })
    }),
    ({ close }) => Effect.sync(close),
  )

/** Gives a code to whoever asks, and knows the tokens that it has issued. */
class Authorizer implements OAuthServerProvider {
  /**
   * With registration off, a client is known only if it was put in here directly.
   */
  readonly clients = new Map<string, OAuthClientInformationFull>()
  /**
   * Taking a token out makes the next request with it fail, whatever lifetime the client was told.
   */
  readonly tokens = new Set<string>()
  readonly #codes = new Map<string, { readonly challenge: string; readonly client: string }>()
  readonly #refreshTokens = new Map<string, string>()
  readonly #canRegister: boolean

  constructor(canRegister: boolean) {
    this.#canRegister = canRegister
  }

  /**
   * The SDK offers a registration endpoint only if the store has `registerClient`, so the method
   * is left out rather than made to fail.
   */
  get clientsStore() {
    const getClient = (id: string) => this.clients.get(id)
    const registerClient = (client: any) => {
      this.clients.set(client.client_id, client)
      return client
    }
    return this.#canRegister ? { getClient, registerClient } : { getClient }
  }

  /**
   * Asks the user nothing: it redirects at once with a new code, as in
   * `<redirectUri>?code=<uuid>&state=abc`. `redirectUri` must not have a query of its own, as one
   * is appended with a question mark.
   */
  authorize: OAuthServerProvider["authorize"] = async (client, { redirectUri, state, codeChallenge }, response) => {
    const code = randomUUID()
    this.#codes.set(code, { challenge: codeChallenge, client: client.client_id })
    response.redirect(`${redirectUri}?${new URLSearchParams({ code, state: state ?? "" })}`)
  }

  /**
   * The SDK calls this before the exchange and compares the PKCE verifier with the result itself.
   * The code must stay in the map here, since `exchangeAuthorizationCode` looks it up again.
   */
  async challengeForAuthorizationCode(_: OAuthClientInformationFull, code: string) {
    const known = this.#codes.get(code)
    if (!known) throw new InvalidGrantError("Unknown code")
    return known.challenge
  }

  #issue(client: string) {
    const [access, refresh] = [randomUUID(), randomUUID()]
    this.tokens.add(access)
    this.#refreshTokens.set(refresh, client)
    return { access_token: access, refresh_token: refresh, token_type: "Bearer", expires_in: 3600 }
  }

  async exchangeAuthorizationCode({ client_id }: OAuthClientInformationFull, code: string) {
    // An unknown code gives undefined and fails here too. The check comes before the deletion, so
    // another client's attempt does not use the code up.
    if (this.#codes.get(code)?.client !== client_id) throw new InvalidGrantError("Not this client's code")
    this.#codes.delete(code)
    return this.#issue(client_id)
  }

  async exchangeRefreshToken({ client_id }: OAuthClientInformationFull, refresh: string) {
    if (this.#refreshTokens.get(refresh) !== client_id) throw new InvalidGrantError("Not this client's token")
    // Refresh tokens work once: each use gives a new pair. Access tokens issued earlier stay
    // valid.
    this.#refreshTokens.delete(refresh)
    return this.#issue(client_id)
  }

  async verifyAccessToken(token: string) {
    if (!this.tokens.has(token)) throw new InvalidTokenError("Unknown token")
    // The SDK's middleware wants an expiry in seconds and refuses one that has passed. It is set a
    // minute ahead at each check, so tokens do not run out with time.
    return { token, clientId: "", scopes: [], expiresAt: Date.now() / 1000 + 60 }
  }
}

/**
 * An `McpServer` serves one transport at a time, so each transport gets a new one.
 */
const makeServer = () => {
  const server = new McpServer({ name: "remote", version: "1" })
  server.registerTool("greet", {}, () => ({ content: [{ type: "text", text: "hello" }] }))
  return server
}

/**
 * Keeps no session: each request has its own server and transport. The parsed body is handed over
 * because the Express app has already read the request stream.
 */
const serveMcp = async (request: any, response: any) => {
  const server = makeServer()
  const transport = new StreamableHTTPServerTransport({})
  await server.connect(transport as Parameters<typeof server.connect>[0])
  await transport.handleRequest(request, response, request.body)
}

export const remoteServer = listen(() => {
  const app = createMcpExpressApp()
  app.all("/", serveMcp)
  return app
})

/** Serves the sessions that it has begun, until a restart forgets them. */
export const sessionServer = Effect.gen(function* () {
  const sessions = new Map<unknown, StreamableHTTPServerTransport>()
  const server = yield* listen(() => {
    const app = createMcpExpressApp()
    app.all("/", async (request: any, response: any) => {
      const session = sessions.get(request.headers["mcp-session-id"])
      if (session) return session.handleRequest(request, response, request.body)
      // Without a known session only an initialize request may go on. The 404 is how Streamable
      // HTTP tells a client that its session is gone and that it should begin a new one.
      if (!isInitializeRequest(request.body)) {
        const error = { code: -32001, message: "Session not found" }
        return response.status(404).json({ jsonrpc: "2.0", error, id: null })
      }
      const transport = new StreamableHTTPServerTransport({
        sessionIdGenerator: randomUUID,
        // The id exists only once the initialize request is being handled, so the transport is
        // stored from this callback and not after its construction.
        onsessioninitialized: (id) => void sessions.set(id, transport),
      })
      const mcp = makeServer()
      await mcp.connect(transport as Parameters<typeof mcp.connect>[0])
      await transport.handleRequest(request, response, request.body)
    })
    return app
  })
  // Forgets the sessions before it drops the connections, so a client that reconnects at once
  // already finds its id unknown. The port stays open throughout.
  const restart = () => {
    sessions.clear()
    server.cutOff()
  }
  return { ...server, restart }
})

/** Speaks the older transport only. */
export const legacyServer = listen(() => {
  const app = createMcpExpressApp()
  // Holds the newest stream only: a second GET takes over the messages posted from then on, and a
  // POST needs a GET before it.
  let transport: SSEServerTransport
  app.get("/", async (_: unknown, response: any) => {
    transport = new SSEServerTransport("/messages", response)
    await makeServer().connect(transport)
  })
  app.post("/messages", (request: any, response: any) => transport.handlePostMessage(request, response, request.body))
  return app
})

/** Takes requests and never answers. */
export const silentServer = listen(() => () => {})

interface Protection {
  readonly canRegister?: boolean
  /** Where users sign in, as the server tells its clients. */
  readonly signInPage?: string
}

/**
 * The authorization server starts first, because the resource's metadata names its address.
 */
export const protectedServer = Effect.fnUntraced(function* ({ canRegister = true, signInPage }: Protection = {}) {
  const authorizer = new Authorizer(canRegister)
  const authorization = yield* listen((issuerUrl) => {
    const app = createMcpExpressApp()
    const metadata = createOAuthMetadata({ provider: authorizer, issuerUrl })
    // Comes before the SDK's router because Express takes the first route that matches. Only the
    // sign-in address changes; the other endpoints still lead to this server.
    if (signInPage) {
      app.get("/.well-known/oauth-authorization-server", (_: unknown, response: any) =>
        response.json({ ...metadata, authorization_endpoint: signInPage }),
      )
    }
    app.use(mcpAuthRouter({ provider: authorizer, issuerUrl }))
    return app
  })
  const resource = yield* listen((url) => {
    const app = createMcpExpressApp()
    const oauthMetadata = createOAuthMetadata({ provider: authorizer, issuerUrl: authorization.url })
    app.use(mcpAuthMetadataRouter({ oauthMetadata, resourceServerUrl: url }))
    const resourceMetadataUrl = getOAuthProtectedResourceMetadataUrl(url)
    // A request without a valid token gets a 401 whose header points to the resource metadata, and
    // from there a client finds the authorization server.
    app.all("/", requireBearerAuth({ verifier: authorizer, resourceMetadataUrl }), serveMcp)
    return app
  })
  // `url`, `requests` and the controls on the top level are those of the MCP server; those of the
  // other are under `authorization`.
  return { authorizer, authorization, ...resource }
})

// Signs the user in at remote MCP servers: gets the address of the sign-in page, waits for the browser to come back,
// and connects the server with the credentials that it gave.

import type { Client } from "@modelcontextprotocol/sdk/client/index.js"
import * as Browser from "@zodezidez/core/oauth/browser"
import { toError } from "@zodezidez/core/util/error-format"
import { isWebAddress } from "@zodezidez/core/util/web-address"
import type * as McpConfig from "@zodezidez/core/v1/config/mcp"
import * as McpEvent from "@zodezidez/schema/mcp-event"
import { Effect, Fiber, Result } from "effect"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import { connectTransport, credentialStore, loadClient, loadRemote } from "./connect.ts"
import * as McpOAuthCallback from "./oauth-callback.ts"
import { McpOAuthPendingProvider } from "./oauth-provider.ts"
import * as Servers from "./servers.ts"
import { failed } from "./status.ts"

export interface Started {
  /** Empty when the server needs no sign-in. */
  readonly authorizationUrl: string
  readonly oauthState: string
  /** The connection to a server that needs no sign-in: the caller's to keep or to close. */
  readonly client?: Client
}

/** As long as the client library waits for an answer when nobody says otherwise. */
const timeout = 60_000

const refuse = (message: string) => Effect.die(new Error(message))

/** Names a sign-in: projects may have different servers of one name. */
const keyOf = (directory: string, name: string) => JSON.stringify([directory, name])

const begin = Effect.fnUntraced(function* (servers: Servers.Servers, name: string, entry: McpConfig.Info) {
  if (entry.type !== "remote") return yield* refuse(`MCP server ${name} is not a remote server`)
  if (entry.oauth === false) return yield* refuse(`MCP server ${name} has OAuth explicitly disabled`)
  const server = URL.parse(entry.url)
  if (!server) return yield* refuse(`Invalid MCP URL for "${name}"`)

  let page: URL | undefined
  const onRedirect = (url: URL) => {
    page = url
  }
  const provider = new McpOAuthPendingProvider(
    name,
    entry.url,
    entry.oauth ?? {},
    { onRedirect },
    yield* credentialStore,
  )
  const oauthState = provider.state()
  const { isUnauthorized } = yield* loadClient
  const transport = (yield* loadRemote).streamableHttp(server, entry.headers, provider)
  const result = yield* Effect.result(connectTransport(servers, transport, timeout))
  if (Result.isSuccess(result)) {
    yield* Effect.promise(() => provider.commit())
    return { oauthState, link: { ...result.success, errorOutput: () => undefined } }
  }
  if (!isUnauthorized(result.failure) || !page) return yield* Effect.die(result.failure)
  // The page is the remote server's choice, and a browser opens other things than web pages too.
  if (!isWebAddress(page)) return yield* refuse(`MCP server ${name} names a sign-in page that is no web address`)
  Servers.find(servers, name).signIn = { transport, provider }
  return { oauthState, page: page.href, returnsTo: provider.redirectUrl }
})

/** Gives the address of the page on which the user signs in. Its code comes back with `finish`. */
export const start = Effect.fnUntraced(function* (servers: Servers.Servers, name: string, entry: McpConfig.Info) {
  const { oauthState, link, page, returnsTo } = yield* begin(servers, name, entry)
  // When the port is taken, the caller may still bring the code.
  if (page) yield* Effect.ignore(McpOAuthCallback.ensureRunning(returnsTo))
  const started: Started = { authorizationUrl: page ?? "", oauthState, ...(link && { client: link.client }) }
  return started
})

/** Trades the code for credentials and connects the server with them. */
export const finish = Effect.fnUntraced(function* (
  servers: Servers.Servers,
  name: string,
  entry: McpConfig.Info,
  code: string,
) {
  const server = Servers.find(servers, name)
  const { signIn } = server
  if (!signIn) return yield* refuse(`No pending OAuth flow for MCP server: ${name}`)
  const exchange = yield* Effect.result(
    Effect.tryPromise({ try: () => signIn.transport.finishAuth(code), catch: toError }),
  )
  if (Result.isFailure(exchange)) return failed(`OAuth completion failed: ${exchange.failure.message}`)
  yield* Effect.promise(async () => signIn.provider?.commit())
  if (server.signIn === signIn) server.signIn = undefined
  McpOAuthCallback.stopWhenIdle()
  return yield* Servers.createAndStore(servers, name, { ...entry, enabled: true })
})

const showPage = Effect.fnUntraced(function* (name: string, url: string) {
  const browser = yield* Browser.Service
  const events = yield* EventV2Bridge.Service
  yield* Effect.catch(browser.open(url), () =>
    Effect.ignoreCause(events.publish(McpEvent.BrowserOpenFailed, { mcpName: name, url })),
  )
})

/** Signs in from the first question to the connection. `entry` is looked up again after the user has taken their time. */
export const authenticate = Effect.fnUntraced(function* <E>(
  servers: Servers.Servers,
  name: string,
  entry: Effect.Effect<McpConfig.Info, E>,
  onPage: ((url: string) => void) | undefined,
) {
  const configured = yield* entry
  const begun = yield* begin(servers, name, configured)
  if (begun.link) {
    const { timeout } = configured
    const connection = yield* Servers.describe(begun.link, timeout)
    return connection
      ? yield* Servers.storeClient(servers, name, connection, configured)
      : failed("Failed to get tools")
  }
  const { oauthState, page, returnsTo } = begun
  yield* Effect.orDie(McpOAuthCallback.ensureRunning(returnsTo))
  // Waits from now on: the browser may be back before it counts as opened.
  const waiting = McpOAuthCallback.waitForCallback(oauthState, keyOf(servers.directory, name))
  const code = yield* Effect.forkChild(waiting, { startImmediately: true })
  onPage?.(page)
  yield* showPage(name, page)
  const received = yield* Effect.orDie(Fiber.join(code))
  if (Servers.find(servers, name).signIn?.provider?.state() !== oauthState) {
    return yield* refuse("OAuth state mismatch - potential CSRF attack")
  }
  return yield* finish(servers, name, yield* entry, received)
})

/** Gives up on a sign-in that waits for the user. */
export const cancel = (directory: string, name: string) => McpOAuthCallback.cancelPending(keyOf(directory, name))

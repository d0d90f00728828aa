// Opens connections to MCP servers. Whatever goes wrong becomes the status of the server.

import { resolve } from "node:path"
import type { Client } from "@modelcontextprotocol/sdk/client/index.js"
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js"
import { toError } from "@zodezidez/core/util/error-format"
import type * as McpConfig from "@zodezidez/core/v1/config/mcp"
import * as TuiEvent from "@zodezidez/schema/tui-event"
import { Effect, Result } from "effect"
import * as EffectBridge from "../effect/bridge.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as McpAuth from "./auth.ts"
import * as McpCatalog from "./catalog.ts"
import { McpOAuthProvider, type Store } from "./oauth-provider.ts"
import { failed, type Status } from "./status.ts"

/** A client whose server has introduced itself. */
export interface Link {
  readonly client: Client
  /** Ends the connection, and a local server with it. Never fails. */
  readonly close: () => Promise<void>
  /** What a local server last wrote to its standard error. */
  readonly errorOutput: () => string | undefined
}

/** The connections of one project directory, also those that are still being made. */
export interface Links {
  readonly directory: string
  readonly open: Set<() => Promise<void>>
  isDisposed: boolean
}

/** A sign-in that waits for its authorization code. */
export interface AuthorizableTransport extends Transport {
  readonly finishAuth: (code: string) => Promise<void>
}

interface Refusal {
  readonly link?: undefined
  readonly status: Status
  readonly errorOutput?: string | undefined
  /** Where the authorization code goes when the server wants a sign-in. */
  readonly unauthorized?: AuthorizableTransport
}

export type Attempt = Refusal | { readonly link: Link }

export const loadClient = Effect.promise(() => import("./client.ts"))
export const loadRemote = Effect.promise(() => import("./remote-transport.ts"))

/** Begins the failure of a server that has not introduced itself in time. */
export const TIMED_OUT = "Operation timed out"

/** The library's own limit must not come before ours. */
const unlimited = 2 ** 31 - 1

const track = (links: Links, transport: Transport) => {
  let closing: Promise<void> | undefined
  const end = async () => {
    // Closing calls back at once, which must find the promise in its place.
    await Promise.resolve()
    await transport.close().catch(() => {})
    links.open.delete(close)
  }
  const close = () => {
    closing ??= end()
    return closing
  }
  links.open.add(close)
  return close
}

/** Connects within a time. A failed connection is closed without waiting: its server may take long to end. */
export const connectTransport = Effect.fnUntraced(function* (links: Links, transport: Transport, timeout: number) {
  const { createClient } = yield* loadClient
  if (links.isDisposed) return yield* Effect.fail(new Error("Connection closed"))
  const client = createClient(links.directory)
  const close = track(links, transport)
  yield* Effect.tryPromise({
    try: () => client.connect(transport, { timeout: unlimited }),
    catch: toError,
  }).pipe(
    Effect.timeoutOrElse({
      duration: timeout,
      orElse: () => Effect.fail(new Error(`${TIMED_OUT} after ${timeout}ms`)),
    }),
    Effect.onError(() => Effect.sync(() => void close())),
  )
  return { client, close }
})

/** Makes this system's own program run what it is given instead of starting the product. */
const runtimeSwitch = (program: string | undefined) =>
  program === "zodezidez" ? { ZODEZIDEZ_RUN_AS_RUNTIME: "1" } : undefined

export const connectLocal = Effect.fnUntraced(function* (links: Links, entry: McpConfig.Local) {
  const { StdioTransport } = yield* Effect.promise(() => import("./stdio-transport.ts"))
  const transport = new StdioTransport({
    command: entry.command,
    cwd: resolve(links.directory, entry.cwd ?? ""),
    environment: { ...runtimeSwitch(entry.command[0]), ...entry.environment },
  })
  const errorOutput = () => transport.errorOutput || undefined
  return yield* connectTransport(links, transport, entry.timeout ?? McpCatalog.DEFAULT_TIMEOUT).pipe(
    Effect.map((connection): Attempt => ({ link: { ...connection, errorOutput } })),
    Effect.catch((error) => Effect.succeed<Attempt>({ status: failed(error.message), errorOutput: errorOutput() })),
  )
})

/** The credential store for the client library, which calls it outside the services' tasks. */
export const credentialStore: Effect.Effect<Store, never, McpAuth.Service> = Effect.gen(function* () {
  const auth = yield* McpAuth.Service
  const bridge = yield* EffectBridge.make()
  return { auth, run: bridge.promise }
})

const toast = (message: string) =>
  Effect.flatMap(EventV2Bridge.Service, (events) =>
    events.publish(TuiEvent.ToastShow, {
      title: "MCP Authentication Required",
      message,
      variant: "warning",
      duration: 8000,
    }),
  ).pipe(Effect.ignoreCause)

type AuthorizationNeed = "client" | "sign-in"

/** What a server wants that refuses us. The library has no type of its own for most of these errors. */
const authorizationNeed = (message: string, isUnauthorized: boolean): AuthorizationNeed | undefined => {
  if (!isUnauthorized && !/OAuth|dynamic client registration/.test(message)) return undefined
  return /registration|client_id/.test(message) ? "client" : "sign-in"
}

const refused = Effect.fnUntraced(function* (name: string, need: AuthorizationNeed, transport: AuthorizableTransport) {
  if (need === "sign-in") {
    yield* toast(`Server "${name}" requires authentication. Run: zodezidez mcp auth ${name}`)
    return { status: { status: "needs_auth" }, unauthorized: transport } satisfies Attempt
  }
  yield* toast(`Server "${name}" requires a pre-registered client ID. Add clientId to your config.`)
  const error = "Server does not support dynamic client registration. Please provide clientId in config."
  return { status: { status: "needs_client_registration", error } } satisfies Attempt
})

export const connectRemote = Effect.fnUntraced(function* (
  links: Links,
  name: string,
  entry: McpConfig.Remote,
): Effect.fn.Return<Attempt, never, McpAuth.Service | EventV2Bridge.Service> {
  const url = URL.parse(entry.url)
  if (!url) return { status: failed(`Invalid MCP URL for "${name}"`) }
  const provider =
    entry.oauth === false
      ? undefined
      : // A connection in the background never opens a browser.
        new McpOAuthProvider(name, entry.url, entry.oauth ?? {}, { onRedirect: () => {} }, yield* credentialStore)
  const { isUnauthorized } = yield* loadClient
  const { streamableHttp, serverSentEvents } = yield* loadRemote

  let status = failed("Unknown error")
  for (const make of [streamableHttp, serverSentEvents]) {
    const transport = make(url, entry.headers, provider)
    const result = yield* Effect.result(connectTransport(links, transport, entry.timeout ?? McpCatalog.DEFAULT_TIMEOUT))
    if (Result.isSuccess(result)) return { link: { ...result.success, errorOutput: () => undefined } }
    const { message } = result.failure
    const need = provider && authorizationNeed(message, isUnauthorized(result.failure))
    if (need) return yield* refused(name, need, transport)
    status = failed(message)
  }
  return { status }
})

// The MCP servers of one project directory: what became of each, and the connections that are in use.
import type { Client } from "@modelcontextprotocol/sdk/client/index.js"
import type { Tool } from "@modelcontextprotocol/sdk/types.js"
import { errorMessage } from "@zodezidez/core/util/error-format"
import type * as McpConfig from "@zodezidez/core/v1/config/mcp"
import * as McpEvent from "@zodezidez/schema/mcp-event"
import { Cause, Effect, type Fiber } from "effect"
import * as EffectBridge from "../effect/bridge.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import type * as McpAuth from "./auth.ts"
import * as McpCatalog from "./catalog.ts"
import type { LogMessage } from "./client.ts"
import {
  type AuthorizableTransport,
  connectLocal,
  connectRemote,
  type Link,
  type Links,
  loadClient,
  TIMED_OUT,
} from "./connect.ts"
import type { McpOAuthPendingProvider } from "./oauth-provider.ts"
import type { Renew } from "./renewal.ts"
import { connected, disabled, failed, type Status } from "./status.ts"

const loadRenewal = Effect.promise(() => import("./renewal.ts"))

export interface Connection extends Link {
  readonly tools: ReadonlyArray<Tool>
  /** What the server tells models about itself; never empty. */
  readonly instructions: string | undefined
  /** For remote servers. */
  readonly renew?: Renew
}

export interface SignIn {
  readonly transport: AuthorizableTransport
  /** Present when a user has started the sign-in. */
  readonly provider?: McpOAuthPendingProvider
}

export interface Server {
  status: Status
  /** With what a server that has failed is tried again, as it may only be late. */
  late?: McpConfig.Info | undefined
  connection?: Connection | undefined
  signIn?: SignIn | undefined
  /** The entry given at run time; it goes before the configuration's. */
  added?: McpConfig.Info
}

export interface Servers extends Links {
  /** By name, in the order of the configuration. */
  readonly byName: Map<string, Server>
}

export const make = (directory: string): Servers => ({
  directory,
  byName: new Map(),
  open: new Set(),
  isDisposed: false,
})

export const find = (servers: Servers, name: string): Server => {
  const known = servers.byName.get(name)
  if (known) return known
  const server = { status: disabled }
  servers.byName.set(name, server)
  return server
}

/** Lists what a newly connected server offers. Without a list the connection is of no use, and nobody waits for its end. */
export const describe = Effect.fnUntraced(
  function* (link: Link, timeout: number | undefined) {
    const { client } = link
    const tools = client.getServerCapabilities()?.tools ? yield* McpCatalog.defs(client, timeout) : []
    if (tools) return { ...link, tools, instructions: client.getInstructions()?.trim() || undefined }
    void link.close()
    return undefined
  },
  (effect, link) => Effect.onInterrupt(effect, () => Effect.promise(link.close)),
)

interface Created {
  readonly status: Status
  readonly connection?: Connection | undefined
}

type Services = McpAuth.Service | EventV2Bridge.Service

const create = Effect.fn("MCP.create")(
  function* (servers: Servers, name: string, entry: McpConfig.Info): Effect.fn.Return<Created, never, Services> {
    if (entry.enabled === false) return { status: disabled }
    const attempt = yield* entry.type === "remote" ? connectRemote(servers, name, entry) : connectLocal(servers, entry)
    if (attempt.link) {
      const connection = yield* describe(attempt.link, entry.timeout)
      return connection ? { status: connected, connection } : { status: failed("Failed to get tools") }
    }
    const { status, unauthorized, errorOutput } = attempt
    const server = find(servers, name)
    // The sign-in that a user is in the middle of goes on.
    if (unauthorized && !server.signIn?.provider) server.signIn = { transport: unauthorized }
    const output = errorOutput && { stderr: errorOutput }
    yield* Effect.logWarning("server unavailable", { key: name, type: entry.type, status: status.status, ...output })
    return { status }
  },
  Effect.catchCause((cause) =>
    Cause.hasInterrupts(cause)
      ? Effect.failCause(cause)
      : Effect.succeed<Created>({ status: failed(errorMessage(Cause.squash(cause))) }),
  ),
)

const logAt: Readonly<Record<LogMessage["level"], typeof Effect.logInfo>> = {
  debug: Effect.logDebug,
  info: Effect.logInfo,
  notice: Effect.logInfo,
  warning: Effect.logWarning,
  error: Effect.logError,
  critical: Effect.logError,
  alert: Effect.logError,
  emergency: Effect.logError,
}

const publishToolsChanged = (server: string) =>
  Effect.flatMap(EventV2Bridge.Service, (events) => events.publish(McpEvent.ToolsChanged, { server })).pipe(
    Effect.ignoreCause,
  )

/** Prepares to follow what a server does on its own, for as long as the connection is the server's current one. */
const watcher = Effect.gen(function* () {
  const bridge = yield* EffectBridge.make<EventV2Bridge.Service>()
  const { onLogMessage, onToolsChanged } = yield* loadClient

  return (server: Server, name: string, { client, errorOutput, renew }: Connection, timeout: number | undefined) => {
    const isCurrent = () => server.connection?.client === client

    const closed = Effect.gen(function* () {
      const output = errorOutput()
      yield* Effect.logWarning("MCP connection closed", { server: name, ...(output && { stderr: output }) })
      yield* publishToolsChanged(name)
    })
    client.onclose = () => {
      // A remote server is connected anew when it is next needed.
      if (renew || !isCurrent()) return
      server.connection = undefined
      server.status = failed("Connection closed")
      bridge.fork(closed)
    }

    onLogMessage(client, ({ level, logger, data }) => {
      bridge.fork(logAt[level]("MCP server log", { server: name, logger, level, data }))
    })

    const listAgain = Effect.gen(function* () {
      const tools = yield* McpCatalog.defs(client, timeout)
      if (!tools || !server.connection || !isCurrent()) return
      server.connection = { ...server.connection, tools }
      yield* publishToolsChanged(name)
    })
    if (client.getServerCapabilities()?.tools) {
      onToolsChanged(client, () => {
        if (isCurrent()) bridge.fork(listAgain)
      })
    }
  }
})

/** Requests that are still under way on a lost session get this long to be refused, and then sent again. */
const LINGER_MS = 5000

type Retire = (link: Link) => Effect.Effect<void>

const closeLater: Retire = ({ close }) => Effect.sync(() => void setTimeout(close, LINGER_MS).unref())

/** Connects a server again, and answers what came of it: nothing when it is no longer wanted, as after a switch-off. */
const reconnect = Effect.fnUntraced(function* (
  servers: Servers,
  name: string,
  entry: McpConfig.Info,
  isWanted: () => boolean,
  retire?: Retire,
): Effect.fn.Return<Status | undefined, never, Services> {
  const { status, connection } = yield* create(servers, name, entry)
  if (!isWanted()) return void connection?.close()
  if (!connection) {
    find(servers, name).status = status
    return status
  }
  const stored = yield* storeClient(servers, name, connection, entry, retire)
  yield* publishToolsChanged(name)
  return stored
})

/** Connects a remote server anew in place of this client, which stays until that succeeds: the next use tries again. */
const renewal = Effect.fnUntraced(function* (
  servers: Servers,
  name: string,
  entry: McpConfig.Info,
  client: Client,
): Effect.fn.Return<Renew, never, Services> {
  const bridge = yield* EffectBridge.make<Services>()
  const server = find(servers, name)
  const isCurrent = () => server.connection?.client === client
  const connect = reconnect(servers, name, entry, isCurrent, closeLater)
  let underWay: Promise<unknown> | undefined
  return async () => {
    if (isCurrent()) {
      underWay ??= bridge.promise(connect).finally(() => {
        underWay = undefined
      })
      await underWay
    }
    return server.connection?.client
  }
})

/** Makes a connection the server's current one and closes the one before it. */
export const storeClient = Effect.fnUntraced(function* (
  servers: Servers,
  name: string,
  link: Connection,
  entry: McpConfig.Info,
  retire: Retire = ({ close }) => Effect.promise(close),
): Effect.fn.Return<Status, never, Services> {
  const watch = yield* watcher
  const server = find(servers, name)
  const previous = server.connection
  const renew = entry.type === "remote" ? yield* renewal(servers, name, entry, link.client) : undefined
  if (renew) (yield* loadRenewal).handOver(link.client, renew)
  const connection = { ...link, ...(renew && { renew }) }
  // The directory may be gone by now, and the server too.
  const isOpen = !servers.isDisposed && connection.client.transport !== undefined
  server.connection = isOpen ? connection : undefined
  server.status = isOpen ? connected : failed("Connection closed")
  if (isOpen) watch(server, name, connection, entry.timeout)
  else yield* Effect.promise(connection.close)
  if (previous) yield* retire(previous)
  return server.status
})

/** Only an answer tells that a remote server is still there. */
export const checkRemote = Effect.fnUntraced(function* (servers: Servers) {
  const remote = [...servers.byName.values()].flatMap((server) =>
    server.connection?.renew ? [{ server, client: server.connection.client, renew: server.connection.renew }] : [],
  )
  if (remote.length === 0) return
  const { isThereNow } = yield* loadRenewal
  const check = async ({ server, client, renew }: (typeof remote)[number]) => {
    if ((await isThereNow(client, renew)) && server.connection) server.status = connected
  }
  yield* Effect.promise(() => Promise.all(remote.map(check)))
})

/** The server's status is the caller's to set. */
export const closeClient = (server: Server) =>
  Effect.suspend(() => {
    const { connection } = server
    server.connection = undefined
    return connection ? Effect.promise(connection.close) : Effect.void
  })

/** For a local server that was still being downloaded, or waits for a sign-in. */
const LATE_TIMEOUT = 5 * 60_000

/** A local server that ends at once, or can't be started, would only do so again. */
const lateEntry = (status: Status, entry: McpConfig.Info) => {
  if (status.status !== "failed") return undefined
  if (entry.type === "remote") return entry
  return status.error.startsWith(TIMED_OUT) ? { ...entry, timeout: LATE_TIMEOUT } : undefined
}

/**
 * Begins to connect the servers that may only have been late, and answers the tries. What comes of them counts at the next
 * use. A local server gets one more start, a remote one is asked at each use.
 */
export const retryLate = Effect.fnUntraced(function* (servers: Servers) {
  const bridge = yield* EffectBridge.make<Services>()
  const tries: Array<Fiber.Fiber<unknown, unknown>> = []
  for (const [name, server] of servers.byName) {
    const { late, status: before } = server
    if (!late || server.connection || before.status !== "failed") continue
    server.late = undefined
    const retry = Effect.gen(function* () {
      const status = yield* reconnect(servers, name, late, () => server.status === before)
      if (status?.status === "failed" && late.type === "remote") server.late = late
    })
    tries.push(bridge.fork(retry))
  }
  return tries
})

/** Connects a server, in place of the connection that it has. */
export const createAndStore = Effect.fnUntraced(function* (servers: Servers, name: string, entry: McpConfig.Info) {
  const { status, connection } = yield* create(servers, name, entry)
  const server = find(servers, name)
  server.late = lateEntry(status, entry)
  if (connection) return yield* storeClient(servers, name, connection, entry)
  server.status = status
  yield* closeClient(server)
  return status
})

export const dispose = (servers: Servers) =>
  Effect.promise(async () => {
    servers.isDisposed = true
    for (const server of servers.byName.values()) server.connection = undefined
    await Promise.all([...servers.open].map((close) => close()))
  })

// The running language servers of one project instance: one for each pair of server and root, started when a file first
// needs it. A pair that failed, or whose server ended on its own, is not tried again.
import { basename, extname } from "node:path"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { Clock, Deferred, Effect, Scope } from "effect"
import { containsPath, type InstanceContext } from "../effect/instance-context.ts"
import * as Process from "../util/process.ts"
import type * as Client from "./client.ts"
import type { Flags, LSPServer } from "./server.ts"

interface Options {
  readonly servers: ReadonlyMap<string, LSPServer>
  readonly instance: InstanceContext
  readonly flags: Flags
  /** Announces that a server came up or went away. */
  readonly updated: Effect.Effect<void>
}

export interface Pool {
  /** In the order in which they came up. */
  readonly clients: ReadonlyArray<Client.LSPClient>
  /** The clients for a file, started when need be. None for a file outside the project. */
  readonly clientsFor: (file: string) => Effect.Effect<ReadonlyArray<Client.LSPClient>>
  /** Whether a file may have clients; starts nothing. */
  readonly hasClients: (file: string) => Effect.Effect<boolean>
}

const serves = ({ extensions }: LSPServer, file: string) =>
  extensions.length === 0 || extensions.includes(extname(file) || basename(file))

/** Some servers are built from source, which takes minutes. That goes on while their files do without them. */
const startLimit = 60_000

interface Attempt {
  readonly client: Deferred.Deferred<Client.LSPClient | undefined>
  readonly start: number
}

const waitFor = ({ client, start }: Attempt) =>
  Effect.flatMap(Clock.currentTimeMillis, (now) =>
    Effect.timeoutOrElse(Deferred.await(client), {
      duration: Math.max(0, start + startLimit - now),
      orElse: () => Effect.undefined,
    }),
  )

const pair = (root: string, { id }: LSPServer) => JSON.stringify([root, id])

/** Starts a server's process. One that is up only after its caller has gone is stopped at once. */
const startProcess = (server: LSPServer, root: string, { instance, flags }: Options) =>
  Effect.callback<Client.Handle | undefined, unknown>((resume) => {
    const starting = server.spawn(root, instance, flags)
    starting.then(
      (handle) => resume(Effect.succeed(handle)),
      (cause) => resume(Effect.fail(cause)),
    )
    return Effect.sync(() => {
      starting.then(
        (handle) => handle && Process.stop(handle.process),
        () => {},
      )
    })
  })

const connect = Effect.fnUntraced(
  function* (server: LSPServer, root: string, options: Options) {
    // Most runs of this server start none, and need no client library.
    const { create } = yield* Effect.promise(() => import("./client.ts"))
    const handle = yield* startProcess(server, root, options)
    if (!handle) return undefined
    const { directory } = options.instance
    return yield* create({ serverID: server.id, server: handle, root, directory }).pipe(
      Effect.onError(() => Effect.promise(() => Process.stop(handle.process))),
    )
  },
  (connecting, { id: serverID }, root) =>
    Effect.catch(connecting, (error) =>
      Effect.as(
        Effect.logWarning("language server did not connect", { serverID, root, error: errorMessage(error) }),
        undefined,
      ),
    ),
)

export const make = Effect.fnUntraced(function* (options: Options): Effect.fn.Return<Pool, never, Scope.Scope> {
  const { servers, instance, updated } = options
  const scope = yield* Scope.fork(yield* Effect.scope, "parallel")
  const clients: Array<Client.LSPClient> = []
  const attempts = new Map<string, Attempt>()
  const broken = new Set<string>()

  /** A server's whole life, from its start to its end. The end of the instance interrupts it. */
  const live = Effect.fnUntraced(function* (
    server: LSPServer,
    root: string,
    ready: Deferred.Deferred<Client.LSPClient | undefined>,
  ) {
    const client = yield* Effect.acquireRelease(
      connect(server, root, options),
      (client) => client?.shutdown() ?? Effect.void,
      { interruptible: true },
    )
    if (client) {
      clients.push(client)
      yield* updated
      yield* Deferred.succeed(ready, client)
      yield* client.closed
      clients.splice(clients.indexOf(client), 1)
    }
    broken.add(pair(root, server))
    if (client) yield* updated
  }, Effect.scoped)

  const clientOf = (server: LSPServer, root: string) =>
    Effect.flatMap(Clock.currentTimeMillis, (start) => {
      const key = pair(root, server)
      if (broken.has(key)) return Effect.undefined
      const known = attempts.get(key)
      if (known) return waitFor(known)
      const client = Deferred.makeUnsafe<Client.LSPClient | undefined>()
      const attempt = { client, start }
      attempts.set(key, attempt)
      return Effect.forkIn(live(server, root, client), scope).pipe(
        Effect.tap((fiber) =>
          Effect.sync(() => fiber.addObserver(() => Deferred.doneUnsafe(client, Effect.undefined))),
        ),
        Effect.uninterruptible,
        Effect.andThen(waitFor(attempt)),
      )
    })

  /** The servers for a file, each with the root that it has for it. */
  const candidates = function* (file: string) {
    for (const server of servers.values()) {
      if (serves(server, file)) yield { server, root: Effect.promise(() => server.root(file, instance)) }
    }
  }

  return {
    clients,
    clientsFor: Effect.fnUntraced(function* (file) {
      const found: Array<Client.LSPClient> = []
      if (!containsPath(file, instance)) return found
      for (const { server, root: find } of candidates(file)) {
        const root = yield* find
        const client = root && (yield* clientOf(server, root))
        if (client) found.push(client)
      }
      return found
    }),
    hasClients: Effect.fnUntraced(function* (file) {
      for (const { server, root: find } of candidates(file)) {
        const root = yield* find
        if (root && !broken.has(pair(root, server))) return true
      }
      return false
    }),
  }
})

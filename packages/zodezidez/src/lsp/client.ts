// Speaks the Language Server Protocol to one running server: makes the connection, introduces itself, keeps documents
// up to date and gathers what the server says about them.
import { Clock, Deferred, Effect, Predicate, Schema } from "effect"
import {
  createMessageConnection,
  type MessageConnection,
  StreamMessageReader,
  StreamMessageWriter,
} from "vscode-jsonrpc/node"
import * as Process from "../util/process.ts"
import { ClientDiagnostics, type WaitRequest } from "./client-diagnostics.ts"
import { ClientDocuments } from "./client-documents.ts"
import type { Diagnostic } from "./diagnostic.ts"
import type { ServerProcess } from "./launch.ts"
import { toUri } from "./uri.ts"

export const INITIALIZE_TIMEOUT_MS = 45_000

export type Settings = Readonly<Record<string, unknown>>

/** A started server. */
export interface Handle {
  readonly process: ServerProcess
  /** The server's settings. An empty record is sent too; without one nothing is. */
  readonly initialization?: Settings | undefined
}

export interface Input {
  readonly serverID: string
  readonly server: Handle
  /** The directory that the server works on. */
  readonly root: string
  /** The project instance's directory. */
  readonly directory: string
}

export interface LSPClient {
  readonly root: string
  readonly serverID: string
  readonly connection: MessageConnection
  readonly notify: {
    /** Opens a document, or sends the text that it has now. Gives the version that the server knows from then on. */
    readonly open: (input: { readonly path: string }) => Effect.Effect<number, unknown>
  }
  readonly diagnostics: ReadonlyMap<string, ReadonlyArray<Diagnostic>>
  /** Ends when the server has judged a document, when the time is up, or when the server is gone. */
  readonly waitForDiagnostics: (request: WaitRequest) => Effect.Effect<void>
  /** Ends the connection and the server's process. */
  readonly shutdown: () => Effect.Effect<void>
  /** Waits until the server has closed the connection on its own. */
  readonly closed: Effect.Effect<void>
}

export class InitializeError extends Schema.TaggedError<InitializeError>()("LSPInitializeError", {
  serverID: Schema.String,
  cause: Schema.optional(Schema.Defect()),
}) {}

/** The value that a dotted section names within the settings; null when there is none. */
export const configuration = (settings: Settings | undefined, section: unknown): unknown => {
  if (typeof section !== "string" || section === "") return settings ?? null
  let value: unknown = settings
  for (const name of section.split(".")) {
    if (!Predicate.isObjectOrArray(value) || !Object.hasOwn(value, name)) return null
    value = (value as Settings)[name]
  }
  return value ?? null
}

const introduction = (root: string, folders: unknown, settings: Settings | undefined) => ({
  rootUri: toUri(root),
  processId: process.pid,
  workspaceFolders: folders,
  initializationOptions: { ...settings },
  capabilities: {
    window: { workDoneProgress: true },
    workspace: {
      configuration: true,
      didChangeWatchedFiles: { dynamicRegistration: true },
      diagnostics: { refreshSupport: false },
    },
    textDocument: {
      synchronization: { didOpen: true, didChange: true },
      diagnostic: { dynamicRegistration: true, relatedDocumentSupport: true },
      publishDiagnostics: { versionSupport: false },
    },
  },
})

const asRecord = (value: unknown): Settings => (Predicate.isObject(value) ? value : {})

const connect = ({ stdin, stdout, stderr }: ServerProcess) => {
  // A stream may fail after the connection has let go of it, which would end this process without a listener.
  for (const stream of [stdin, stdout, stderr]) stream.on("error", () => {})
  stderr.resume()
  return createMessageConnection(new StreamMessageReader(stdout), new StreamMessageWriter(stdin))
}

export const create = Effect.fn("LSPClient.create")(function* ({ serverID, server, root, directory }: Input) {
  const settings = server.initialization
  const closed = yield* Deferred.make<void>()
  const connection = connect(server.process)
  const close = () => {
    // Only disposing the connection rejects the requests that still wait for an answer.
    connection.dispose()
    Deferred.doneUnsafe(closed, Effect.void)
  }
  connection.onClose(close)

  const request = (method: string, params: object) =>
    Effect.tryPromise({ try: () => connection.sendRequest<unknown>(method, params), catch: (cause) => cause })
  const notify = async (method: string, params: object) => {
    try {
      await connection.sendNotification(method, params)
    } catch (error) {
      // A server that ended a moment ago: its writer knows before its reader does.
      close()
      throw error
    }
  }

  const diagnostics = new ClientDiagnostics(serverID, request, yield* Clock.Clock)
  const documents = new ClientDocuments({ directory, notify, onOpen: (path) => diagnostics.forget(path) })

  const folders = [{ name: "workspace", uri: toUri(root) }]
  connection.onNotification("textDocument/publishDiagnostics", (params) => diagnostics.publish(asRecord(params)))
  connection.onRequest("window/workDoneProgress/create", () => null)
  connection.onRequest("workspace/configuration", (params) => {
    const { items } = asRecord(params)
    return Array.isArray(items) ? items.map((item) => configuration(settings, asRecord(item).section)) : []
  })
  connection.onRequest("client/registerCapability", (params) => {
    diagnostics.register(asRecord(params).registrations)
    return null
  })
  connection.onRequest("client/unregisterCapability", (params) => {
    // The protocol spells it this way.
    diagnostics.unregister(asRecord(params).unregisterations)
    return null
  })
  connection.onRequest("workspace/workspaceFolders", () => folders)
  connection.onRequest("workspace/diagnostic/refresh", () => null)
  connection.listen()

  yield* Effect.gen(function* () {
    const answer = yield* Effect.timeoutOrElse(request("initialize", introduction(root, folders, settings)), {
      duration: INITIALIZE_TIMEOUT_MS,
      orElse: () => Effect.fail(new Error(`Operation timed out after ${INITIALIZE_TIMEOUT_MS}ms`)),
    })
    if (!Predicate.isObject(answer)) return yield* Effect.fail(new Error("The server gave no capabilities"))
    const { textDocumentSync: sync, diagnosticProvider } = asRecord(answer.capabilities)
    documents.syncKind = Predicate.isObject(sync) ? sync.change : sync
    diagnostics.hasStaticPullDiagnostics = (diagnosticProvider ?? false) !== false
    yield* Effect.tryPromise({
      try: async () => {
        await notify("initialized", {})
        if (settings) await notify("workspace/didChangeConfiguration", { settings })
      },
      catch: (cause) => cause,
    })
  }).pipe(
    Effect.mapError((cause) => new InitializeError({ serverID, cause })),
    Effect.onError(() => Effect.sync(() => connection.dispose())),
  )

  const client: LSPClient = {
    root,
    serverID,
    connection,
    notify: { open: ({ path }) => documents.open(path) },
    get diagnostics() {
      return diagnostics.merged
    },
    waitForDiagnostics: (wait) =>
      Effect.raceFirst(diagnostics.wait({ ...wait, path: documents.resolve(wait.path) }), Deferred.await(closed)),
    shutdown: () =>
      Effect.promise(async () => {
        connection.end()
        connection.dispose()
        await Process.stop(server.process)
      }),
    closed: Deferred.await(closed),
  }
  return client
})

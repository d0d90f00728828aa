// The server's one entry point to language servers: it starts those that a project's files need, keeps them up to date
// with what the agent writes, and passes on what they say. Nothing fails because of a language server.
import { relative } from "node:path"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import { NonNegativeInt, optional } from "@zodezidez/schema/base"
import * as LspEvent from "@zodezidez/schema/lsp-event"
import { Clock, Context, Effect, Layer, Schema } from "effect"
import * as Config from "../config/config.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import type { LSPClient } from "./client.ts"
import { budget, type Mode } from "./client-diagnostics.ts"
import type { Diagnostic } from "./diagnostic.ts"
import * as Pool from "./pool.ts"
import { fromUri, toUri } from "./uri.ts"

/**
 * Each schema shares its name with the type derived from it, so an importer gets both at once.
 */
export const Position = Schema.Struct({ line: NonNegativeInt, character: NonNegativeInt })
export type Position = typeof Position.Type

export const Range = Schema.Struct({ start: Position, end: Position }).annotate({ identifier: "Range" })
export type Range = typeof Range.Type

/**
 * Hides JavaScript's global Symbol within this module.
 */
export const Symbol = Schema.Struct({
  name: Schema.String,
  kind: NonNegativeInt,
  location: Schema.Struct({ uri: Schema.String, range: Range }),
}).annotate({ identifier: "Symbol" })
export type Symbol = typeof Symbol.Type

export const DocumentSymbol = Schema.Struct({
  name: Schema.String,
  detail: optional(Schema.String),
  kind: NonNegativeInt,
  range: Range,
  selectionRange: Range,
}).annotate({ identifier: "DocumentSymbol" })
export type DocumentSymbol = typeof DocumentSymbol.Type

export const Status = Schema.Struct({
  id: Schema.String,
  name: Schema.String,
  root: Schema.String,
  status: Schema.Literals(["connected", "error"]),
}).annotate({ identifier: "LSPStatus" })
export type Status = typeof Status.Type

/** A place in a file; lines and characters count from 0. */
export interface QueryPosition extends Position {
  /**
   * A path and not a URI; the conversion happens when a question is put together.
   */
  readonly file: string
}

/**
 * The answers stay unknown because they are passed on without being checked against a schema.
 */
type Query<Answer = unknown> = (position: QueryPosition) => Effect.Effect<ReadonlyArray<Answer>>

/** The answers of all servers in one list, as the servers gave them. */
export interface Interface {
  readonly init: () => Effect.Effect<void>
  /**
   * Lists the servers that are connected now, with roots relative to the instance's directory.
   */
  readonly status: () => Effect.Effect<ReadonlyArray<Status>>
  /** Whether a file may have language servers. Starts none. */
  readonly hasClients: (file: string) => Effect.Effect<boolean>
  /** Tells a file's servers its text as it is on disk. With a mode, waits for a while for what they say about it. */
  readonly touchFile: (file: string, mode?: Mode) => Effect.Effect<void>
  /** What all servers have said last, by file. */
  readonly diagnostics: () => Effect.Effect<Readonly<Record<string, ReadonlyArray<Diagnostic>>>>
  /** One answer for each server; null where it has none. */
  readonly hover: Query
  /**
   * From here on the servers' lists are joined into one and nulls dropped, so an answer no longer
   * shows which server gave it.
   */
  readonly definition: Query
  readonly references: Query
  readonly implementation: Query
  /**
   * Takes a URI where the other questions take a path.
   */
  readonly documentSymbol: (uri: string) => Effect.Effect<ReadonlyArray<DocumentSymbol | Symbol>>
  /**
   * No file is named, so only servers that are already running are asked.
   */
  readonly workspaceSymbol: (query: string) => Effect.Effect<ReadonlyArray<Symbol>>
  readonly prepareCallHierarchy: Query
  /**
   * Takes two requests to each server: one for the item at the position, one for its calls.
   */
  readonly incomingCalls: Query
  readonly outgoingCalls: Query
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/LSP") {}

// Class, Function, Method, Interface, Variable, Constant, Struct and Enum: what people search a project for.
const searchedKinds = [5, 12, 6, 11, 13, 14, 23, 10]
/**
 * Counts for each server, not for the whole answer: two servers can give 20 symbols.
 */
const searchLimit = 10

/**
 * Holds for a single request, so a question that needs two can take twice as long.
 */
const queryLimit = "10 seconds"

/** What a server answers; null when it fails or takes too long. */
const ask = ({ connection }: LSPClient, method: string, params: object) =>
  Effect.tryPromise(() => connection.sendRequest<unknown>(method, params)).pipe(
    Effect.timeout(queryLimit),
    Effect.orElseSucceed(() => null),
  )

/**
 * The servers are asked at the same time, but the answers keep the order of the clients.
 */
const forAll = <A>(clients: ReadonlyArray<LSPClient>, question: (client: LSPClient) => Effect.Effect<A>) =>
  Effect.forEach(clients, question, { concurrency: "unbounded" })

/**
 * Servers may answer with one object, a list or null. Flattening by one level evens that out: [[a,
 * b], null, c] becomes [a, b, c].
 */
const joined = (answers: ReadonlyArray<unknown>): ReadonlyArray<unknown> => answers.flat().filter(Boolean)

/**
 * Line and character go out unchanged, since the protocol counts from 0 as well.
 */
const at = ({ file, line, character }: QueryPosition) => ({
  textDocument: { uri: toUri(file) },
  position: { line, character },
})

/** Sending the document uses up some of the time that the caller has, also when the server doesn't read it. */
const touch = Effect.fnUntraced(
  function* (client: LSPClient, path: string, mode: Mode | undefined) {
    // Taken before the document is sent, so that what the server says during the sending already
    // lies behind this moment.
    const after = yield* Clock.currentTimeMillis
    // The budget limits the sending even without a mode. When it runs out the effect fails, the
    // wait below is skipped, and the failure is swallowed at the end.
    const version = yield* Effect.timeout(client.notify.open({ path }), budget(mode))
    if (mode) yield* client.waitForDiagnostics({ path, version, mode, after })
  },
  (effect) => Effect.ignore(effect),
)

export const make = Effect.gen(function* () {
  const config = yield* Config.Service
  const flags = yield* RuntimeFlags.Service
  const events = yield* EventV2Bridge.Service

  // Each instance has its own pool, and the methods below reach the one of the instance they are
  // called in.
  const state = yield* InstanceState.make(
    Effect.fn("LSP.state")(function* (instance) {
      // Read while the state is built, so a pool keeps the servers that it was made with.
      const { lsp } = yield* config.get()
      // Most projects have none, and then the catalogue needn't be loaded.
      const servers = lsp ? (yield* Effect.promise(() => import("./enabled.ts"))).enabledServers(lsp, flags) : new Map()
      if (!lsp) yield* Effect.logInfo("all LSPs are disabled")
      else {
        // The value true has no entries to look through. These names are only logged;
        // enabledServers has already removed them.
        const disabled = lsp === true ? [] : Object.entries(lsp).filter(([, entry]) => entry.disabled)
        yield* Effect.forEach(disabled, ([name]) => Effect.logInfo(`LSP server ${name} is disabled`))
        yield* Effect.logInfo("enabled LSP servers", { serverIds: [...servers.keys()].join(", ") })
      }
      // The pool owns the clients and decides when to report a change; publishing the event is all
      // that is added here.
      return yield* Pool.make({
        servers,
        instance,
        flags,
        updated: Effect.asVoid(events.publish(LspEvent.Updated, {})),
      })
    }),
  )

  // Starts the servers that the file needs, unlike hasClients, so a first question can include the
  // time of a start.
  const clientsFor = (file: string) => InstanceState.useEffect(state, (pool) => pool.clientsFor(file))

  // The name is for tracing and the method for the protocol. Additional fields are laid over the
  // position, as references does with its context.
  const query = (name: string, method: string, more: object = {}) =>
    Effect.fn(`LSP.${name}`)(function* (position: QueryPosition) {
      const clients = yield* clientsFor(position.file)
      // Nulls are kept, so hover gives exactly one entry for each client.
      return yield* forAll(clients, (client) => ask(client, method, { ...at(position), ...more }))
    })

  // The name serves twice: "incomingCalls" names the trace and also completes
  // "callHierarchy/incomingCalls".
  const calls = (name: string) =>
    Effect.fn(`LSP.${name}`)(function* (position: QueryPosition) {
      const clients = yield* clientsFor(position.file)
      // The second request must go to the client that prepared the item, as an item means
      // something only to its own server. Only the first item is followed; a server with none, or
      // one that failed, counts as null.
      const answers = yield* forAll(clients, (client) =>
        Effect.flatMap(ask(client, "textDocument/prepareCallHierarchy", at(position)), (items) =>
          Array.isArray(items) && items.length > 0
            ? ask(client, `callHierarchy/${name}`, { item: items[0] })
            : Effect.succeed(null),
        ),
      )
      return joined(answers)
    })

  // Takes the same arguments as query, and differs only in joining the answers.
  const joinedQuery = (...args: Parameters<typeof query>) => {
    const run = query(...args)
    return (position: QueryPosition) => Effect.map(run(position), joined)
  }

  return Service.of({
    init: Effect.fn("LSP.init")(() => Effect.asVoid(InstanceState.get(state))),
    status: Effect.fn("LSP.status")(function* () {
      // Reads the clients that the pool has at this moment, so asking for the status starts
      // nothing.
      const { clients } = yield* InstanceState.get(state)
      const directory = yield* InstanceState.directory
      return clients.map(({ serverID, root }) => ({
        id: serverID,
        name: serverID,
        root: relative(directory, root),
        status: "connected" as const,
      }))
    }),
    hasClients: Effect.fn("LSP.hasClients")((file) => InstanceState.useEffect(state, (pool) => pool.hasClients(file))),
    touchFile: Effect.fn("LSP.touchFile")(function* (file, mode) {
      yield* Effect.logInfo("touching file", { file })
      // A touch swallows its own failure, so one server in trouble doesn't keep the others from
      // hearing of the change. The call ends when the slowest touch does.
      yield* forAll(yield* clientsFor(file), (client) => touch(client, file, mode))
    }),
    diagnostics: Effect.fn("LSP.diagnostics")(function* () {
      const { clients } = yield* InstanceState.get(state)
      const byFile: Record<string, ReadonlyArray<Diagnostic>> = {}
      // Each client's map is spread into pairs of path and list, in the order of the clients.
      for (const [path, list] of clients.flatMap(({ diagnostics }) => [...diagnostics])) {
        // Two servers may speak about the same file. Their lists are put one behind the other;
        // plain assignment would keep only the last server's.
        byFile[path] = [...(byFile[path] ?? []), ...list]
      }
      return byFile
    }),
    hover: query("hover", "textDocument/hover"),
    definition: joinedQuery("definition", "textDocument/definition"),
    references: joinedQuery("references", "textDocument/references", { context: { includeDeclaration: true } }),
    implementation: joinedQuery("implementation", "textDocument/implementation"),
    prepareCallHierarchy: joinedQuery("prepareCallHierarchy", "textDocument/prepareCallHierarchy"),
    documentSymbol: Effect.fn("LSP.documentSymbol")(function* (uri) {
      const file = fromUri(uri)
      // A URI that gives no file path ends in an empty list, without starting a server.
      const clients = file === undefined ? [] : yield* clientsFor(file)
      // The URI is sent as the caller wrote it, not rebuilt from the path.
      const params = { textDocument: { uri } }
      const answers = yield* forAll(clients, (client) => ask(client, "textDocument/documentSymbol", params))
      return joined(answers) as ReadonlyArray<DocumentSymbol | Symbol>
    }),
    workspaceSymbol: Effect.fn("LSP.workspaceSymbol")(function* (text) {
      const { clients } = yield* InstanceState.get(state)
      const answers = yield* forAll(clients, (client) => ask(client, "workspace/symbol", { query: text }))
      return answers.flatMap((answer) => {
        // A server that failed answered null and simply adds no symbols.
        const symbols: ReadonlyArray<Symbol> = Array.isArray(answer) ? answer : []
        // Filtering comes first, so symbols of other kinds don't use up the limit: of 30 symbols
        // with 12 of a searched kind, the first 10 of those 12 are given.
        return symbols.filter(({ kind }) => searchedKinds.includes(kind)).slice(0, searchLimit)
      })
    }),
    incomingCalls: calls("incomingCalls"),
    outgoingCalls: calls("outgoingCalls"),
  })
})

export const layer = Layer.effect(Service, make)
/**
 * The dependencies are the three services that make asks for at its start.
 */
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Config.node, RuntimeFlags.node, EventV2Bridge.node],
})
export const use = serviceUse(Service)

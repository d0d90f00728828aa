// The tools, prompts and resources that users bring along on MCP servers. Each project directory has its own
// connections, made when the first operation needs them. A server that fails contributes nothing and says why.
import type { Client } from "@modelcontextprotocol/sdk/client/index.js"
import type {
  GetPromptResult,
  Prompt,
  ReadResourceResult,
  Resource as ResourceRecord,
  ResourceTemplate,
  Tool,
} from "@modelcontextprotocol/sdk/types.js"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as Browser from "@zodezidez/core/oauth/browser"
import { errorMessage } from "@zodezidez/core/util/error-format"
import type * as ConfigV1 from "@zodezidez/core/v1/config/config"
import type * as McpConfig from "@zodezidez/core/v1/config/mcp"
import { Context, Effect, Fiber, Layer, Schema } from "effect"
import * as Config from "../config/config.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as McpAuth from "./auth.ts"
import * as McpCatalog from "./catalog.ts"
import * as Servers from "./servers.ts"
import * as SignIn from "./sign-in.ts"
import { disabled, type Status } from "./status.ts"

export { Resource, Status } from "./status.ts"

/** No server of that name is configured. */
export class NotFoundError extends Schema.TaggedError<NotFoundError>()("MCP.NotFoundError", { name: Schema.String }) {}

/**
 * A tool together with what is needed to call it. The timeout is worked out when the list is made,
 * so an entry handed out earlier keeps its old value; it is undefined when no setting gives one.
 */
export interface ToolEntry {
  readonly def: Tool
  readonly client: Client
  readonly timeout?: number | undefined
}

export interface Instructions {
  /** The server's name. */
  readonly name: string
  /**
   * A server whose text is missing or empty gets no record at all.
   */
  readonly instructions: string
  /** The keys of the server's tools. */
  readonly tools: ReadonlyArray<string>
}

/**
 * Judged from stored tokens, without asking the server. Tokens that carry no expiry time count as
 * "authenticated".
 */
export type AuthStatus = "authenticated" | "expired" | "not_authenticated"

type ByName<A> = Readonly<Record<string, A>>
type Listing<Item> = ByName<McpCatalog.Listed<Item>>

/** Failures of servers are statuses, log lines or missing contributions; failures of sign-ins are defects. */
export interface Interface {
  /**
   * Covers configured servers that have a type and those added at run time. One without a record
   * counts as disabled.
   */
  readonly status: () => Effect.Effect<ByName<Status>>
  readonly clients: () => Effect.Effect<ByName<Client>>
  /**
   * Sorted by server name, so the order does not depend on which server connected first.
   */
  readonly instructions: () => Effect.Effect<ReadonlyArray<Instructions>>
  /**
   * The keys are the same ones that `instructions` gives for each server.
   */
  readonly tools: () => Effect.Effect<ByName<ToolEntry>>
  readonly prompts: () => Effect.Effect<Listing<Prompt>>
  /** Of one server, or of all. */
  readonly resources: (server?: string) => Effect.Effect<Listing<ResourceRecord>>
  readonly resourceTemplates: (server?: string) => Effect.Effect<Listing<ResourceTemplate>>
  /** Connects a server that the configuration need not know. It is forgotten with the instance. */
  readonly add: (name: string, entry: McpConfig.Info) => Effect.Effect<{ readonly status: ByName<Status> }>
  /**
   * Connects even a server whose entry says `enabled: false`. How the attempt went shows in
   * `status`, not in this effect's error.
   */
  readonly connect: (name: string) => Effect.Effect<void, NotFoundError>
  readonly disconnect: (name: string) => Effect.Effect<void, NotFoundError>
  /**
   * Undefined both when the server has no connection and when the request fails; only the log
   * tells the two apart.
   */
  readonly getPrompt: (
    server: string,
    name: string,
    args?: Readonly<Record<string, string>>,
  ) => Effect.Effect<GetPromptResult | undefined>
  readonly readResource: (server: string, uri: string) => Effect.Effect<ReadResourceResult | undefined>

  /** For callers that show the sign-in page themselves and bring its code to `finishAuth`. */
  readonly startAuth: (name: string) => Effect.Effect<SignIn.Started, NotFoundError>
  /** Signs in with the system's browser. `onPage` gets the address of the page. */
  readonly authenticate: (name: string, onPage?: (url: string) => void) => Effect.Effect<Status, NotFoundError>
  readonly finishAuth: (name: string, code: string) => Effect.Effect<Status, NotFoundError>
  /**
   * The name is not checked, so credentials can be removed for a server that has left the
   * configuration.
   */
  readonly removeAuth: (name: string) => Effect.Effect<void>
  readonly supportsOAuth: (name: string) => Effect.Effect<boolean, NotFoundError>
  /**
   * Goes by the name alone and ignores expiry; `getAuthStatus` looks at the entry's address and
   * the expiry as well.
   */
  readonly hasStoredTokens: (name: string) => Effect.Effect<boolean>
  readonly getAuthStatus: (name: string) => Effect.Effect<AuthStatus>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/MCP") {}

type ConfiguredEntry = NonNullable<ConfigV1.Info["mcp"]>[string]

/** An entry may only switch a server that another layer of the configuration defines. */
const isMcpConfigured = (entry: ConfiguredEntry | undefined): entry is McpConfig.Info =>
  entry !== undefined && "type" in entry

export const make = Effect.gen(function* () {
  const config = yield* Config.Service
  const auth = yield* McpAuth.Service
  // Taken once here because connections and sign-ins start later, inside methods whose types ask
  // their callers for no services. Those methods provide this context themselves. Config is not in
  // it, since the code below uses `config` directly.
  const services = Context.pick(
    McpAuth.Service,
    Browser.Service,
    EventV2Bridge.Service,
  )(yield* Effect.context<McpAuth.Service | Browser.Service | EventV2Bridge.Service>())

  // Later calls in the same directory share one `servers` object and change its records in place:
  // `added`, `status` and `signIn` are all written by methods below.
  const state = yield* InstanceState.make(
    Effect.fn("MCP.state")(function* ({ directory }) {
      const servers = Servers.make(directory)
      // Registered before the first connection is tried, so a start that is interrupted halfway
      // still disposes of what has come up.
      yield* Effect.addFinalizer(() => Servers.dispose(servers))
      const { mcp = {} } = yield* config.get()
      const start = Effect.fnUntraced(function* ([name, entry]: [string, ConfiguredEntry]) {
        // Logged instead of failed, because a failure would make `forEach` stop the other servers'
        // starts. An entry like `{ enabled: false }` with no `type` ends here.
        if (!isMcpConfigured(entry))
          return yield* Effect.logError("Ignoring MCP config entry without type", { key: name })
        Servers.find(servers, name)
        yield* Servers.createAndStore(servers, name, entry)
      })
      // All servers start side by side, but the state is ready only when the slowest of these
      // calls has returned, and the operation that triggered it waits that long.
      yield* Effect.forEach(Object.entries(mcp), start, { concurrency: "unbounded", discard: true })
      return servers
    }, Effect.provideContext(services)),
  )

  const configured = Effect.fnUntraced(function* (name: string) {
    const { mcp = {} } = yield* config.get()
    // The own-property check matters for names such as `toString`, which would otherwise find a
    // function inherited from the object prototype.
    const entry = Object.hasOwn(mcp, name) ? mcp[name] : undefined
    return isMcpConfigured(entry) ? entry : undefined
  })

  /** The entry given at run time goes before the configuration's. */
  const entryOf = Effect.fnUntraced(function* (servers: Servers.Servers | undefined, name: string) {
    // Without `servers` only the configuration is asked, which lets `getAuthStatus` work before
    // any state exists.
    return servers?.byName.get(name)?.added ?? (yield* configured(name))
  })

  const requireMcpConfig = Effect.fnUntraced(function* (servers: Servers.Servers, name: string) {
    // Yielding the error fails the effect, so code after a call to this function holds a real
    // entry. The right side runs only when no entry was found.
    return (yield* entryOf(servers, name)) ?? (yield* new NotFoundError({ name }))
  })

  // The first value found wins: the run-time entry's, the configured entry's, then the
  // experimental setting. This goes field by field, unlike `entryOf`: if an added entry has no
  // timeout, the configured one has 5000 and the experimental setting is 30000, the result is
  // 5000. A zero counts as a value.
  const requestTimeout = Effect.fnUntraced(function* (servers: Servers.Servers, name: string) {
    const own = servers.byName.get(name)?.added?.timeout ?? (yield* configured(name))?.timeout
    return own ?? (yield* config.get()).experimental?.mcp_timeout
  })

  // Names come from the configuration and from records with `added`, not from all records, so a
  // server dropped from the configuration vanishes here even if its record remains. With a typed
  // `a`, a typeless `b` and an added `c`, the result has `a` and `c`. A name found in both sources
  // appears once.
  const statuses = Effect.fnUntraced(function* (servers: Servers.Servers) {
    const { mcp = {} } = yield* config.get()
    const added = [...servers.byName].flatMap(([name, server]) => (server.added ? [name] : []))
    const names = new Set([...Object.keys(mcp).filter((name) => isMcpConfigured(mcp[name])), ...added])
    return Object.fromEntries([...names].map((name) => [name, servers.byName.get(name)?.status ?? disabled]))
  })

  // Records that have a connection, each with its tools as pairs of key and definition.
  // `byToolName` is given the names of all records, including those not connected.
  const connections = (servers: Servers.Servers) =>
    [...servers.byName].flatMap(([name, { connection }]) => {
      if (!connection) return []
      return [{ name, ...connection, tools: McpCatalog.byToolName(name, [...servers.byName.keys()], connection.tools) }]
    })

  /** Asks every connected server, or the one named, for what it has of a kind. */
  const collect = Effect.fnUntraced(function* <Item extends { readonly name: string }>(
    list: (client: Client, timeout?: number) => Effect.Effect<ReadonlyArray<Item>, Error>,
    label: string,
    key?: (item: Item) => string,
    only?: string,
  ) {
    const servers = yield* InstanceState.get(state)
    // A name without a connection leaves nothing to ask and gives an empty result, not a failure.
    const asked = connections(servers).filter(({ name }) => only === undefined || name === only)
    const listings = yield* Effect.forEach(
      asked,
      Effect.fnUntraced(function* ({ name, client }) {
        const timeout = yield* requestTimeout(servers, name)
        // The timeout is bound here because `fetch` calls the list function with nothing but a
        // client.
        return yield* McpCatalog.fetch(name, client, (each) => list(each, timeout), label, key)
      }),
      { concurrency: "unbounded" },
    )
    // A missing listing counts as empty, so one failed server takes nothing from the others.
    // `forEach` keeps the order of `asked` whatever the speed of the answers, so if two servers
    // yield the same key, the later one in that order wins.
    return Object.fromEntries(listings.flatMap((listing) => Object.entries(listing ?? {})))
  })

  /** Sends a request to a server. A failure is logged and gives nothing. */
  const withClient = Effect.fnUntraced(function* <A>(
    name: string,
    label: string,
    fields: Readonly<Record<string, string>>,
    send: (client: Client, options: { readonly timeout?: number }) => Promise<A>,
  ) {
    const servers = yield* InstanceState.get(state)
    const client = servers.byName.get(name)?.connection?.client
    // A known server that is not connected is treated like an unknown one; no attempt is made to
    // connect it for the request.
    if (!client) {
      yield* Effect.logWarning(`client not found for ${label}`, { clientName: name })
      return undefined
    }
    const timeout = yield* requestTimeout(servers, name)
    // `tryPromise` also catches what `send` throws before it returns a promise. It wraps the
    // error, so the log takes `cause`, the original one. With no limit set the option is left out
    // and the SDK's default applies.
    return yield* Effect.tryPromise(() => send(client, timeout === undefined ? {} : { timeout })).pipe(
      Effect.catch(({ cause }) =>
        Effect.as(
          Effect.logError(`failed to ${label}`, { clientName: name, ...fields, error: errorMessage(cause) }),
          undefined,
        ),
      ),
    )
  })

  return Service.of({
    status: Effect.fn("MCP.status")(function* () {
      const servers = yield* InstanceState.get(state)
      // Mostly a server is there at once or still refuses.
      yield* Effect.timeoutOption(Fiber.awaitAll(yield* Servers.retryLate(servers)), "2 seconds")
      // When the two seconds run out, only the waiting ends; the retry fibers go on and may show
      // in a later call. Statuses are read last, so they include whatever changed up to then.
      yield* Servers.checkRemote(servers)
      return yield* statuses(servers)
    }, Effect.provideContext(services)),
    clients: Effect.fn("MCP.clients")(() =>
      InstanceState.use(state, (servers) =>
        Object.fromEntries(connections(servers).map(({ name, client }) => [name, client])),
      ),
    ),
    instructions: Effect.fn("MCP.instructions")(() =>
      InstanceState.use(state, (servers) =>
        connections(servers)
          .flatMap(({ name, instructions, tools }) =>
            instructions ? [{ name, instructions, tools: tools.map(([key]) => key) }] : [],
          )
          .sort((a, b) => a.name.localeCompare(b.name)),
      ),
    ),
    tools: Effect.fn("MCP.tools")(function* () {
      const servers = yield* InstanceState.get(state)
      // Starts the retries but does not wait for them, unlike `status`. A server that comes back
      // late is missing from this list and appears in a later one.
      yield* Servers.retryLate(servers)
      const entries = yield* Effect.forEach(
        connections(servers),
        Effect.fnUntraced(function* ({ name, client, tools }) {
          const timeout = yield* requestTimeout(servers, name)
          return tools.map(([key, def]): [string, ToolEntry] => [key, { def, client, timeout }])
        }),
      )
      // `flat` removes one level, the one per server, and leaves the pairs of key and entry whole.
      return Object.fromEntries(entries.flat())
    }, Effect.provideContext(services)),
    prompts: Effect.fn("MCP.prompts")(() => collect(McpCatalog.prompts, "prompts")),
    resources: Effect.fn("MCP.resources")((server) =>
      collect(McpCatalog.resources, "resources", ({ uri }) => uri, server),
    ),
    resourceTemplates: Effect.fn("MCP.resourceTemplates")((server) =>
      collect(McpCatalog.resourceTemplates, "resource templates", ({ uriTemplate }) => uriTemplate, server),
    ),
    add: Effect.fn("MCP.add")(function* (name, entry) {
      const servers = yield* InstanceState.get(state)
      // Set before connecting, so the entry counts even if the connection fails: statuses,
      // timeouts and later `connect` calls all look at `added`. Adding the same name again
      // replaces the earlier entry.
      Servers.find(servers, name).added = entry
      yield* Servers.createAndStore(servers, name, entry)
      return { status: yield* statuses(servers) }
    }, Effect.provideContext(services)),
    connect: Effect.fn("MCP.connect")(function* (name) {
      const servers = yield* InstanceState.get(state)
      const entry = yield* requireMcpConfig(servers, name)
      // The switch goes into a copy, so neither the configured entry nor `added` is changed by it.
      yield* Servers.createAndStore(servers, name, { ...entry, enabled: true })
    }, Effect.provideContext(services)),
    disconnect: Effect.fn("MCP.disconnect")(function* (name) {
      const servers = yield* InstanceState.get(state)
      // Only the check matters here: an unknown name fails before a record is touched.
      yield* requireMcpConfig(servers, name)
      const server = Servers.find(servers, name)
      // Set before closing, so a `status` call made while the client shuts down already reads it.
      // `added` stays, which lets `connect` find a run-time entry again.
      server.status = disabled
      yield* Servers.closeClient(server)
    }),
    getPrompt: Effect.fn("MCP.getPrompt")((server, name, args = {}) =>
      withClient(server, "getPrompt", { promptName: name }, (client, options) =>
        client.getPrompt({ name, arguments: args }, options),
      ),
    ),
    readResource: Effect.fn("MCP.readResource")((server, uri) =>
      withClient(server, "readResource", { resourceUri: uri }, (client, options) =>
        client.readResource({ uri }, options),
      ),
    ),

    startAuth: Effect.fn("MCP.startAuth")(function* (name) {
      const servers = yield* InstanceState.get(state)
      return yield* SignIn.start(servers, name, yield* requireMcpConfig(servers, name))
    }, Effect.provideContext(services)),
    authenticate: Effect.fn("MCP.authenticate")(function* (name, onPage) {
      const servers = yield* InstanceState.get(state)
      // Passes the lookup as an effect, not its result as `startAuth` and `finishAuth` do, so the
      // entry is read when the sign-in runs it.
      return yield* SignIn.authenticate(servers, name, requireMcpConfig(servers, name), onPage)
    }, Effect.provideContext(services)),
    finishAuth: Effect.fn("MCP.finishAuth")(function* (name, code) {
      const servers = yield* InstanceState.get(state)
      return yield* SignIn.finish(servers, name, yield* requireMcpConfig(servers, name), code)
    }, Effect.provideContext(services)),
    removeAuth: Effect.fn("MCP.removeAuth")(function* (name) {
      yield* auth.remove(name)
      // Needs only the directory and the name, so a sign-in is cancelled even where no state
      // exists.
      SignIn.cancel(yield* InstanceState.directory, name)
      // Without this check, `get` would build the state and connect the directory's servers just
      // to clear one field.
      if (!(yield* InstanceState.has(state))) return
      const server = (yield* InstanceState.get(state)).byName.get(name)
      if (server) server.signIn = undefined
    }),
    supportsOAuth: Effect.fn("MCP.supportsOAuth")(function* (name) {
      const entry = yield* requireMcpConfig(yield* InstanceState.get(state), name)
      // A remote entry that does not mention `oauth` counts as supporting it; only an explicit
      // `false` rules it out. The server itself is not asked.
      return entry.type === "remote" && entry.oauth !== false
    }),
    hasStoredTokens: Effect.fn("MCP.hasStoredTokens")((name) =>
      Effect.map(auth.get(name), (entry) => entry?.tokens !== undefined),
    ),
    getAuthStatus: Effect.fn("MCP.getAuthStatus")(function* (name) {
      // A question about credentials is no reason to connect all servers.
      const servers = (yield* InstanceState.has(state)) ? yield* InstanceState.get(state) : undefined
      const entry = yield* entryOf(servers, name)
      // An unknown name ends here as well, so this method has no NotFoundError.
      if (entry?.type !== "remote") return "not_authenticated"
      const tokens = (yield* auth.getForUrl(name, entry.url))?.tokens
      if (!tokens) return "not_authenticated"
      // `expiresAt` is in seconds and the clock in milliseconds, hence the division. With
      // `expiresAt` 1000, a clock at 1,000,500 gives 1000.5 and "expired", while exactly 1,000,000
      // still gives "authenticated". A missing or zero expiry never counts as expired.
      return tokens.expiresAt && tokens.expiresAt < Date.now() / 1000 ? "expired" : "authenticated"
    }),
  })
})

export const layer = Layer.effect(Service, make)
/**
 * The dependencies match the four services that `make` asks for; one added there has to be added
 * here too.
 */
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Config.node, McpAuth.node, Browser.node, EventV2Bridge.node],
})
export const use = serviceUse(Service)

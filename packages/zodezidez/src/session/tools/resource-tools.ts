// The tools by which the model finds and reads the resources of MCP servers. Servers are named as they are configured.
import { isRecord } from "@zodezidez/llm/utils/record"
import { Effect } from "effect"
import type * as MCP from "../../mcp/index.ts"
import type { PermissionRequest, ToolContext, ToolExecuteResult } from "../../tool/tool.ts"
import type * as Truncate from "../../tool/truncate.ts"
import { formatMcpResourceContent } from "./mcp-content.ts"

/**
 * The names are also written out in the descriptions that `reading` gives to the model, and have
 * to be changed there as well.
 */
export const MCP_RESOURCE_TOOLS = {
  list: "list_mcp_resources",
  listTemplates: "list_mcp_resource_templates",
  read: "read_mcp_resource",
} as const

type Arguments = Readonly<Record<string, unknown>>

/** Models leave arguments out in many ways. */
export const toRecord = (args: unknown): Arguments => (isRecord(args) ? args : {})

/**
 * Undefined, null and the empty string all count as left out. Other values that aren't strings, 0
 * and false among them, throw instead of being taken for missing.
 */
export const optionalString = (args: Arguments, key: string): string | undefined => {
  const value = args[key]
  if (value === undefined || value === null || value === "") return undefined
  if (typeof value !== "string") throw new Error(`${key} must be a string`)
  return value
}

/**
 * An empty string is reported as missing, while a 1 is already turned down by `optionalString` as
 * not being a string.
 */
export const requiredString = (args: Arguments, key: string): string => {
  const value = optionalString(args, key)
  if (value === undefined) throw new Error(`${key} is required`)
  return value
}

/**
 * Brings what the argument readers throw into the error channel. Thrown inside a generator it
 * would be a defect, which callers can't handle as a failed call.
 */
const parse = <A>(read: () => A) => Effect.try({ try: read, catch: (error) => error as Error })

/** The checks of a call come before anybody is asked for a permission, and before plugins hear of it. */
export interface ResourceTool {
  readonly id: string
  readonly description: string
  readonly schema: Readonly<Record<string, unknown>>
  /**
   * Fails if the arguments can't be used. Otherwise it gives the question to ask and the work to
   * do, both settled, and the caller must run the work only after the question was granted.
   */
  readonly prepare: (args: unknown) => Effect.Effect<
    {
      readonly request: PermissionRequest
      readonly run: (context: ToolContext) => Effect.Effect<ToolExecuteResult, Error>
    },
    Error
  >
}

interface Services {
  readonly mcp: MCP.Interface
  readonly truncate: (text: string) => Effect.Effect<Truncate.Result>
}

/** The names of the connected servers that offer resources. */
export const resourceServers = (clients: Effect.Success<ReturnType<MCP.Interface["clients"]>>) =>
  Object.entries(clients)
    .filter(([, client]) => client.getServerCapabilities()?.resources)
    .map(([name]) => name)
    .sort((a, b) => a.localeCompare(b))

/**
 * Serves for any string argument, the URI included.
 */
const serverSchema = (description: string) => ({ type: "string", description })

/**
 * `required` is left out when it would be empty.
 */
const objectSchema = (properties: object, required: ReadonlyArray<string> = []) => ({
  type: "object",
  properties,
  ...(required.length > 0 && { required }),
  additionalProperties: false,
})

/**
 * The path of the full output is there only if something was cut off.
 */
const spill = (result: Truncate.Result) => ({
  truncated: result.truncated,
  ...(result.truncated && { outputPath: result.outputPath }),
})

/**
 * What resources and templates have in common, enough to filter, sort and label them.
 */
interface Entry {
  readonly name: string
  readonly client: string
}

/**
 * How the two listing tools differ. `key` names the list in the JSON output, and `what` fills in
 * the description of the server argument.
 */
interface Listing<E extends Entry> {
  readonly id: string
  readonly key: string
  readonly title: string
  readonly what: string
  readonly description: string
  readonly fetch: (server?: string) => Effect.Effect<Readonly<Record<string, E>>>
  /**
   * Templates hold their address in another field, so each kind says where to find it. It serves
   * only for sorting.
   */
  readonly uri: (entry: E) => string
}

/**
 * Makes a listing tool for either kind of entry. `prepare` settles the server and the permission;
 * the entries themselves are fetched in `run`, after the question.
 */
const listing = <E extends Entry>({ mcp, truncate }: Services, kind: Listing<E>): ResourceTool => ({
  id: kind.id,
  description: kind.description,
  schema: objectSchema({
    server: serverSchema(`Optional MCP server name. When omitted, lists ${kind.what} from every connected server.`),
  }),
  prepare: Effect.fnUntraced(function* (given) {
    const args = toRecord(given)
    const server = yield* parse(() => optionalString(args, "server"))
    const servers = resourceServers(yield* mcp.clients())
    // A server that isn't connected and one without resources get the same message. It names the
    // servers that would work, so the model can try again.
    if (server !== undefined && !servers.includes(server)) {
      const others = servers.length > 0 ? `. Available resource servers: ${servers.join(", ")}` : ""
      return yield* Effect.fail(new Error(`MCP server "${server}" does not support resources${others}`))
    }
    // One pattern for each server that will be listed: without an argument, docs and wiki give
    // "mcp:docs:*" and "mcp:wiki:*".
    const patterns = (server === undefined ? servers : [server]).map((name) => `mcp:${name}:*`)
    const named = server === undefined ? {} : { server }

    const run = Effect.fnUntraced(function* () {
      // Sorts by server, then name, then address, so the output doesn't depend on the order in
      // which servers answer.
      const sortKey = (entry: E) => [entry.client, entry.name, kind.uri(entry)].join("\0")
      // The answer is filtered again by server, because `fetch` may return entries of others. In
      // each entry `client` is then renamed to `server`, the word that the read tool uses for its
      // argument.
      const entries = Object.values(yield* kind.fetch(server))
        .filter(({ client }) => server === undefined || client === server)
        .sort((a, b) => sortKey(a).localeCompare(sortKey(b)))
        .map(({ client, ...entry }) => ({ ...entry, server: client }))
      // The JSON is shortened as text, so a truncated listing may no longer parse. `count` still
      // tells how many entries there were.
      const result = yield* truncate(JSON.stringify({ [kind.key]: entries }, null, 2))
      return {
        title: server === undefined ? kind.title : `${kind.title}: ${server}`,
        metadata: { count: entries.length, servers, ...named, ...spill(result) },
        output: result.content,
      }
    })
    // "Always" covers just the servers listed now; one that is connected later is asked about
    // anew.
    return { request: { permission: "read", patterns, always: patterns, metadata: named }, run }
  }),
})

/**
 * Makes the tool that reads one resource. Whether the URI exists is known only once the server has
 * been asked, so that failure comes from `run`, after the permission.
 */
const reading = ({ mcp, truncate }: Services): ResourceTool => ({
  id: MCP_RESOURCE_TOOLS.read,
  description:
    "Read a specific resource from an MCP server using the server name and resource URI. The URI is an MCP identifier and does not need to be a file URL.",
  schema: objectSchema(
    {
      server: serverSchema("MCP server name exactly as returned by list_mcp_resources."),
      uri: serverSchema("Resource URI to read. Use the exact URI string returned by list_mcp_resources."),
    },
    ["server", "uri"],
  ),
  prepare: Effect.fnUntraced(function* (given) {
    const args = toRecord(given)
    const server = yield* parse(() => requiredString(args, "server"))
    const uri = yield* parse(() => requiredString(args, "uri"))
    const clients = yield* mcp.clients()
    // Looks at own keys only, so a name such as "toString" isn't found on the prototype and taken
    // for a server.
    if (!Object.hasOwn(clients, server)) {
      return yield* Effect.fail(new Error(`MCP server "${server}" is not connected`))
    }
    // Tells a connected server without resources apart from an unknown name, which was turned down
    // above.
    if (!resourceServers(clients).includes(server)) {
      return yield* Effect.fail(new Error(`MCP server "${server}" does not support resources`))
    }

    const run = Effect.fnUntraced(function* () {
      const read = yield* mcp.readResource(server, uri)
      // No answer becomes a failed call. A resource that exists but is empty gets past this and is
      // described in the text.
      if (!read) return yield* Effect.fail(new Error(`Failed to read MCP resource: ${server}/${uri}`))
      const { contents, attachments, text } = formatMcpResourceContent(server, uri, read)
      // Only the text is shortened; the attachments have their own limit, applied to each blob.
      const result = yield* truncate(text)
      return {
        title: `MCP resource: ${uri}`,
        metadata: { server, uri, contents, attachments: attachments.length, ...spill(result) },
        output: result.content,
        attachments,
      }
    })
    // Asks about the one URI, but "always" reaches further: granted for "mcp:docs:doc:a", it
    // covers all that "mcp:docs:*" matches. The listing tool uses the same permission and pattern,
    // so such a grant fits it too.
    const request = {
      permission: "read",
      metadata: { server, uri },
      patterns: [`mcp:${server}:${uri}`],
      always: [`mcp:${server}:*`],
    }
    return { request, run }
  }),
})

/**
 * The methods of `mcp` are passed as bare functions and later called on the listing, so they must
 * not rely on `this` being the service.
 */
export const resourceTools = (services: Services): ReadonlyArray<ResourceTool> => [
  listing(services, {
    id: MCP_RESOURCE_TOOLS.list,
    key: "resources",
    title: "MCP resources",
    what: "resources",
    description:
      "Lists resources provided by connected MCP servers. Resources provide context such as files, database schemas, or application-specific information.",
    fetch: services.mcp.resources,
    uri: ({ uri }) => uri,
  }),
  listing(services, {
    id: MCP_RESOURCE_TOOLS.listTemplates,
    key: "resourceTemplates",
    title: "MCP resource templates",
    what: "resource templates",
    description:
      "Lists resource templates provided by connected MCP servers. Resource templates are parameterized resources that can be read after filling in their URI template.",
    fetch: services.mcp.resourceTemplates,
    uri: ({ uriTemplate }) => uriTemplate,
  }),
  reading(services),
]

// What an MCP server offers, under names that are ours: keys that models and people use, complete lists out of pages,
// and tools that a model can call.
import type { Client } from "@modelcontextprotocol/sdk/client/index.js"
import type { RequestOptions } from "@modelcontextprotocol/sdk/shared/protocol.js"
import type { CallToolResult, Tool } from "@modelcontextprotocol/sdk/types.js"
import { errorMessage, toError } from "@zodezidez/core/util/error-format"
import { sha256 } from "@zodezidez/core/util/hash"
import { plainName } from "@zodezidez/llm/utils/plain-name"
import { Effect } from "effect"

export const DEFAULT_TIMEOUT = 30_000
export const MAX_LIST_PAGES = 1000

/** Many model servers refuse each request that has a longer name in it, and so every prompt. */
const LONGEST_TOOL_NAME = 64

export const toolName = (server: string, tool: string) => {
  const name = `${plainName(server)}_${plainName(tool)}`
  if (name.length <= LONGEST_TOOL_NAME) return name
  const mark = `_${sha256(name).slice(0, 8)}`
  return name.slice(0, LONGEST_TOOL_NAME - mark.length) + mark
}

/**
 * The tools of a server, by the names that models call them by. There the names of two servers can look alike, as those of
 * one length in Cyrillic do. Then all but the first get a mark, and every tool tells whose it is.
 */
export const byToolName = (server: string, servers: ReadonlyArray<string>, tools: ReadonlyArray<Tool>) => {
  const alike = servers.filter((name) => plainName(name) === plainName(server))
  const key = alike[0] === server ? server : `${server}_${sha256(server).slice(0, 4)}`
  const tell = (tool: Tool) => ({ ...tool, description: `${server}: ${tool.description ?? tool.name}` })
  return tools.map((tool) => [toolName(key, tool.name), alike.length > 1 ? tell(tool) : tool] as const)
}

/** The first ":" of a key ends the server's name, so the name itself has none. */
const escapeServer = (server: string) => server.replaceAll("%", "%25").replaceAll(":", "%3A")

interface Page {
  readonly nextCursor?: string | undefined
}

const request = <A>(run: () => Promise<A>) => Effect.tryPromise({ try: run, catch: toError })

/** Joins the pages of a list. A server whose list never ends fails it. */
export const paginate = Effect.fnUntraced(function* <P extends Page, Item>(
  list: (cursor?: string) => Promise<P>,
  items: (page: P) => ReadonlyArray<Item>,
): Effect.fn.Return<ReadonlyArray<Item>, Error> {
  const result: Array<Item> = []
  const seen = new Set<string>()
  let cursor: string | undefined
  for (let count = 0; count < MAX_LIST_PAGES; count++) {
    const page = yield* request(() => list(cursor))
    for (const item of items(page)) result.push(item)
    cursor = page.nextCursor
    if (cursor === undefined) return result
    if (seen.has(cursor)) return yield* Effect.fail(new Error(`MCP list returned duplicate cursor: ${cursor}`))
    seen.add(cursor)
  }
  return yield* Effect.fail(new Error(`MCP list exceeded ${MAX_LIST_PAGES} pages`))
})

const parameters = (cursor: string | undefined) => (cursor === undefined ? undefined : { cursor })

const options = (timeout: number | undefined): RequestOptions => (timeout === undefined ? {} : { timeout })

/** The client library compiles every output schema of a page, and gives up on the page when one is unusable. */
export const isOutputSchemaValidationError = (error: unknown) => {
  const text = errorMessage(error).toLowerCase()
  const inOrder = (first: string, second: string) =>
    text.includes(first) && text.indexOf(first) < text.lastIndexOf(second)
  return (
    ["can't resolve reference", "resolves to more than one schema", "outputschema"].some((part) =>
      text.includes(part),
    ) ||
    inOrder("schema", "reference") ||
    inOrder("reference", "schema")
  )
}

export const listTools = (client: Client, timeout: number) =>
  paginate(
    async (cursor) => {
      try {
        return await client.listTools(parameters(cursor), { timeout })
      } catch (error) {
        if (!isOutputSchemaValidationError(error)) throw error
        const { TolerantListToolsResultSchema } = await import("./tolerant-tools.ts")
        const method = "tools/list"
        return client.request({ method, params: parameters(cursor) }, TolerantListToolsResultSchema, { timeout })
      }
    },
    ({ tools }): ReadonlyArray<Tool> => tools,
  )

/** The tools of a server; undefined when they can't be listed. */
export const defs = (client: Client, timeout = DEFAULT_TIMEOUT) =>
  Effect.catch(listTools(client, timeout), (error) =>
    Effect.as(Effect.logWarning("failed to get tools", { error: errorMessage(error) }), undefined),
  )

export const prompts = (client: Client, timeout?: number) =>
  client.getServerCapabilities()?.prompts
    ? paginate(
        (cursor) => client.listPrompts(parameters(cursor), options(timeout)),
        (page) => page.prompts,
      )
    : Effect.succeed([])

export const resources = (client: Client, timeout?: number) =>
  client.getServerCapabilities()?.resources
    ? paginate(
        (cursor) => client.listResources(parameters(cursor), options(timeout)),
        (page) => page.resources,
      )
    : Effect.succeed([])

export const resourceTemplates = (client: Client, timeout?: number) =>
  client.getServerCapabilities()?.resources
    ? paginate(
        (cursor) => client.listResourceTemplates(parameters(cursor), options(timeout)),
        (page) => page.resourceTemplates,
      )
    : Effect.succeed([])

export type Listed<Item> = Item & {
  /** The server's name as configured. */
  readonly client: string
}

/** Lists what a server has, by key. A failure is logged and gives nothing. */
export const fetch = <Item extends { readonly name: string }>(
  server: string,
  client: Client,
  list: (client: Client) => Effect.Effect<ReadonlyArray<Item>, Error>,
  label: string,
  key?: (item: Item) => string,
): Effect.Effect<Readonly<Record<string, Listed<Item>>> | undefined> => {
  const keyOf = (item: Item) =>
    key ? `${escapeServer(server)}:${key(item)}` : `${plainName(server)}:${plainName(item.name)}`
  return list(client).pipe(
    Effect.map((items) => Object.fromEntries(items.map((item) => [keyOf(item), { ...item, client: server }]))),
    Effect.catch((error) =>
      Effect.as(
        Effect.logWarning(`failed to get ${label}`, { clientName: server, error: errorMessage(error) }),
        undefined,
      ),
    ),
  )
}

const failureText = (content: unknown) => {
  const items: ReadonlyArray<{ type?: unknown; text?: unknown } | null> = Array.isArray(content) ? content : []
  const texts = items.flatMap((item) => (item?.type === "text" && typeof item.text === "string" ? [item.text] : []))
  return texts.filter((text) => text.trim() !== "").join("\n\n") || "MCP tool returned an error"
}

/** The result as a model gets it: content, also where the server sent structured data alone. */
export const toModelResult = (result: CallToolResult): CallToolResult => {
  const { content, structuredContent } = result
  if ((Array.isArray(content) && content.length > 0) || structuredContent == null) return result
  return { ...result, content: [{ type: "text", text: JSON.stringify(structuredContent) }] }
}

type Arguments = Readonly<Record<string, unknown>>

/** The arguments of a tool as a model is told of them. */
export const modelSchema = ({ inputSchema }: Tool) => ({
  ...inputSchema,
  type: "object",
  properties: inputSchema.properties ?? {},
  additionalProperties: false,
})

/** Rejects also when the server calls its result an error. */
export const callTool = async (
  { def, client, timeout }: { readonly def: Tool; readonly client: Client; readonly timeout?: number | undefined },
  input: unknown,
  signal: AbortSignal,
) => {
  const result = await client.callTool({ name: def.name, arguments: (input ?? {}) as Arguments }, undefined, {
    ...options(timeout),
    signal,
    // Being listened to is what makes a server report progress, and each report restarts the time-out.
    onprogress: () => {},
    resetTimeoutOnProgress: true,
  })
  if (result.isError) throw new Error(failureText(result.content))
  return result as CallToolResult
}

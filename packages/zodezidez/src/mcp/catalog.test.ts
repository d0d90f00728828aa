/*
 * Checks naming, paging and tool calls of the catalog. Where the protocol matters, `connect` joins
 * a real client and server of the library in memory and hands the client to the function under
 * test; elsewhere a plain function or a stub object takes the client's place. The server side
 * keeps the arguments of its calls in an array, which a test reads once the call is over.
 */
import { it } from "@effect/vitest"
import { Client } from "@modelcontextprotocol/sdk/client/index.js"
import { InMemoryTransport } from "@modelcontextprotocol/sdk/inMemory.js"
import { Server } from "@modelcontextprotocol/sdk/server/index.js"
import {
  CallToolRequestSchema,
  type CallToolResult,
  ListToolsRequestSchema,
  type Tool,
} from "@modelcontextprotocol/sdk/types.js"
import { Effect } from "effect"
import { describe, expect } from "vitest"
import * as McpCatalog from "./catalog.ts"

it("names tools and resources by their servers", () => {
  expect(McpCatalog.toolName("my.server", "read file")).toBe("my_server_read_file")
  expect(McpCatalog.toolName("files.local", "get-data")).toBe("files_local_get-data")
  // Both names pass 64 characters and share the 55 that are kept: 23 of the server, `_` and 31
  // times `a`. Only the nine-character mark, made from a hash of the whole name, tells them apart.
  const long = ["read", "write"].map((tool) =>
    McpCatalog.toolName("io.github.someone-files", `${"a".repeat(50)}${tool}`),
  )
  expect(long.map((name) => name.length)).toEqual([64, 64])
  expect(new Set(long).size).toBe(2)
})

/** A client of a server that has these pages of tools and answers every call alike. */
const connect = (pages: ReadonlyArray<ReadonlyArray<Tool>>, result: CallToolResult = { content: [] }) =>
  Effect.promise(async () => {
    const server = new Server({ name: "test", version: "1" }, { capabilities: { tools: {} } })
    server.setRequestHandler(ListToolsRequestSchema, ({ params }) => {
      // A cursor is the index of the next page. Two pages give `1` after the first and none after
      // the second, which ends the list.
      const page = Number(params?.cursor ?? 0)
      return { tools: [...pages[page]!], ...(page + 1 < pages.length && { nextCursor: String(page + 1) }) }
    })
    const calls: Array<unknown> = []
    server.setRequestHandler(CallToolRequestSchema, async ({ params }, { sendNotification }) => {
      calls.push(params.arguments)
      // The client sends a token because `callTool` listens for progress; each report must carry
      // it to reach that call.
      const progressToken = params._meta!.progressToken!
      // Twelve waits of 60 ms make every call last at least 720 ms.
      for (let progress = 0; progress < 12; progress++) {
        await new Promise((resolve) => setTimeout(resolve, 60))
        await sendNotification({ method: "notifications/progress", params: { progressToken, progress } })
      }
      return result
    })
    const [ours, theirs] = InMemoryTransport.createLinkedPair()
    const client = new Client({ name: "test", version: "1" })
    // The client's side settles only after the server has answered it, so awaiting it alone first
    // would hang.
    await Promise.all([server.connect(theirs), client.connect(ours)])
    return { client, calls }
  })

const tool = (name: string, rest: Partial<Tool> = {}): Tool => ({ name, inputSchema: { type: "object" }, ...rest })

describe("lists", () => {
  it.live("hold every page, also one whose output schemas are unusable", () =>
    Effect.gen(function* () {
      // The reference leads nowhere, so the library refuses the second page and `listTools`
      // requests it again with the tolerant schema.
      const broken = tool("broken", { outputSchema: { type: "object", properties: { x: { $ref: "#/nowhere" } } } })
      const { client } = yield* connect([[tool("one")], [broken, tool("two")]])
      expect((yield* McpCatalog.defs(client))?.map(({ name }) => name)).toEqual(["one", "broken", "two"])
      // The server declares only `tools`, so this is empty without a request.
      expect(yield* McpCatalog.prompts(client)).toEqual([])
    }),
  )

  it.effect("that never end fail", () =>
    Effect.gen(function* () {
      const list = (next: (cursor: string) => string) =>
        McpCatalog.paginate(
          async (cursor = "0") => ({ nextCursor: next(cursor) }),
          () => [],
        ).pipe(
          Effect.flip,
          Effect.map(({ message }) => message),
        )
      // The first answer puts the cursor into `seen`, and the second repeats it.
      expect(yield* list(() => "")).toBe("MCP list returned duplicate cursor: ")
      // Cursors 1 to 1000 are all new, so only the page limit ends this list.
      expect(yield* list((cursor) => `${Number(cursor) + 1}`)).toBe("MCP list exceeded 1000 pages")
    }),
  )

  it.effect("have keys that tell the servers apart", () =>
    Effect.gen(function* () {
      const items = () => Effect.succeed([{ name: "a file", uri: "file:///x" }])
      const client = {} as Client
      // With a key function the item's key stays as it is, and only the server's name is escaped.
      expect(yield* McpCatalog.fetch("a:b", client, items, "resources", ({ uri }) => uri)).toEqual({
        "a%3Ab:file:///x": { name: "a file", uri: "file:///x", client: "a:b" },
      })
      expect(Object.keys((yield* McpCatalog.fetch("a:b", client, items, "prompts"))!)).toEqual(["a_b:a_file"])
    }),
  )
})

it.live("lets a model call a tool for as long as the server reports progress", () =>
  Effect.gen(function* () {
    const { client, calls } = yield* connect([], { content: [], structuredContent: { a: 1 } })
    const def = tool("read", { inputSchema: { type: "object", $comment: "kept" } })
    expect(McpCatalog.modelSchema(def)).toEqual({
      type: "object",
      $comment: "kept",
      properties: {},
      additionalProperties: false,
    })
    const { signal } = new AbortController()
    // The time-out of 600 ms is shorter than the call but ten times the gap between reports, so
    // this passes only if reports restart it.
    const result = yield* Effect.promise(() =>
      McpCatalog.callTool({ def, client, timeout: 600 }, { path: "x" }, signal),
    )
    expect(McpCatalog.toModelResult(result)).toMatchObject({ content: [{ type: "text", text: '{"a":1}' }] })
    expect(calls).toEqual([{ path: "x" }])
  }),
)

const text = (value: string) => ({ type: "text" as const, text: value })
// Blank texts are dropped before joining; without any text left, or without content at all, the
// fixed message stands in.
it.each<[CallToolResult, string]>([
  [{ isError: true, content: [text(" "), text("boom"), text("\n"), text("bang")] }, "boom\n\nbang"],
  [{ isError: true, content: [] }, "MCP tool returned an error"],
  [{ isError: true } as any, "MCP tool returned an error"],
])("fails a call that the server calls an error: %j", async (result, message) => {
  const client = { callTool: async () => result } as unknown as Client
  const call = McpCatalog.callTool({ def: tool("read"), client }, {}, new AbortController().signal)
  await expect(call).rejects.toThrow(new Error(message))
})

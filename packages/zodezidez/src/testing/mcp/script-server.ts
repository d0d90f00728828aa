// A local MCP server for tests of scripts: it answers with data, an image or never, and tells what was cancelled.
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js"
import { StdioServerTransport } from "@modelcontextprotocol/sdk/server/stdio.js"

/**
 * Offers tools over stdio that succeed, fail or hang. `wait` and `waits` share a pair of counters,
 * so a client can cancel a call and then ask whether the cancellation arrived.
 */
const PIXEL = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=="

const server = new McpServer({ name: "test", version: "1" })
const waits = { started: 0, cancelled: 0 }

server.registerTool("waits", { description: "Counts the waits" }, () => ({ content: [], structuredContent: waits }))
server.registerTool("wait", {}, ({ signal }) => {
  waits.started++
  // The SDK aborts the signal when the client cancels the request. The promise below never
  // settles, so the call gives no result of its own.
  signal.addEventListener("abort", () => waits.cancelled++)
  return new Promise<never>(() => {})
})
server.registerTool("picture", {}, () => ({ content: [{ type: "image", mimeType: "image/png", data: PIXEL }] }))
server.registerTool("broken", {}, () => ({ isError: true, content: [{ type: "text", text: "It broke" }] }))
// The answer names the tool, as in "denied ran", which shows that a call really got through.
for (const name of ["guarded", "denied", "private"]) {
  server.registerTool(name, {}, () => ({ content: [{ type: "text", text: `${name} ran` }] }))
}

await server.connect(new StdioServerTransport())

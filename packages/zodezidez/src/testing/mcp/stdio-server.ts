// A local MCP server for tests, with tools that let a test look at its process and bring it down.
import { spawn } from "node:child_process"
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js"
import { StdioServerTransport } from "@modelcontextprotocol/sdk/server/stdio.js"

// More than a pipe holds: a client that does not read it never gets an answer.
process.stderr.write(`${"noise\n".repeat(50_000)}last words\n`)

const server = new McpServer(
  { name: "test", version: "1" },
  { instructions: " Be kind. ", capabilities: { logging: {} } },
)
const text = (value: unknown) => ({ content: [{ type: "text" as const, text: JSON.stringify(value) }] })

server.registerTool("environment", {}, () => text(process.env))
server.registerTool("roots", {}, async () => text(await server.server.listRoots()))
server.registerTool("hang", {}, () => new Promise<never>(() => {}))
server.registerTool("start children", {}, () => {
  const start = (detached: boolean) => spawn("sleep", ["600"], { detached, stdio: ["ignore", "inherit", "ignore"] }).pid
  return text({ server: process.pid, children: [start(false), start(true)] })
})
server.registerTool("grow", {}, () => {
  server.registerTool("grown", {}, () => text("new"))
  return text("ok")
})
server.registerResource("notes", "notes://all", { mimeType: "text/plain" }, ({ href }) => ({
  contents: [{ uri: href, text: "a note" }],
}))
server.registerPrompt("say hello", {}, () => ({
  messages: [{ role: "user", content: { type: "text", text: "hello" } }],
}))

await server.connect(new StdioServerTransport())

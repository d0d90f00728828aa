// The desktop's plugin for its agent servers. It gives the model two tools, one to run a project's dev server and one
// to read attached documents, and steers it towards them. It runs inside the server and knows nothing of the host.
import type { Hooks } from "@zodezidez-ai/plugin"
import { createDevServers } from "./dev-servers.ts"
import { readDocumentTool } from "./read-document.ts"
import { isStagedDocumentPath } from "./staged-document.ts"

const runDescription =
  "Launches this session's project with `npm run dev` and keeps the dev server running. Use it instead of the shell " +
  "tool whenever a project dev server is needed. It returns the exact loopback URL that the server printed; then call " +
  "open_browser with that exact URL. Do not run `npm run dev` through the shell, and do not launch another server for " +
  "the same session."

const systemLines = [
  "When a project needs its npm development server, use radad_run_dev_server instead of running `npm run dev` through " +
    "the shell, then call open_browser with exactly the returned URL. Never start a duplicate dev server.",
  "Use read_document for staged PDF, DOCX, XLSX, and CSV files under .zodezidez/documents. It extracts bounded text " +
    "and tables without sending the binary document to the model provider.",
]

// One for the process: the server loads the plugin once for each project.
const devServers = createDevServers()

const resultFor = (url: string) => ({
  title: "npm run dev",
  output:
    `Dev server URL: ${url}\n\n` +
    "The server is running for this session. Use open_browser with this exact URL; do not start the dev server again.",
  metadata: { output: `Dev server URL: ${url}`, url },
})

export default async function VeltoDevServerPlugin() {
  const own = devServers.owner()
  return {
    tool: {
      radad_run_dev_server: {
        description: runDescription,
        args: {},
        execute: async (_, context) => resultFor(await own.run(context)),
      },
      read_document: readDocumentTool,
    },
    "tool.execute.before": async ({ tool }, { args }) => {
      if (tool !== "read" || !isStagedDocumentPath(args?.filePath)) return
      throw new Error("Use read_document for staged PDF, DOCX, XLSX, and CSV files instead of read.")
    },
    "experimental.chat.system.transform": async (_, { system }) => {
      system.push(...systemLines)
    },
    event: async ({ event }) => {
      if (event.type === "session.deleted") await own.release(event.properties.sessionID)
    },
    dispose: own.releaseAll,
  } satisfies Hooks
}

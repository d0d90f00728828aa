// The real app with a scripted agent server in the place of its own: the child process only names the script's port.
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { builtEnvironment, ensureBuilt } from "../../../scripts/build/index.ts"
import { startScriptedServer } from "../../main/chat/testing/scripted-server.ts"
import { startApp } from "./app.ts"

const child = (port: number) => `
  process.on("message", ({ type }) => (type === "start" ? process.send({ type: "ready", port: ${port} }) : process.exit()))
  process.on("disconnect", () => process.exit())
`

/** For any server on this machine that asks for no password. */
export async function startAppWithServer(port: number) {
  const server = temporaryFolder({ "sidecar.js": child(port) })
  return startApp({ env: builtEnvironment({ ...(await ensureBuilt()), server }), watchNetwork: false })
}

export async function startScriptedApp() {
  const server = await startScriptedServer()
  const app = await startAppWithServer(server.port)
  return {
    app,
    server,
    workspace: { kind: "local", directory: temporaryFolder() as string } as const,
    async close() {
      await app.close()
      server.close()
    },
  }
}

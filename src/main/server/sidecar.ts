// The child process in which the local agent server runs. It is bundled into the server's own folder, takes one start
// command from the host, and ends when it is told to or when the host is gone.
import { enableCompileCache } from "node:module"
import { limitHeapGrowth } from "@zodezidez/core/util/heap"
import { sidecarCorsOrigins } from "../shell/url-rules.ts"
import { useSystemNetworkSettings } from "../util/network.ts"
import {
  type AgentServer,
  type Listener,
  parseCommand,
  SIDECAR_STOP_TIMEOUT_MS,
  type SidecarReply,
  type StartCommand,
  serializeError,
} from "./protocol.ts"
import { installProviderStreamDiagnostics } from "./provider-stream.ts"
import { prepareSidecarEnv } from "./sidecar-env.ts"

if (!process.send) throw new Error("Родительский порт служебного процесса недоступен")

/** Completes when the reply has left, or when there is no host to hear it. */
const reply = (message: SidecarReply) => new Promise((resolve) => process.send?.(message, resolve))

const beside = (file: string) => new URL(file, import.meta.url).href

let listener: Listener | undefined
let stopping = false

const start = async ({ hostname, port, password, veltoToken, modelLimits }: StartCommand) => {
  try {
    console.log(`Встроенный служебный процесс zodezidez запускается на ${hostname}:${port}`)
    prepareSidecarEnv({
      env: process.env,
      password,
      veltoToken,
      modelLimits,
      plugin: beside("velto-dev-server-plugin.js"),
    })
    useSystemNetworkSettings()
    installProviderStreamDiagnostics(process.env.ZODEZIDEZ_GATEWAY_URL)
    // Beside the folder, which never changes. Where that can't be written, the start just takes a fifth longer.
    enableCompileCache(`${import.meta.dirname}-compiled`)
    // Only now: the server reads its environment as it loads.
    const { Server }: AgentServer = await import(beside("index.js"))
    listener = await Server.listen({ hostname, port, cors: sidecarCorsOrigins() })
    limitHeapGrowth()
    console.log(`Встроенный служебный процесс zodezidez слушает ${hostname}:${listener.port}`)
    await reply({ type: "ready", port: listener.port })
  } catch (error) {
    await reply({ type: "error", error: serializeError(error) })
    process.exit(1)
  }
}

const stop = async () => {
  if (stopping) return
  stopping = true
  // A host that is gone can't kill a child whose services hang.
  setTimeout(() => process.exit(1), SIDECAR_STOP_TIMEOUT_MS)
  try {
    await listener?.stop(true)
  } finally {
    await reply({ type: "stopped" })
    process.exit(0)
  }
}

process.on("message", (message) => {
  const command = parseCommand(message)
  if (command) void (command.type === "stop" ? stop() : start(command))
})
// Ctrl+C in the app's terminal reaches this process too. Ending at once would leave the agent's commands running.
for (const event of ["disconnect", "SIGINT", "SIGTERM", "SIGHUP"]) process.on(event, stop)
// A host that has died leaves nobody to read the output.
for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {})

// The process in which the agent server runs on an SSH host. It is bundled into the server's own folder, tells its port
// through a file, and ends on SIGTERM or, when its gateway is a forwarded port, with the connection behind that.
import { once } from "node:events"
import { readFileSync } from "node:fs"
import { writeFile } from "node:fs/promises"
import { get, type IncomingMessage } from "node:http"
import { enableCompileCache } from "node:module"
import { limitHeapGrowth } from "@zodezidez/core/util/heap"
import { type AgentServer, type Listener, SIDECAR_STOP_TIMEOUT_MS } from "../../server/protocol.ts"
import { secretVariables } from "../../server/sidecar-env.ts"
import { formatApiError } from "../../util/api-error.ts"
import type { Secrets } from "./scripts.ts"
import { TETHER_HEADER, tetherOf } from "./tether.ts"

function readSecrets(): Secrets {
  try {
    return JSON.parse(readFileSync(0, "utf8"))
  } catch {
    // The error would quote them, and the user is shown the log.
    throw new Error("Сервер не получил данные для запуска")
  }
}

const { password, token } = readSecrets()
const { RADAD_READY_FILE = "", RADAD_TETHERED, ZODEZIDEZ_GATEWAY_URL } = process.env
// The server reads its environment as it loads.
Object.assign(process.env, secretVariables(password, token))
// The agent's commands inherit the rest.
delete process.env.RADAD_READY_FILE
delete process.env.RADAD_TETHERED

let listener: Listener | undefined
let isStopping = false

async function stop() {
  if (isStopping) return
  isStopping = true
  setTimeout(() => process.exit(1), SIDECAR_STOP_TIMEOUT_MS)
  try {
    await listener?.stop(true)
  } finally {
    process.exit(0)
  }
}

/** Once the connection is gone, any user of the host can take its port and answer as the model. */
async function holdTether() {
  const { path, answer } = tetherOf(password)
  const request = get(`${ZODEZIDEZ_GATEWAY_URL}${path}`, { agent: false })
  const [response] = (await once(request, "response")) as [IncomingMessage]
  if (response.headers[TETHER_HEADER] !== answer) throw new Error("Перенаправленный порт занят другим процессом")
  request.on("error", stop)
  response.on("error", stop).on("close", stop).resume()
}

process.on("SIGTERM", stop)
// Node sets this signal back to its default, in spite of `nohup`.
process.on("SIGHUP", () => {})
enableCompileCache(`${import.meta.dirname}-compiled`)
try {
  const loading: Promise<AgentServer> = import(new URL("index.js", import.meta.url).href)
  const [{ Server }] = await Promise.all([loading, RADAD_TETHERED && holdTether()])
  listener = await Server.listen({ hostname: "127.0.0.1", port: 0, cors: [] })
  limitHeapGrowth()
  await writeFile(RADAD_READY_FILE, String(listener.port))
} catch (error) {
  // The user is shown the log.
  console.error(formatApiError(error))
  process.exit(1)
}

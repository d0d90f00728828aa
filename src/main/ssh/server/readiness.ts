// The waits between a remote server's start and its first healthy answer through the tunnel.
import { setTimeout as sleep } from "node:timers/promises"
import { SERVER_USERNAME } from "../../server/protocol.ts"
import { request, type ServerAddress } from "../../server/request.ts"
import type { Connection } from "../connection/connection.ts"
import { CommandTimeoutError } from "../connection/errors.ts"
import { exec } from "../connection/exec.ts"
import { type Launch, remoteHealthCommand, remotePortCommand } from "./scripts.ts"

const SERVER_READY_TIMEOUT_MS = 60_000
const HEALTH_REQUEST_TIMEOUT_MS = 3000
const POLL_INTERVAL_MS = 100

const NOT_HEALTHY = "Удалённый сервер ZodezIdez не прошёл проверку готовности"

export async function waitForRemotePort(connection: Connection, launch: Launch, pid: string, signal: AbortSignal) {
  const options = { signal, timeoutMs: SERVER_READY_TIMEOUT_MS }
  // A timeout leaves `result` undefined and so ends in the same error as a server that died
  // without a port. Other errors pass through.
  const result = await exec(connection, remotePortCommand(launch, pid), options).catch((error: unknown) => {
    if (!(error instanceof CommandTimeoutError)) throw error
  })
  // "4096\n" gives 4096. Without a match `Number(undefined)` is NaN, which fails both comparisons,
  // as 0 and 70000 fail one.
  const port = Number(/^\s*(\d+)\s*$/.exec(result?.stdout.toString() ?? "")?.[1])
  if (port >= 1 && port <= 65_535) return port
  throw new Error("Удалённый сервер ZodezIdez не сообщил порт запуска")
}

/** Asked on the host itself, which tells a sick server from a tunnel that the host does not allow. */
export async function waitForRemoteHealth(
  connection: Connection,
  launch: Launch,
  { port, password }: { port: number; password: string },
  signal: AbortSignal,
) {
  const input = `Basic ${Buffer.from(`${SERVER_USERNAME}:${password}`).toString("base64")}`
  const command = remoteHealthCommand(launch, port, SERVER_READY_TIMEOUT_MS)
  // The script gives up by itself after 60 seconds with exit code 1; the 5 seconds more let that
  // come before the command's own timeout.
  const { exitCode } = await exec(connection, command, { input, signal, timeoutMs: SERVER_READY_TIMEOUT_MS + 5000 })
  if (exitCode !== 0) throw new Error(NOT_HEALTHY)
}

export async function waitForHealth(server: ServerAddress, signal: AbortSignal) {
  // Keeps the latest status: a 503 followed by silence is still reported as "HTTP 503".
  let last = "нет ответа"
  // The pause comes after a failed attempt, so the first request goes out at once. The deadline is
  // checked between attempts only.
  for (const deadline = Date.now() + SERVER_READY_TIMEOUT_MS; Date.now() < deadline; await sleep(POLL_INTERVAL_MS)) {
    // The `catch` below turns a cancelled request into "no answer"; this check ends the loop in
    // the next round.
    signal.throwIfAborted()
    const limit = AbortSignal.any([signal, AbortSignal.timeout(HEALTH_REQUEST_TIMEOUT_MS)])
    // No answer is one of the outcomes that the final message names.
    const response = await request(server, "/global/health", { signal: limit }).catch(() => undefined)
    await response?.body?.cancel().catch(() => {})
    if (response?.ok) return
    if (response) last = `HTTP ${response.status}`
  }
  throw new Error(`${NOT_HEALTHY} через SSH-туннель: ${last}`)
}

// One start of a workspace's server on its host, from the connection to the first healthy answer. A start that fails or
// is cancelled stops what it has begun.

import { randomUUID } from "node:crypto"
import { SERVER_USERNAME } from "../../server/protocol.ts"
import { healthCheck, type ServerAddress } from "../../server/request.ts"
import { formatApiError } from "../../util/api-error.ts"
import { isLoopbackUrl } from "../../util/network.ts"
import type { Connection } from "../connection/connection.ts"
import { exec, execOrFail } from "../connection/exec.ts"
import type { SignIns } from "../connection/sign-ins.ts"
import type { SshWorkspaceRecord } from "../workspaces/record.ts"
import { type Bundles, deployBundle } from "./deploy.ts"
import { forwardGateway } from "./gateway-relay.ts"
import { waitForHealth, waitForRemoteHealth, waitForRemotePort } from "./readiness.ts"
import { type Launch, remoteLogCommand, remoteStartCommand, remoteStopCommand, startInput } from "./scripts.ts"
import { mirrorSkills } from "./skills-mirror.ts"
import { findRuntime, surveyHost } from "./survey.ts"
import { createTunnel } from "./tunnel.ts"

const NOT_STARTED = "Не удалось запустить удалённый сервер ZodezIdez"
const STOP_TIMEOUT_MS = 12_000
const MAX_LOG_LENGTH = 8000

export interface Start {
  readonly record: SshWorkspaceRecord
  readonly token: string
  readonly gatewayUrl: string
  readonly skillFolder: string
  readonly installation: string
  readonly bundles: Promise<Bundles>
  readonly signIns: SignIns
  readonly signal: AbortSignal
  /** The server or its connection has ended. Called only after the start has succeeded, perhaps more than once. */
  onGone(): void
}

export interface RunningRemoteServer {
  readonly connection: Connection
  readonly address: ServerAddress
  /** Never fails. */
  stop(): Promise<void>
}

async function prepare(connection: Connection, start: Start, password: string, onServerGone: () => void) {
  const { record, token, installation, signal } = start
  const isTethered = isLoopbackUrl(start.gatewayUrl)
  const surveyed = surveyHost(connection, record.id, installation, signal)
  // Chats work without the skills, and their next activation tells the user what is wrong.
  const mirrored = surveyed
    .then(({ layout }) => mirrorSkills(connection, layout, start.skillFolder, signal))
    .catch(() => signal.aborted || connection.closed.aborted || console.warn("Не удалось скопировать навыки по SSH"))
  const [host, runtime, gatewayUrl] = await Promise.all([
    surveyed,
    findRuntime(connection, record, signal),
    isTethered
      ? forwardGateway(connection, { gatewayUrl: start.gatewayUrl, token, password, onServerGone })
      : start.gatewayUrl,
  ])
  const deployed = await deployBundle(connection, host, await start.bundles, signal)
  await mirrored
  const place = { workspaceID: record.id, installation, layout: host.layout, directory: record.remotePath }
  return { ...place, runtime, deployed, gatewayUrl, isTethered } satisfies Launch
}

async function withLog(error: unknown, connection: Connection, { layout }: Launch) {
  // Without its log the failure is still worth telling.
  const tail = await exec(connection, remoteLogCommand(layout), { timeoutMs: STOP_TIMEOUT_MS }).catch(() => undefined)
  const log = (tail?.stdout.toString() ?? "").replace(/[\r\0]/g, "").trim()
  if (!log) return error
  const message = `${formatApiError(error)}\n\nЛог удалённого сервера ZodezIdez:\n${log.slice(-MAX_LOG_LENGTH)}`
  return new Error(message, { cause: error })
}

async function run(connection: Connection, start: Start): Promise<RunningRemoteServer> {
  const { token, signal } = start
  const password = randomUUID()
  let isReady = false
  const onGone = () => isReady && start.onGone()
  const launch = await prepare(connection, start, password, onGone)

  signal.throwIfAborted()
  // Not cancelled halfway: without its answer nobody would know which process to stop.
  const options = { input: startInput({ password, token }) }
  const pid = (await execOrFail(connection, NOT_STARTED, remoteStartCommand(launch), options)).trim()
  if (!/^\d+$/.test(pid)) throw new Error(NOT_STARTED)
  // A server that can't be told to stop ends with its tether, or is stopped by the next start.
  const stopProcess = () =>
    exec(connection, remoteStopCommand(launch, pid), { timeoutMs: STOP_TIMEOUT_MS }).catch(() => {})

  try {
    const port = await waitForRemotePort(connection, launch, pid, signal)
    const url = `http://127.0.0.1:${await createTunnel(connection, port, onGone)}`
    const address = { url, username: SERVER_USERNAME, password }
    // Nearly always healthy at once, which spares the host the start of a second Node.
    if (!(await healthCheck(address))) {
      await waitForRemoteHealth(connection, launch, { port, password }, signal)
      await waitForHealth(address, AbortSignal.any([signal, connection.closed]))
    }
    connection.closed.throwIfAborted()
    connection.closed.addEventListener("abort", onGone)
    isReady = true
    return { connection, address, stop: () => stopProcess().then(connection.end) }
  } catch (error) {
    await stopProcess()
    throw await withLog(error, connection, launch)
  }
}

export async function startServer(start: Start): Promise<RunningRemoteServer> {
  const connection = await start.signIns.connect(start.record, start.signal)
  try {
    return await run(connection, start)
  } catch (error) {
    connection.end()
    throw error
  }
}

// One start of the local agent server, from gathering what it needs to its first healthy answer.
import { randomUUID } from "node:crypto"
import { join } from "node:path"
import type { WriteDiagnostic } from "../diagnostics/record.ts"
import type { ShellApp, ShellChildren } from "../shell/contract.ts"
import { startCancelled, waitForSidecarHealth, waitForSidecarReady, watchChild } from "./child.ts"
import { findRipgrepFolder, sidecarEnvironment } from "./environment.ts"
import type { ServerHandle } from "./handle.ts"
import { getUserShell, loadShellEnv } from "./login-shell.ts"
import { isVeltoModelLimit, type ModelLimit, SERVER_USERNAME } from "./protocol.ts"

export interface StartNeeds {
  readonly app: Pick<ShellApp, "version" | "platform"> & { readonly paths: Pick<ShellApp["paths"], "userData"> }
  readonly children: ShellChildren
  readonly account: {
    readonly gatewayUrl: string
    getVeltoToken(): Promise<string>
    getModelLimits(signal: AbortSignal): Promise<ReadonlyArray<ModelLimit>>
    getHostFingerprint(): Promise<string | undefined>
  }
  /** The bundled server's folder. */
  readonly serverFolder: string
  /** The child's working directory. */
  readonly directory: string
  readonly writeDiagnostic: WriteDiagnostic
}

const gather = async ({ app: { platform, version, paths }, account }: StartNeeds, signal: AbortSignal) => {
  const [token, limits, deviceID, loginShell, ripgrepFolder] = await Promise.all([
    account.getVeltoToken(),
    // Without the list the server works with the limits of its own catalogue.
    account.getModelLimits(signal).catch(() => []),
    account.getHostFingerprint(),
    platform === "win32" ? undefined : loadShellEnv(getUserShell(), { signal }),
    findRipgrepFolder(),
  ])
  const { gatewayUrl } = account
  const env = sidecarEnvironment({
    platform,
    host: process.env,
    loginShell,
    version,
    gatewayUrl,
    profileFolder: paths.userData,
    deviceID,
    ripgrepFolder,
  })
  // For one bad limit the child would ignore the whole command.
  return { token, env, modelLimits: limits.filter(isVeltoModelLimit) }
}

/** `onExit` is called when the child exits after this start has succeeded. */
export const startServer = async (
  needs: StartNeeds,
  signal: AbortSignal,
  onExit: (handle: ServerHandle, error: Error) => void,
): Promise<ServerHandle> => {
  const { children, serverFolder, directory, writeDiagnostic } = needs
  const { token, env, modelLimits } = await gather(needs, signal)
  if (signal.aborted) throw startCancelled()

  writeDiagnostic({ event: "sidecar", code: "sidecar-starting" })
  const child = children.fork(join(serverFolder, "sidecar.js"), { cwd: directory, env })
  const { exited, stop } = watchChild(child, writeDiagnostic)
  const interrupt = AbortSignal.any([signal, exited])
  const [hostname, password] = ["127.0.0.1", randomUUID()]
  try {
    const command = { type: "start", hostname, port: 0, password, veltoToken: token, modelLimits } as const
    const port = await waitForSidecarReady(child, command, interrupt)
    const handle = { url: `http://${hostname}:${port}`, username: SERVER_USERNAME, password, token, stop }
    await waitForSidecarHealth(handle, interrupt)
    exited.addEventListener("abort", () => onExit(handle, exited.reason))
    writeDiagnostic({ event: "sidecar", code: "sidecar-ready" })
    return handle
  } catch (error) {
    await stop()
    throw signal.aborted ? startCancelled() : error
  }
}

// The variables that the user's login files set. An app started from the desktop has not inherited them.
import { spawn } from "node:child_process"
import { userInfo } from "node:os"
import { posix } from "node:path"
import { childEnvironment } from "@zodezidez/core/util/child-environment"
import { closePipes, signalGroup } from "@zodezidez/core/util/process-tree"

const SHELL_ENV_TIMEOUT_MS = 5000

/** Printed before the variables: a greeting of the login files would stick to the first one's name. */
const MARKER = "zodezidez-environment-follows"

type Variables = Record<string, string>

export interface ProbeOptions {
  readonly signal?: AbortSignal
  readonly timeoutMs?: number
}

const accountShell = () => {
  try {
    const { shell } = userInfo()
    return shell === "unknown" ? undefined : shell
  } catch {
    // The system has no entry for this user.
    return undefined
  }
}

export const getUserShell = () => process.env.SHELL || accountShell() || "/bin/sh"

const isNushell = (shell: string) => {
  const path = shell.toLowerCase()
  return ["nu", "nu.exe"].includes(posix.basename(path)) || path.endsWith("\\nu.exe")
}

const parseShellEnv = (bytes: Buffer): Variables =>
  Object.fromEntries(
    bytes
      .toString("utf8")
      .split("\0")
      .flatMap((piece) => {
        const at = piece.indexOf("=")
        return at > 0 ? [[piece.slice(0, at), piece.slice(at + 1)]] : []
      }),
  )

const afterMarker = (output: Buffer) => {
  const at = output.indexOf(`${MARKER}\n`)
  const variables = at === -1 ? {} : parseShellEnv(output.subarray(at + MARKER.length + 1))
  return Object.keys(variables).length > 0 ? variables : undefined
}

export const probeShellEnv = (shell: string, mode: "-il" | "-l", options: ProbeOptions = {}) =>
  new Promise<Variables | undefined>((resolve) => {
    const { signal, timeoutMs = SHELL_ENV_TIMEOUT_MS } = options
    if (signal?.aborted) return resolve(undefined)
    // In a session of its own, an interactive shell can't take the terminal that the app was started from.
    const child = spawn(shell, [mode, "-c", `echo ${MARKER}; env -0`], {
      env: childEnvironment(),
      stdio: ["ignore", "pipe", "ignore"],
      detached: true,
      windowsHide: true,
    })
    // An interactive shell ignores SIGTERM.
    const kill = () => child.pid !== undefined && signalGroup(child.pid, "SIGKILL")
    const timer = setTimeout(kill, timeoutMs)
    signal?.addEventListener("abort", kill)
    const finish = (variables?: Variables) => {
      clearTimeout(timer)
      signal?.removeEventListener("abort", kill)
      resolve(variables)
    }

    const chunks: Buffer[] = []
    child.stdout?.on("data", (chunk: Buffer) => chunks.push(chunk))
    child.on("error", () => finish())
    // Login files may leave an agent running that holds the pipe.
    child.on("exit", () => closePipes(child))
    child.on("close", (code) => finish(code === 0 ? afterMarker(Buffer.concat(chunks)) : undefined))
  })

export const loadShellEnv = async (shell: string, options?: ProbeOptions) => {
  if (isNushell(shell)) return undefined
  return (await probeShellEnv(shell, "-il", options)) ?? (await probeShellEnv(shell, "-l", options))
}

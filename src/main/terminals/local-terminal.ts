// The user's shell in a pseudo-terminal of this machine.
import { constants, existsSync } from "node:fs"
import { access } from "node:fs/promises"
import { isAbsolute } from "node:path"
import { childEnvironment } from "@zodezidez/core/util/child-environment"
import { processExists } from "@zodezidez/core/util/process-tree"
import type { Terminal } from "./contract.ts"

const POWERSHELL_SETUP =
  "$OutputEncoding = [Console]::OutputEncoding = [Text.UTF8Encoding]::new(); " +
  "if ($PSStyle -and $PSStyle.PSObject.Properties['OutputRendering']) { $PSStyle.OutputRendering = 'Ansi' }"

const TERM = "xterm-256color"

// The library drops what is still unread 200 ms after the shell has ended, so a paused terminal looks out for that.
const EXIT_WATCH_MS = 40

export function shellCommand(platform: NodeJS.Platform, env: NodeJS.ProcessEnv, exists: (path: string) => boolean) {
  if (platform === "win32") {
    return { program: "powershell.exe", args: ["-NoLogo", "-NoProfile", "-NoExit", "-Command", POWERSHELL_SETUP] }
  }
  return { program: env.SHELL || (exists("/bin/zsh") ? "/bin/zsh" : "/bin/sh"), args: [] }
}

export async function openLocalTerminal(directory: string): Promise<Terminal> {
  // The module loads a native library, which start-up should not wait for.
  const { spawn } = await import("@zodezidez/core/pty/process")
  const { program, args } = shellCommand(process.platform, process.env, existsSync)
  // A bare name is looked for on PATH by the system.
  if (isAbsolute(program)) {
    await access(program, constants.X_OK).catch((cause) => {
      throw new Error(`Оболочка «${program}» из переменной SHELL не найдена`, { cause })
    })
  }
  const env = { ...childEnvironment(), TERM, FORCE_COLOR: "1" }
  const shell = spawn(program, args, { name: TERM, cwd: directory, env })

  let exitWatch: NodeJS.Timeout | undefined
  // Not by its process group, which a shell that was just forked has yet to found.
  const hasEnded = () => process.platform !== "win32" && !processExists(shell.pid)
  const resume = () => {
    clearInterval(exitWatch)
    shell.resume()
  }
  shell.onExit(() => clearInterval(exitWatch))

  return {
    ...shell,
    pause() {
      if (hasEnded()) return
      shell.pause()
      clearInterval(exitWatch)
      exitWatch = setInterval(() => hasEnded() && resume(), EXIT_WATCH_MS).unref()
    },
    resume,
  }
}

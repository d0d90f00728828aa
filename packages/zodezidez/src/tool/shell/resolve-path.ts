// Turns a path of a command line into that of the file system, which under Windows some shells write in their own way.
import { posix, win32 } from "node:path"
import * as AppProcess from "@zodezidez/core/process"
import * as Shell from "@zodezidez/core/shell"
import { normalizePath, windowsPath } from "@zodezidez/core/util/path"
import { Effect } from "effect"
import { ChildProcess } from "effect/process"

/** The Windows path that a POSIX shell of Windows means, by that shell's own account. */
const cygpath = Effect.fn("ShellTool.cygpath")(function* (shell: string, path: string) {
  const command = ChildProcess.make(shell, ["-lc", 'cygpath -w -- "$1"', "_", path], { stdin: "ignore" })
  return yield* AppProcess.use.run(command, { timeout: "10 seconds" }).pipe(
    Effect.map(({ stdout }) => stdout.toString().split("\n")[0]?.trim() || undefined),
    Effect.orElseSucceed(() => undefined),
  )
})

export const resolvePath = Effect.fn("ShellTool.resolvePath")(function* (text: string, base: string, shell: string) {
  if (process.platform !== "win32") return posix.resolve(base, text)
  const path = windowsPath(text)
  const translated = Shell.posix(shell) && path.startsWith("/") ? yield* cygpath(shell, path) : undefined
  return normalizePath(translated ?? win32.resolve(base, path))
})

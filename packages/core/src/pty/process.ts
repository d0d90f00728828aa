// Runs a program under a pseudo-terminal. Loading this module loads the native library, so it is imported when the first
// terminal is made.
import * as library from "@lydell/node-pty"
import { signalGroup } from "../util/process-tree.ts"

export interface Disposable {
  readonly dispose: () => void
}

export interface Options {
  readonly name: string
  readonly cwd: string
  readonly env: Record<string, string>
}

export interface Process {
  readonly pid: number
  readonly onData: (listener: (chunk: string) => void) => Disposable
  readonly onExit: (listener: (exit: { readonly exitCode: number }) => void) => Disposable
  readonly write: (text: string) => void
  readonly resize: (cols: number, rows: number) => void
  readonly kill: () => void
}

/** While it is paused its output is not read, so a program that goes on printing comes to wait. */
export interface PausableProcess extends Process {
  readonly pause: () => void
  readonly resume: () => void
}

/** How long a program may take to end once its terminal is closed, in milliseconds. */
const grace = 3000

export const spawn = (program: string, args: ReadonlyArray<string>, options: Options): PausableProcess => {
  const terminal = library.spawn(program, [...args], options)
  let exited = false
  terminal.onExit(() => {
    exited = true
  })
  // Without a listener the library throws such an error where nobody can catch it, for instance when something is
  // written just as the program ends.
  if ("on" in terminal && typeof terminal.on === "function") terminal.on("error", () => {})
  return {
    pid: terminal.pid,
    onData: terminal.onData,
    onExit: terminal.onExit,
    write: (text) => terminal.write(text),
    resize: (cols, rows) => {
      try {
        terminal.resize(cols, rows)
      } catch {
        // The program has ended, and its exit is about to be reported.
      }
    },
    pause: () => terminal.pause(),
    resume: () => terminal.resume(),
    kill: () => {
      terminal.kill()
      if (process.platform === "win32") return
      setTimeout(() => {
        if (!exited) signalGroup(terminal.pid, "SIGKILL")
      }, grace).unref()
    },
  }
}

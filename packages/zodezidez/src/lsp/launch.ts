// Starts the process of a language server, which talks over its standard streams.
import type { Readable, Writable } from "node:stream"
import * as Process from "../util/process.ts"

export type ServerProcess = Process.Child & {
  readonly stdin: Writable
  readonly stdout: Readable
  readonly stderr: Readable
}

export interface Options {
  readonly cwd?: string | undefined
  /** Laid over the environment that children inherit. */
  readonly env?: Readonly<Record<string, string>> | undefined
}

export const spawn = (program: string, args: ReadonlyArray<string> = [], options: Options = {}): ServerProcess => {
  const child = Process.spawn([program, ...args], { ...options, stdin: "pipe", stdout: "pipe", stderr: "pipe" })
  const { stdin, stdout, stderr } = child
  if (!stdin || !stdout || !stderr) throw new Error("Process output not available")
  return Object.assign(child, { stdin, stdout, stderr })
}

// Child processes for code that runs outside the service runtime. Programs are found on the path the way a shell would
// find them, and an abort signal ends a child for certain.
import type { ChildProcess, SpawnOptions as LaunchOptions } from "node:child_process"
import type { Readable } from "node:stream"
import { childEnvironment } from "@zodezidez/core/util/child-environment"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { closePipes, hasExited, taskkill } from "@zodezidez/core/util/process-tree"
import { spawn as launch } from "cross-spawn"

type StreamMode = "ignore" | "pipe"

interface CommonOptions {
  readonly cwd?: string | undefined
  /** Runs the command line through a shell: the system's own, or the one named. */
  readonly shell?: boolean | string | undefined
  /** Laid over the environment that children inherit; null starts the child with none at all. */
  readonly env?: Readonly<Record<string, string | undefined>> | null | undefined
  readonly stdin?: StreamMode | undefined
  readonly abort?: AbortSignal | undefined
  /** The signal that an abort sends first. */
  readonly kill?: NodeJS.Signals | undefined
  /** Milliseconds from that signal to SIGKILL; 0 or less waits for ever. */
  readonly timeout?: number | undefined
}

export interface SpawnOptions extends CommonOptions {
  readonly stdout?: StreamMode | undefined
  readonly stderr?: StreamMode | undefined
}

export interface RunOptions extends CommonOptions {
  /** Reports every failure as a result, also that of a program that can't be started. */
  readonly nothrow?: boolean | undefined
}

export type Child = ChildProcess & { readonly exited: Promise<number> }

export interface Result {
  readonly code: number
  readonly stdout: Buffer
  readonly stderr: Buffer
}

export class RunFailedError extends Error {
  override readonly name = "ProcessRunFailedError"
  readonly cmd: ReadonlyArray<string>
  readonly code: number
  readonly stdout: Buffer
  readonly stderr: Buffer

  constructor(cmd: ReadonlyArray<string>, { code, stdout, stderr }: Result) {
    const detail = stderr.toString().trim()
    super(`Command failed with code ${code}: ${cmd.join(" ")}${detail && `\n${detail}`}`)
    this.cmd = [...cmd]
    this.code = code
    this.stdout = stdout
    this.stderr = stderr
  }
}

const defaultTimeout = 5000

const environment = (env: CommonOptions["env"]): NodeJS.ProcessEnv =>
  env === null ? {} : { ...childEnvironment(), ...env }

const check = (command: ReadonlyArray<string>, { abort }: CommonOptions) => {
  if (command.length === 0) throw new Error("Command is required")
  abort?.throwIfAborted()
}

const endOnAbort = (child: ChildProcess, { abort, kill = "SIGTERM", timeout = defaultTimeout }: CommonOptions) => {
  if (!abort) return
  let timer: NodeJS.Timeout | undefined
  const end = () => {
    if (hasExited(child)) return closePipes(child)
    child.once("exit", () => closePipes(child))
    child.kill(kill)
    if (timeout > 0) timer = setTimeout(() => child.kill("SIGKILL"), timeout)
  }
  abort.addEventListener("abort", end, { once: true })
  child.once("exit", () => clearTimeout(timer))
  child.once("close", () => abort.removeEventListener("abort", end))
}

const start = ([program, ...args]: ReadonlyArray<string>, options: SpawnOptions): Child => {
  const launchOptions: LaunchOptions = {
    cwd: options.cwd,
    env: environment(options.env),
    shell: options.shell ?? false,
    stdio: [options.stdin ?? "ignore", options.stdout ?? "ignore", options.stderr ?? "ignore"],
    windowsHide: true,
  }
  const child = launch(program!, args, launchOptions)
  endOnAbort(child, options)
  const exited = new Promise<number>((resolve, reject) => {
    child.once("exit", (code, signal) => resolve(code ?? (signal ? 1 : 0)))
    // Stays for good: a later error without a listener would end this process.
    child.on("error", reject)
  })
  // Nobody has to wait for the exit, so its failure must not count as unhandled.
  exited.catch(() => {})
  return Object.assign(child, { exited })
}

export const spawn = (command: ReadonlyArray<string>, options: SpawnOptions = {}): Child => {
  check(command, options)
  return start(command, options)
}

const collect = (stream: Readable) =>
  new Promise<Buffer>((resolve, reject) => {
    const chunks: Array<Buffer> = []
    stream.on("data", (chunk: Buffer) => chunks.push(chunk))
    stream.once("error", reject)
    stream.once("close", () => resolve(Buffer.concat(chunks)))
  })

const complete = async (command: ReadonlyArray<string>, options: RunOptions): Promise<Result> => {
  const child = start(command, { ...options, stdout: "pipe", stderr: "pipe" })
  if (!child.stdout || !child.stderr) throw new Error("Process output not available")
  const [code, stdout, stderr] = await Promise.all([child.exited, collect(child.stdout), collect(child.stderr)])
  return { code, stdout, stderr }
}

export const run = async (command: ReadonlyArray<string>, options: RunOptions = {}): Promise<Result> => {
  check(command, options)
  const result = await complete(command, options).catch((error: unknown): Result => {
    if (!options.nothrow) throw error
    return { code: 1, stdout: Buffer.alloc(0), stderr: Buffer.from(errorMessage(error)) }
  })
  if (result.code !== 0 && !options.nothrow) throw new RunFailedError(command, result)
  return result
}

export const text = async (command: ReadonlyArray<string>, options?: RunOptions) => {
  const result = await run(command, options)
  return { ...result, text: result.stdout.toString() }
}

export const lines = async (command: ReadonlyArray<string>, options?: RunOptions) =>
  (await text(command, options)).text.split(/\r?\n/).filter((line) => line !== "")

/** Ends a child that still runs, under Windows with everything it started. Doesn't wait for its exit. */
export const stop = async (child: ChildProcess) => {
  if (hasExited(child)) return
  if (process.platform === "win32" && child.pid !== undefined && (await taskkill(child.pid))) return
  child.kill()
}

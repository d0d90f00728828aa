// The life of one child process: how it starts, how it is ended, and what its scope does about it in the end.
import type { ChildProcess as NodeChild, SpawnOptions, StdioOptions } from "node:child_process"
import { PassThrough, type Readable } from "node:stream"
import { spawn as launch } from "cross-spawn"
import { Clock, Deferred, Duration, Effect, Exit, Option, PlatformError, Redacted, Sink, Stream } from "effect"
import { ChildProcess } from "effect/process"
import { childEnvironment } from "../util/child-environment.ts"
import { closePipes, hasExited, signalGroup, signalTree } from "../util/process-tree.ts"

export type Command = ChildProcess.StandardCommand
type Options = ChildProcess.CommandOptions

/** A started child. It has ended once it exited and all its pipes are closed. */
export interface Child {
  readonly command: Command
  readonly process: NodeChild
  /** What the child writes, by descriptor. */
  readonly outputs: ReadonlyArray<Readable | undefined>
  readonly ended: Deferred.Deferred<End>
}

export interface End {
  readonly code: number | null
  readonly signal: NodeJS.Signals | null
  /** Whether descendants were left in the process group. */
  readonly orphans: boolean
}

const kinds: Readonly<Record<string, PlatformError.SystemErrorTag>> = {
  ENOENT: "NotFound",
  EACCES: "PermissionDenied",
  EEXIST: "AlreadyExists",
  EISDIR: "BadResource",
  ENOTDIR: "BadResource",
  ELOOP: "BadResource",
  EBUSY: "Busy",
}

/** The failure of an operation on a child, described by its whole command. */
export const failure = (command: Command, method: string, cause: unknown) => {
  const { code = "", syscall } = cause as NodeJS.ErrnoException
  return PlatformError.systemError({
    _tag: kinds[code] ?? "Unknown",
    module: "ChildProcess",
    method,
    pathOrDescriptor: `${command.command} ${command.args.join(" ")}`,
    syscall,
    cause,
  })
}

const reveal = (text: string | Redacted.Redacted<string>) => (Redacted.isRedacted(text) ? Redacted.value(text) : text)

const environment = ({ env, extendEnv }: Options) => {
  const result: NodeJS.ProcessEnv = extendEnv || !env ? childEnvironment() : {}
  for (const [name, value] of Object.entries(env ?? {})) {
    if (value === undefined) delete result[name]
    else result[name] = reveal(value)
  }
  return result
}

export const stdinConfig = ({ stdin }: Options): ChildProcess.StdinConfig =>
  typeof stdin === "object" && !Stream.isStream(stdin) ? stdin : { stream: stdin ?? "pipe" }

export const outputConfig = (output: Options["stdout"]): ChildProcess.CommandOutput =>
  (typeof output === "object" && !Sink.isSink(output) ? output.stream : output) ?? "pipe"

/** The descriptors from 3 up. */
export const additional = ({ additionalFds = {} }: Options) =>
  Object.entries(additionalFds).flatMap(([name, config]) => {
    const fd = ChildProcess.parseFdName(name)
    return fd === undefined ? [] : [{ fd, config }]
  })

const descriptors = (options: Options): StdioOptions => {
  const pipe = process.platform === "win32" ? "overlapped" : "pipe"
  const mode = (io: ChildProcess.CommandInput | ChildProcess.CommandOutput) =>
    typeof io === "object" || io === "pipe" ? pipe : io
  const table = [stdinConfig(options).stream, outputConfig(options.stdout), outputConfig(options.stderr)].map(mode)
  for (const { fd, config } of additional(options)) {
    while (table.length < fd) table.push("ignore")
    table[fd] = typeof config === "number" ? config : pipe
  }
  return table
}

/** Keeps what arrives from the start: once the child exits, the runtime drops what nobody has read. */
const keep = (source: Readable) => {
  const buffer = new PassThrough()
  // Without a listener, an error would end this process; readers still learn of it.
  buffer.on("error", () => {})
  source.on("error", (error) => buffer.destroy(error))
  source.once("close", () => buffer.end())
  return source.pipe(buffer)
}

/** The process groups that were told to end, and that this process kills if they don't. */
const ending = new Set<number | undefined>()

/** Waits for them. Whoever exits before leaves running what ignores the polite signal. */
export const groupsEnded = Effect.gen(function* () {
  while ([...ending].some((pid) => pid !== undefined && signalGroup(pid, 0))) yield* Effect.sleep("25 millis")
})

export const start = (command: Command, cwd: string | undefined) =>
  Effect.callback<Child, PlatformError.PlatformError>((resume) => {
    const { options } = command
    const fail = (cause: unknown) => resume(Effect.fail(failure(command, "spawn", cause)))
    const launchOptions: SpawnOptions = {
      cwd,
      env: environment(options),
      stdio: descriptors(options),
      detached: options.detached ?? process.platform !== "win32",
      shell: options.shell ?? false,
      windowsHide: true,
    }
    try {
      const child = launch(command.command, command.args.map(reveal), launchOptions)
      const ended = Deferred.makeUnsafe<End>()
      child.on("error", fail)
      // Without free file descriptors there is no stdio at all, and the error event tells why.
      const outputs = (child.stdio ?? []).map((stream, fd) =>
        fd > 0 && stream && "read" in stream ? keep(stream) : undefined,
      )
      child.once("spawn", () => resume(Effect.succeed({ command, process: child, outputs, ended })))
      child.once("close", (code, signal) => {
        const orphans = child.pid !== undefined && signalGroup(child.pid, 0)
        if (!orphans) ending.delete(child.pid)
        Deferred.doneUnsafe(ended, Exit.succeed({ code, signal, orphans }))
      })
    } catch (cause) {
      fail(cause)
    }
  })

const signal = ({ command, process: child }: Child, name: NodeJS.Signals) =>
  Effect.tryPromise({
    try: async () => {
      const arrived = await signalTree(child, name)
      if (!arrived && !hasExited(child)) throw new Error("Failed to kill child process")
    },
    catch: (cause) => failure(command, "kill", cause),
  })

// Grace periods pass in real time, whatever clock the caller's tests have.
const realClock = Clock.Clock.defaultValue()

/** Ends a child and waits until it has ended. */
export const stop = Effect.fnUntraced(
  function* (child: Child, { killSignal = "SIGTERM", forceKillAfter }: ChildProcess.KillOptions) {
    if (Deferred.isDoneUnsafe(child.ended)) return
    const { pid } = child.process
    if (forceKillAfter !== undefined) ending.add(pid)
    yield* signal(child, killSignal as NodeJS.Signals)
    if (forceKillAfter !== undefined) {
      const end = yield* Effect.timeoutOption(Deferred.await(child.ended), forceKillAfter)
      if (Option.isNone(end)) {
        yield* signal(child, "SIGKILL")
        ending.delete(pid)
      } else if (end.value.orphans) {
        // A descendant that ignores the signal and holds no pipe gets its grace period too, but the caller doesn't wait.
        const kill = () => {
          signalGroup(pid!, "SIGKILL")
          ending.delete(pid)
        }
        setTimeout(kill, Duration.toMillis(forceKillAfter)).unref()
      }
    }
    if (hasExited(child.process)) closePipes(child.process)
    else child.process.once("exit", () => closePipes(child.process))
    yield* Deferred.await(child.ended)
  },
  Effect.provideService(Clock.Clock, realClock),
)

/** How long a scope waits for a command that names no grace period of its own. */
const patience = "3 seconds"

/** What happens to a child when the scope that owns it closes. */
export const release = (child: Child) =>
  Effect.gen(function* () {
    const { options } = child.command
    if (!Deferred.isDoneUnsafe(child.ended)) {
      const stopped = stop(child, options)
      if (options.forceKillAfter !== undefined) return yield* stopped
      const kill = () => stop(child, { killSignal: "SIGKILL" })
      return yield* Effect.timeoutOrElse(Effect.interruptible(stopped), { duration: patience, orElse: kill })
    }
    const { code, orphans } = yield* Deferred.await(child.ended)
    // A command that succeeded may leave programs running; one that failed left them by accident.
    if (code && orphans) yield* signal(child, (options.killSignal ?? "SIGTERM") as NodeJS.Signals)
  }).pipe(Effect.ignore, Effect.provideService(Clock.Clock, realClock))

// Runs a program to its end and gives its output as bytes, with limits, a timeout and an abort signal. Whatever fails
// is one error; an exit code other than 0 is a result.
import { Context, type Duration, Effect, Layer, Schema, Stream } from "effect"
import { ChildProcess } from "effect/process"
import { makeGlobalNode } from "./effect/app-node.ts"
import { serviceUse } from "./effect/service-use.ts"
import * as ProcessSpawner from "./process/spawner.ts"

export class AppProcessError extends Schema.TaggedError<AppProcessError>()("AppProcessError", {
  command: Schema.String,
  exitCode: Schema.optional(Schema.Finite),
  stderr: Schema.optional(Schema.String),
  cause: Schema.optional(Schema.Defect()),
}) {
  override get message() {
    const cause = this.cause instanceof Error ? this.cause.message : String(this.cause ?? "")
    const detail = this.stderr?.trim() || cause
    const code = this.exitCode === undefined ? "" : ` (exit ${this.exitCode})`
    return `Command failed${code}: ${this.command}${detail && `: ${detail}`}`
  }
}

export interface RunOptions {
  /** Input for a single command, in place of the command's own. */
  readonly stdin?: string | Uint8Array | Stream.Stream<Uint8Array> | undefined
  /** Captures both outputs in one buffer, in the order in which they arrive. */
  readonly combineOutput?: boolean | undefined
  /** Bytes to keep of the output. What comes after them is read and dropped. */
  readonly maxOutputBytes?: number | undefined
  readonly maxErrorBytes?: number | undefined
  readonly timeout?: Duration.Input | undefined
  readonly signal?: AbortSignal | undefined
}

export interface RunResult {
  readonly command: string
  readonly exitCode: number
  readonly stdout: Buffer
  readonly stderr: Buffer
  readonly stdoutTruncated: boolean
  readonly stderrTruncated: boolean
  /** Both outputs; present with `combineOutput` only. */
  readonly output?: Buffer
  readonly outputTruncated?: boolean
}

export interface StreamOptions {
  /** The exit codes that count as success; every code does without them. */
  readonly okExitCodes?: ReadonlyArray<number> | undefined
  readonly includeStderr?: boolean | undefined
  readonly maxErrorBytes?: number | undefined
  readonly signal?: AbortSignal | undefined
}

export interface Interface extends ProcessSpawner.Interface {
  readonly run: (command: ChildProcess.Command, options?: RunOptions) => Effect.Effect<RunResult, AppProcessError>
  /** The lines that a command writes, as they come, without the empty ones. */
  readonly runStream: (command: ChildProcess.Command, options?: StreamOptions) => Stream.Stream<string, AppProcessError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/AppProcess") {}

const describe = (command: ChildProcess.Command): string =>
  command._tag === "StandardCommand"
    ? [command.command, ...command.args].join(" ")
    : `${describe(command.left)} | ${describe(command.right)}`

const wrap = (command: ChildProcess.Command) => (cause: unknown) =>
  cause instanceof AppProcessError ? cause : new AppProcessError({ command: describe(command), cause })

const collector = (limit = Number.POSITIVE_INFINITY) => {
  const chunks: Array<Uint8Array> = []
  let seen = 0
  return {
    add: (chunk: Uint8Array) => {
      if (seen < limit) chunks.push(chunk.subarray(0, limit - seen))
      seen += chunk.length
    },
    result: () => ({ buffer: Buffer.concat(chunks), truncated: seen > limit }),
  }
}

/** Reads a stream to its end, so that its writer never stalls, and keeps at most the first `limit` bytes. */
export const collectStream = <E, R>(stream: Stream.Stream<Uint8Array, E, R>, limit?: number) =>
  Effect.suspend(() => {
    const kept = collector(limit)
    return Effect.map(
      Stream.runForEachArray(stream, (chunks) => Effect.sync(() => chunks.forEach(kept.add))),
      kept.result,
    )
  })

export const abortError = ({ reason }: AbortSignal): Error =>
  reason instanceof Error ? reason : Object.assign(new Error("Aborted"), { name: "AbortError" })

/** Fails as soon as the signal is aborted, and never succeeds. */
export const waitForAbort = (signal: AbortSignal) =>
  Effect.callback<never, Error>((resume) => {
    const abort = () => resume(Effect.fail(abortError(signal)))
    if (signal.aborted) return abort()
    signal.addEventListener("abort", abort, { once: true })
    return Effect.sync(() => signal.removeEventListener("abort", abort))
  })

export const requireExitIn =
  (codes: ReadonlyArray<number>) =>
  (result: RunResult): Effect.Effect<RunResult, AppProcessError> => {
    const { command, exitCode, stderr } = result
    return codes.includes(exitCode)
      ? Effect.succeed(result)
      : Effect.fail(new AppProcessError({ command, exitCode, stderr: stderr.toString() }))
  }

export const requireSuccess = requireExitIn([0])

const withInput = (command: ChildProcess.Command, input: RunOptions["stdin"]) => {
  if (input === undefined) return Effect.succeed(command)
  if (command._tag === "PipedCommand") {
    return Effect.fail(new Error("stdin option only supports StandardCommand; received PipedCommand"))
  }
  const stdin = Stream.isStream(input) ? input : Stream.make(typeof input === "string" ? Buffer.from(input) : input)
  return Effect.succeed(ChildProcess.make(command.command, command.args, { ...command.options, stdin }))
}

const none = { buffer: Buffer.alloc(0), truncated: false }

export const make = Effect.gen(function* () {
  const spawner = yield* ProcessSpawner.Service

  const capture = Effect.fnUntraced(function* (command: ChildProcess.Command, options: RunOptions) {
    const handle = yield* spawner.spawn(yield* withInput(command, options.stdin))
    const { combineOutput = false, maxOutputBytes, maxErrorBytes } = options
    const [output, errors, exitCode] = yield* Effect.all(
      [
        collectStream(combineOutput ? handle.all : handle.stdout, maxOutputBytes),
        combineOutput ? Effect.succeed(none) : collectStream(handle.stderr, maxErrorBytes),
        handle.exitCode,
      ],
      { concurrency: "unbounded" },
    )
    const stdout = combineOutput ? none : output
    return {
      command: describe(command),
      exitCode,
      stdout: stdout.buffer,
      stderr: errors.buffer,
      stdoutTruncated: stdout.truncated,
      stderrTruncated: errors.truncated,
      ...(combineOutput && { output: output.buffer, outputTruncated: output.truncated }),
    }
  }, Effect.scoped)

  return Service.of({
    ...spawner,
    run: Effect.fn("AppProcess.run")(function* (command, options = {}) {
      const { timeout, signal } = options
      let run: Effect.Effect<RunResult, unknown> = capture(command, options)
      if (timeout !== undefined) {
        run = Effect.timeoutOrElse(run, { duration: timeout, orElse: () => Effect.fail(new Error("Timed out")) })
      }
      if (signal) run = Effect.raceFirst(waitForAbort(signal), run)
      return yield* Effect.mapError(run, wrap(command))
    }),
    runStream: (command, { okExitCodes = [], includeStderr = false, maxErrorBytes, signal } = {}) => {
      const start = Effect.gen(function* () {
        const handle = yield* spawner.spawn(command)
        const errors = collector(maxErrorBytes)
        const stderr = Stream.tap(handle.stderr, (chunk) => Effect.sync(() => errors.add(chunk)))
        const finish = Effect.gen(function* () {
          const exitCode = yield* handle.exitCode
          if (okExitCodes.length === 0 || okExitCodes.includes(exitCode)) return
          const text = errors.result().buffer.toString()
          return yield* new AppProcessError({ command: describe(command), exitCode, stderr: text })
        })
        return Stream.merge(handle.stdout, includeStderr ? stderr : Stream.drain(stderr)).pipe(
          Stream.decodeText,
          Stream.splitLines,
          Stream.filter((line) => line !== ""),
          Stream.concat(Stream.fromEffectDrain(finish)),
        )
      })
      const lines = Stream.unwrap(start)
      return Stream.mapError(signal ? Stream.interruptWhen(lines, waitForAbort(signal)) : lines, wrap(command))
    },
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({ service: Service, layer, deps: [ProcessSpawner.node] })
export const use = serviceUse(Service)

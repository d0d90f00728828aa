// Starts the server's child processes. A child belongs to the scope that asked for it: when that scope closes while the
// child runs, the child is ended together with everything in its process group.
import { resolve } from "node:path"
import type { Writable } from "node:stream"
import { flattenCommand } from "@effect/platform-node/NodeChildProcessSpawner"
import * as NodeSink from "@effect/platform-node/NodeSink"
import * as NodeStream from "@effect/platform-node/NodeStream"
import { Deferred, Effect, FileSystem, Layer, type PlatformError, Sink, Stream } from "effect"
import { ChildProcess, ChildProcessSpawner } from "effect/process"
import { makeGlobalNode } from "../effect/app-node.ts"
import * as Platform from "../effect/app-node-platform.ts"
import * as Child from "./child.ts"

export const Service = ChildProcessSpawner.ChildProcessSpawner
export type Service = ChildProcessSpawner.ChildProcessSpawner
export type Interface = Service["Service"]
export type Handle = ChildProcessSpawner.ChildProcessHandle

type Failure = PlatformError.PlatformError
type Bytes = Stream.Stream<Uint8Array, Failure>
type Input = Sink.Sink<void, Uint8Array, never, Failure>
type OutputSink = Sink.Sink<Uint8Array, Uint8Array, never, Failure>

interface InputConfig extends Omit<ChildProcess.StdinConfig, "stream"> {
  readonly stream?: ChildProcess.CommandInput | undefined
}

/**
 * An absent descriptor gives an empty stream, not a failure, so a handle can offer its output
 * without a check. With a sink, `transduce` runs the sink over the bytes again and again, and the
 * stream carries what the sink returns.
 */
const output = (child: Child.Child, fd: number, name: string, sink?: OutputSink): Bytes => {
  const source = child.outputs[fd]
  if (!source) return Stream.empty
  const stream = NodeStream.fromReadable({
    evaluate: () => source,
    onError: (cause) => Child.failure(child.command, `fromReadable(${name})`, cause),
  })
  return sink ? Stream.transduce(stream, sink) : stream
}

/**
 * Yields the sink that writes to one descriptor. If the config holds a stream, a fiber of the
 * caller's scope copies it into the sink, so the handle is ready before the stream has ended.
 */
const input = Effect.fnUntraced(function* (
  child: Child.Child,
  fd: number,
  name: string,
  { stream, encoding = "utf-8", endOnDone = true }: InputConfig,
  broken: Deferred.Deferred<never, Failure>,
) {
  const target = child.process.stdio[fd] as Writable | null | undefined
  // Whatever is written to a descriptor that cannot be written is read and dropped. A configured
  // stream is not started in that case.
  if (!target?.writable) return Sink.drain
  // A child may stop reading at any time; only those who write at that moment need to know.
  target.on("error", () => {})
  const sink = NodeSink.fromWritable<Failure, Uint8Array>({
    evaluate: () => target,
    onError: (cause) => Child.failure(child.command, `fromWritable(${name})`, cause),
    encoding,
    endOnDone,
  })
  if (Stream.isStream(stream)) {
    // Only errors of the source reach `broken`. A write that fails because the child stopped
    // reading is an error of the sink, and leaves the child's exit status alone.
    const source = Stream.tapError(stream, (error) => Deferred.fail(broken, error))
    yield* Effect.forkScoped(Stream.run(source, sink))
  }
  return sink
})

/**
 * Node gives a null code when a signal ended the process: code 0 becomes `Exited` with 0, while
 * null with `SIGTERM` becomes `Signaled`.
 */
const exitStatus = ({ code, signal }: Child.End): ChildProcessSpawner.ExitStatus =>
  code === null
    ? { _tag: "Signaled", signal: signal as ChildProcess.Signal }
    : { _tag: "Exited", code: ChildProcessSpawner.ExitCode(code) }

const spawnStandard = Effect.fnUntraced(function* (fs: FileSystem.FileSystem, command: Child.Command) {
  const { options } = command
  // Checked before the start, because Node reports a missing working directory with the same
  // ENOENT as a missing program.
  if (options.cwd !== undefined) yield* fs.access(options.cwd)
  const cwd = options.cwd === undefined ? undefined : resolve(options.cwd)
  // Acquisition cannot be interrupted, so there is no moment at which a child runs without its
  // release being registered in the scope.
  const child = yield* Effect.acquireRelease(Child.start(command, cwd), Child.release)

  const outputSink = (config: ChildProcess.CommandOptions["stdout"]) => {
    const sink = Child.outputConfig(config)
    return Sink.isSink(sink) ? sink : undefined
  }
  const stdout = output(child, 1, "stdout", outputSink(options.stdout))
  const stderr = output(child, 2, "stderr", outputSink(options.stderr))

  // The input that a failed stream cut short makes the child's own result worthless.
  const broken = Deferred.makeUnsafe<never, Failure>()
  const stdin = yield* input(child, 0, "stdin", Child.stdinConfig(options), broken)
  const inputs = new Map<number, Input>()
  const outputs = new Map<number, Bytes>()
  for (const { fd, config } of Child.additional(options)) {
    // Such a descriptor enters neither map, so the handle answers for it with the drain and the
    // empty stream below.
    if (typeof config === "number") continue
    if (config.type !== "input") outputs.set(fd, output(child, fd, `fd${fd}`, config.sink))
    if (config.type !== "output") inputs.set(fd, yield* input(child, fd, `fd${fd}`, config, broken))
  }

  // `raceFirst` settles with whichever comes first, failure included; `race` would pass over the
  // failure of `broken` and wait for the child to end. Both deferreds keep their result, so the
  // status can be asked for repeatedly.
  const status = Effect.map(Effect.raceFirst(Deferred.await(broken), Deferred.await(child.ended)), exitStatus)
  const { process } = child
  return ChildProcessSpawner.makeHandle({
    pid: ChildProcessSpawner.ProcessId(process.pid!),
    stdin,
    stdout,
    stderr,
    all: Stream.merge(stdout, stderr),
    getInputFd: (fd) => inputs.get(fd) ?? Sink.drain,
    getOutputFd: (fd) => outputs.get(fd) ?? Stream.empty,
    isRunning: Effect.sync(() => !Deferred.isDoneUnsafe(child.ended)),
    exitStatus: status,
    exitCode: Effect.flatMap(status, (end) =>
      end._tag === "Exited"
        ? Effect.succeed(end.code)
        : Effect.fail(
            Child.failure(
              command,
              "exitCode",
              new Error(`Process interrupted due to receipt of signal: '${end.signal}'`),
            ),
          ),
    ),
    kill: (killOptions = {}) => Child.stop(child, killOptions),
    unref: Effect.sync(() => {
      // The child no longer keeps Node's event loop alive. The effect that is returned undoes
      // this.
      process.unref()
      return Effect.sync(() => process.ref())
    }),
  })
})

/** The output of a pipeline's stage that feeds the next one. The others are read too, or the stage would stall. */
const selected = (handle: Handle, from: ChildProcess.PipeFromOption = "stdout"): Bytes => {
  if (from === "all") return handle.all
  // `drainFork` emits the first stream and reads the second in the background, throwing its
  // contents away.
  if (from === "stderr") return Stream.drainFork(handle.stderr, handle.stdout)
  const fd = ChildProcess.parseFdName(from)
  return fd === undefined
    ? Stream.drainFork(handle.stdout, handle.stderr)
    : Stream.drainFork(handle.getOutputFd(fd), handle.all)
}

/**
 * Rebuilds a stage's command so that it reads the stream. With `fd3` as the target, the stream
 * becomes the additional descriptor `fd3` and stdin stays as configured; otherwise only the stream
 * of the stdin settings is replaced.
 */
const feed = ({ command, args, options }: Child.Command, to: ChildProcess.PipeToOption = "stdin", stream: Bytes) => {
  const fd = ChildProcess.parseFdName(to)
  return ChildProcess.make(command, args, {
    ...options,
    ...(fd === undefined
      ? { stdin: { ...Child.stdinConfig(options), stream } }
      : { additionalFds: { ...options.additionalFds, [`fd${fd}`]: { type: "input", stream } } }),
  })
}

export const make = Effect.gen(function* () {
  const fs = yield* FileSystem.FileSystem
  return ChildProcessSpawner.make((command) => {
    const { commands, pipeOptions } = flattenCommand(command)
    const [first, ...rest] = commands
    // The last stage starts first. In `a | b | c` the spawn of `c` runs its input stream, which
    // unwraps the effect that spawns `b`, and that one in turn spawns `a`. The caller gets the
    // handle of `c` alone.
    return rest.reduce(
      (before, stage, index) => {
        // The options at `index` belong to the pipe in front of `stage`, since `rest` leaves out
        // the first command: index 0 joins `a` to `b`.
        const { from, to } = pipeOptions[index] ?? {}
        // As in a shell, a stage that fails just ends the input of the next.
        const source = Stream.unwrap(Effect.map(before, (handle) => selected(handle, from)))
        return spawnStandard(
          fs,
          feed(
            stage,
            to,
            Stream.catch(source, () => Stream.empty),
          ),
        )
      },
      spawnStandard(fs, first),
    )
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({ service: Service, layer, deps: [Platform.filesystem] })

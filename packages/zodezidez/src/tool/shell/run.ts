// Runs one command line to its end, its time limit or the user's stop, and puts its output into words for the model.
import * as AppProcess from "@zodezidez/core/process"
import * as Shell from "@zodezidez/core/shell"
import { awakeFor } from "@zodezidez/core/util/awake"
import { Effect, Stream } from "effect"
import { ChildProcess, type ChildProcessSpawner } from "effect/process"
import { ToolAbortedError, type ToolContext, type ToolExecuteResult } from "../tool.ts"
import * as Truncate from "../truncate.ts"
import * as Output from "./output.ts"

export interface RunInput {
  /** The path of the shell program. */
  readonly shell: string
  readonly command: string
  readonly cwd: string
  /** The whole environment of the command. */
  readonly env: Readonly<Record<string, string>>
  /** In milliseconds. */
  readonly timeout: number
}

/**
 * How a run came to its end. Only "exit" has a code, so the result reports `null` as `exit` for
 * the other three.
 */
type End =
  | { readonly by: "exit"; readonly code: number }
  | { readonly by: "signal"; readonly signal: string }
  | { readonly by: "timeout" | "abort" }

/**
 * The pause between two looks at the preview, not a delay of the first one.
 */
const previewInterval = "250 millis"
export const forceKillAfter = "3 seconds"

const endOf = (status: ChildProcessSpawner.ExitStatus): End =>
  status._tag === "Exited" ? { by: "exit", code: status.code } : { by: "signal", signal: status.signal }

const noticeOf = (end: End, timeout: number) => {
  switch (end.by) {
    case "exit":
      return undefined
    case "signal":
      return `shell tool command was ended by signal ${end.signal}`
    case "timeout":
      return `shell tool terminated command after exceeding timeout ${timeout} ms. If this command is expected to take longer and is not waiting for interactive input, retry with a larger timeout value in milliseconds.`
    case "abort":
      return "User aborted the command"
  }
}

/**
 * The notice stands in a tag of its own behind the output, so that it can't be taken for something
 * the command printed. A silent command still gives a text, "(no output)".
 */
const describe = (output: Output.Result, notice: string | undefined) => {
  const footer = notice === undefined ? "" : `\n\n<shell_metadata>\n${notice}\n</shell_metadata>`
  return `${Output.headerOf(output)}${output.text || "(no output)"}${footer}`
}

/** Shows a changing text on the running call, at most a few times a second. The effect that it gives does so at once. */
export const showPreview = Effect.fnUntraced(function* (
  { metadata }: Pick<ToolContext, "metadata">,
  preview: () => string,
) {
  let shown: string | undefined
  // `shown` is set before the metadata is sent. An interruption between the two would mark a text
  // as shown that nobody got, and later calls would skip it.
  const show = Effect.uninterruptible(
    Effect.suspend(() => {
      const output = preview()
      if (output === shown) return Effect.void
      shown = output
      return metadata({ metadata: { output } })
    }),
  )
  yield* show
  // The first text is already out, so the loop waits before it looks again. It lives as long as
  // the caller's scope, which `run` closes through `Effect.scoped`.
  yield* Effect.forkScoped(Effect.forever(Effect.delay(show, previewInterval)))
  return show
})

export const run = Effect.fn("ShellTool.run")(function* (
  { shell, command, cwd, env, timeout }: RunInput,
  context: ToolContext,
) {
  const processes = yield* AppProcess.Service
  const truncate = yield* Truncate.Service
  const output = yield* Output.make(yield* truncate.limits())
  const show = yield* showPreview(context, output.preview)

  const running = Effect.gen(function* () {
    // A stop before the start fails the call. A stop while the command runs gives a normal result
    // with a notice and the output so far.
    if (context.abort.aborted) return yield* new ToolAbortedError()
    const child = yield* processes.spawn(
      ChildProcess.make(shell, Shell.args(shell, command, cwd, env.PATH), {
        cwd,
        env,
        stdin: "ignore",
        forceKillAfter,
      }),
    )
    // Each stream is decoded by itself, so that a character split over two chunks of one can't be
    // mixed with bytes of the other.
    const text = Stream.merge(Stream.decodeText(child.stdout), Stream.decodeText(child.stderr))
    // The first to finish decides. `waitForAbort` fails on an abort, and `flip` turns that into a
    // value. The timer runs 100 ms longer than asked: with 5000 it fires after 5100, while the
    // notice names 5000.
    const end = Effect.raceAllFirst([
      Effect.map(child.exitStatus, endOf),
      Effect.as(Effect.flip(AppProcess.waitForAbort(context.abort)), { by: "abort" } as const),
      Effect.as(awakeFor(timeout + 100), { by: "timeout" } as const),
    ]).pipe(
      Effect.tap(({ by }) =>
        by === "timeout" || by === "abort"
          ? // The session may stop waiting for this call before the command has ended.
            Effect.andThen(show, child.kill({ forceKillAfter }))
          : Effect.void,
      ),
    )
    // The output has to be read while the command runs, as a full pipe would block it. Waiting for
    // both also keeps what is still printed during a kill.
    const [ended] = yield* Effect.all([end, Stream.runForEach(text, output.add)], { concurrency: "unbounded" })
    return ended
  })
  const ended = yield* context.changes.running(() => running)
  // Shows what came in after the last tick of the preview.
  yield* show

  const result = yield* output.finish()
  const described = describe(result, noticeOf(ended, timeout))
  // `truncated` and `outputPath` both follow from `result.path`, so they can't disagree. With an
  // empty preview, the described text stands in, and with it any notice.
  return {
    title: command,
    output: described,
    metadata: {
      output: output.preview() || Output.previewOf(described),
      exit: ended.by === "exit" ? ended.code : null,
      truncated: result.path !== undefined,
      ...(result.path !== undefined && { outputPath: result.path }),
    },
  } satisfies ToolExecuteResult
}, Effect.scoped)

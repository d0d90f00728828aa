// Asks an outside program about itself. One that can't be run, or that takes too long, counts as failed.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { makeRuntime } from "@zodezidez/core/effect/runtime"
import * as AppProcess from "@zodezidez/core/process"
import { Effect } from "effect"
import { ChildProcess } from "effect/process"

/**
 * Kept at module level, so that calls share one runtime instead of building one for each probe.
 */
const runtime = makeRuntime(AppProcess.Service, LayerNode.compile(AppProcess.node))

export interface Answer {
  readonly succeeded: boolean
  readonly stdout: string
  readonly stderr: string
}

const failed: Answer = { succeeded: false, stdout: "", stderr: "" }

/**
 * An exit code other than 0 in a result still hands over the output. A failed run, whether the
 * program is missing or too slow, becomes the empty answer.
 */
export const probe = (program: string, ...args: ReadonlyArray<string>): Promise<Answer> => {
  // Without input, a program that prompts reads an end of file at once instead of waiting for the
  // timeout.
  const command = ChildProcess.make(program, args, { stdin: "ignore", forceKillAfter: "1 second" })
  return runtime.runPromise((processes) =>
    processes.run(command, { timeout: "10 seconds" }).pipe(
      Effect.map(({ exitCode, stdout, stderr }) => ({
        succeeded: exitCode === 0,
        stdout: stdout.toString(),
        stderr: stderr.toString(),
      })),
      Effect.orElseSucceed(() => failed),
    ),
  )
}

// Runs package managers. One that is not there counts as one that failed.
import type * as AppProcess from "@zodezidez/core/process"
import { Effect } from "effect"
import { ChildProcess } from "effect/process"

export type Command = readonly [program: string, ...args: Array<string>]

interface Options {
  readonly cwd?: string
  /** Added to the environment that every child gets. */
  readonly env?: Record<string, string>
  readonly stdin?: Uint8Array
}

export interface Result {
  readonly code: number
  readonly stdout: string
  readonly stderr: string
}

export const makeRunner = (processes: AppProcess.Interface) => {
  const attempt = ([program, ...args]: Command, { stdin, ...options }: Options = {}) =>
    Effect.map(
      // Nobody is there to answer a question.
      processes.run(ChildProcess.make(program, args, { ...options, extendEnv: true, stdin: "ignore" }), { stdin }),
      ({ exitCode, stdout, stderr }): Result => ({ code: exitCode, stdout: `${stdout}`, stderr: `${stderr}` }),
    )
  const run = (command: Command, options?: Options): Effect.Effect<Result> =>
    Effect.catch(attempt(command, options), ({ message }) => Effect.succeed({ code: 1, stdout: "", stderr: message }))
  const text = (command: Command, options?: Options) => Effect.map(run(command, options), ({ stdout }) => stdout)
  return { attempt, run, text }
}

export type Runner = ReturnType<typeof makeRunner>

// The one way in which the server runs Git; `invocation.ts` says with which arguments and variables.
import { ChildProcess } from "effect/process"
import type * as AppProcess from "../process.ts"
import { type InvocationOptions, invocation } from "./invocation.ts"

export { batches, complaint, items, toInput } from "./invocation.ts"

export interface Options extends InvocationOptions {
  /** Where to run; the worktree of `repository` when that is given. */
  readonly cwd?: string | undefined
  readonly stdin?: AppProcess.RunOptions["stdin"]
  readonly maxOutputBytes?: number | undefined
}

/** Git with a subcommand and its arguments. */
export const command = (given: ReadonlyArray<string>, options: Options) => {
  const { args, env } = invocation(given, options)
  const { cwd = options.repository?.worktree } = options
  return ChildProcess.make("git", args, { cwd, env, extendEnv: true, stdin: "ignore" })
}

/** Gives every exit code as a result, and the outputs as bytes. */
export const make =
  (process: AppProcess.Interface) =>
  (args: ReadonlyArray<string>, options: Options): ReturnType<AppProcess.Interface["run"]> =>
    process.run(command(args, options), { stdin: options.stdin, maxOutputBytes: options.maxOutputBytes })

export type Git = ReturnType<typeof make>

// Git as the worktree operations use it: commands whose failure is a message, and the list of a repository's worktrees.
import * as Runner from "@zodezidez/core/git/runner"
import type * as AppProcess from "@zodezidez/core/process"
import { Effect } from "effect"
import { canonical } from "./paths.ts"

export type Result = Pick<AppProcess.RunResult, "exitCode" | "stdout" | "stderr">

export interface Entry {
  readonly path: string
  /** Without "refs/heads/". */
  readonly branch?: string
}

/** An entry with the canonical form of its path. */
export interface Listed extends Entry {
  readonly directory: string
}

/** The main checkout comes first. */
export const parseWorktreeList = (porcelain: string) => {
  const entries: Array<{ path: string; branch?: string }> = []
  for (const line of porcelain.split(/\r?\n/)) {
    const current = entries.at(-1)
    if (line.startsWith("worktree ")) entries.push({ path: line.slice("worktree ".length) })
    else if (current && line.startsWith("branch ")) current.branch = line.replace(/^branch\s+(refs\/heads\/)?/, "")
  }
  return entries as ReadonlyArray<Entry>
}

export const locateWorktree = (entries: ReadonlyArray<Listed>, target: string) =>
  entries.find(({ directory }) => directory === target)

/** Fails with what Git said, or else with the given text. */
export const succeeded = (result: Result, otherwise: string): Effect.Effect<Result, string> =>
  result.exitCode === 0 ? Effect.succeed(result) : Effect.fail(Runner.complaint(result, otherwise))

export const make = (processes: AppProcess.Interface) => {
  // Not through the `Git` service: it switches off the user's line-end settings, and these commands write their files.
  const git = Runner.make(processes)

  const attempt = (cwd: string, args: ReadonlyArray<string>): Effect.Effect<Result> =>
    Effect.catch(git(args, { cwd }), ({ message }) =>
      Effect.succeed({ exitCode: 1, stdout: Buffer.alloc(0), stderr: Buffer.from(message) }),
    )

  const run = (cwd: string, args: ReadonlyArray<string>, otherwise: string) =>
    Effect.flatMap(attempt(cwd, args), (result) => succeeded(result, otherwise))

  const list = Effect.fnUntraced(function* (cwd: string, otherwise = "Failed to read git worktrees") {
    const { stdout } = yield* run(cwd, ["worktree", "list", "--porcelain"], otherwise)
    return yield* Effect.forEach(parseWorktreeList(stdout.toString()), (entry) =>
      Effect.map(canonical(entry.path), (directory): Listed => ({ ...entry, directory })),
    )
  })

  return { attempt, run, list }
}

export type WorktreeGit = ReturnType<typeof make>

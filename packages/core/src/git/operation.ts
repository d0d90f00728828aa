// Runs a Git command whose failure is an `OperationError` with Git's own message.
import type { AbsolutePath } from "@zodezidez/schema/base"
import { Effect } from "effect"
import type { RunResult } from "../process.ts"
import { complaint, type Git, type Options } from "./runner.ts"
import { type Operation, OperationError, type Repository } from "./schema.ts"

export interface OperationOptions extends Omit<Options, "cwd" | "repository"> {
  /** Exit codes that count as success besides 0. */
  readonly accept?: ReadonlyArray<number>
  /** The message of a failure on which Git says nothing. */
  readonly otherwise?: string
}

const run = (
  git: Git,
  operation: Operation,
  directory: AbsolutePath,
  args: ReadonlyArray<string>,
  { accept = [], otherwise = `Git ${operation} failed`, ...options }: OperationOptions & Options,
): Effect.Effect<RunResult, OperationError> =>
  git(args, options).pipe(
    Effect.mapError((cause) => new OperationError({ operation, directory, message: cause.message, cause })),
    Effect.flatMap((result) =>
      result.exitCode === 0 || accept.includes(result.exitCode)
        ? Effect.succeed(result)
        : Effect.fail(new OperationError({ operation, directory, message: complaint(result, otherwise) })),
    ),
  )

/** In a directory, whose repository Git finds. */
export const inDirectory = (
  git: Git,
  operation: Operation,
  directory: AbsolutePath,
  args: ReadonlyArray<string>,
  options: OperationOptions = {},
) => run(git, operation, directory, args, { ...options, cwd: directory })

/** On exactly this repository and worktree. */
export const onRepository = (
  git: Git,
  operation: Operation,
  repository: Repository,
  args: ReadonlyArray<string>,
  options: OperationOptions = {},
) => run(git, operation, repository.worktree, args, { ...options, repository })

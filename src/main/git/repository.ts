// A repository whose root has been found, and the ways of running Git in it. Everything that is built on this knows
// nothing of where the repository lies: the `GitMachine` does.
import type { GitOptions, GitResult, GitRunner } from "./runner.ts"

/** The largest version of a file that is previewed, and the most that one command may print. */
export const MAX_GIT_PREVIEW_SIZE = 10 * 1024 * 1024

export const NO_REPOSITORY = "В выбранном проекте нет Git-репозитория"
export const STATUS_FAILURE = "Не удалось прочитать состояние Git-репозитория"

/** Nothing when it cannot be read. */
export type FileVersion = Buffer | "too-large" | undefined

/** What differs between this machine and an SSH host. */
export interface GitMachine {
  readonly run: GitRunner
  /** A regular file whose real path lies inside the root, of at most `MAX_GIT_PREVIEW_SIZE`. */
  readWorkingFile(root: string, path: string): Promise<FileVersion>
  /** Whether a folder holds nothing, or only folders of which that is true. */
  holdsNoFile(root: string, path: string): Promise<boolean>
  readonly tooLargeMessage: string
  /** What the user reads when a command fails; `action` says in a sentence what did not happen. */
  failureMessage(action: string, result: GitResult): string
}

export interface Repository {
  readonly machine: GitMachine
  readonly root: string
  run(args: readonly string[], options?: GitOptions): Promise<GitResult>
  /** The trimmed output; empty when the command fails, whatever it has printed. */
  line(...args: string[]): Promise<string>
  /** The output of a command that must succeed. */
  require(action: string, args: readonly string[], options?: GitOptions): Promise<string>
}

const repositoryAt = (machine: GitMachine, root: string): Repository => {
  const run: Repository["run"] = (args, options) =>
    machine.run(root, args, { maxBytes: MAX_GIT_PREVIEW_SIZE, ...options })
  return {
    machine,
    root,
    run,
    async line(...args) {
      const { exitCode, stdout } = await run(args)
      return exitCode === 0 ? stdout.toString().trim() : ""
    },
    async require(action, args, options) {
      const result = await run(args, options)
      if (result.exitCode !== 0) throw new Error(machine.failureMessage(action, result))
      return result.stdout.toString()
    },
  }
}

const MEANS_NO_REPOSITORY = /not a git repository|must be run in a work tree|cannot change to/i

/**
 * The repository that holds a folder, or nothing. One that Git refuses to open (another owner's, a broken
 * configuration) is a failure, unless the caller is `lenient` because it has no place to show one.
 */
export async function findRepository(machine: GitMachine, directory: string, { lenient = false } = {}) {
  const result = await machine.run(directory, ["rev-parse", "--show-toplevel"])
  if (result.exitCode === 0) {
    const root = result.stdout.toString().replace(/\r?\n$/, "")
    return root ? repositoryAt(machine, root) : undefined
  }
  if (lenient || MEANS_NO_REPOSITORY.test(result.stderr.toString())) return undefined
  throw new Error(machine.failureMessage(STATUS_FAILURE, result))
}

export async function requireRepository(machine: GitMachine, directory: string): Promise<Repository> {
  const repository = await findRepository(machine, directory)
  if (!repository) throw new Error(NO_REPOSITORY)
  return repository
}

// What can be asked of Git about one working tree, and the records of its answers.
import type { Options as RunnerOptions } from "@zodezidez/core/git/runner"
import type { Effect } from "effect"
import type { ChangedFile, LineCount } from "./output.ts"

export interface Options extends Omit<RunnerOptions, "cwd" | "repository"> {
  readonly cwd: string
}

export interface Result {
  readonly exitCode: number
  readonly text: string
  readonly stdout: Buffer
  readonly stderr: Buffer
  /** Whether the output went on after `maxOutputBytes`. */
  readonly truncated: boolean
}

export interface PatchOptions {
  /** Unchanged lines around each change; 3 unless given. */
  readonly context?: number | undefined
  readonly maxOutputBytes?: number | undefined
}

export type Patch = Pick<Result, "text" | "truncated">

export interface Comparison {
  readonly counts: ReadonlyArray<LineCount>
  readonly patch: Patch
}

export interface Branch {
  readonly name: string
  /** What to compare with: the branch as the remote has it, or the local one. */
  readonly ref: string
}

/** Names of files are relative to the top of the working tree where Git gives them, and to `cwd` where it takes them. */
export interface Interface {
  readonly run: (args: ReadonlyArray<string>, options: Options) => Effect.Effect<Result>
  /** None while no branch is checked out. */
  readonly branch: (cwd: string) => Effect.Effect<string | undefined>
  /** The way from the top of the working tree down to `cwd`. */
  readonly prefix: (cwd: string) => Effect.Effect<string>
  readonly defaultBranch: (cwd: string) => Effect.Effect<Branch | undefined>
  readonly hasHead: (cwd: string) => Effect.Effect<boolean>
  readonly mergeBase: (cwd: string, base: string, head?: string) => Effect.Effect<string | undefined>
  /** A file's text at a commit; empty for a binary file. */
  readonly show: (cwd: string, ref: string, file: string, prefix?: string) => Effect.Effect<string>
  readonly status: (cwd: string) => Effect.Effect<ReadonlyArray<ChangedFile>>
  readonly diff: (cwd: string, ref: string) => Effect.Effect<ReadonlyArray<ChangedFile>>
  readonly stats: (cwd: string, ref: string) => Effect.Effect<ReadonlyArray<LineCount>>
  /** The patch of one file; empty when it is too long. */
  readonly patch: (cwd: string, ref: string, file: string, options?: PatchOptions) => Effect.Effect<Patch>
  /** The patch of everything below `cwd`; its beginning when it is too long. */
  readonly patchAll: (cwd: string, ref: string, options?: PatchOptions) => Effect.Effect<Patch>
  readonly patchUntracked: (cwd: string, file: string, options?: PatchOptions) => Effect.Effect<Patch>
  readonly statUntracked: (cwd: string, file: string) => Effect.Effect<LineCount | undefined>
  /** The same for many files at once, from the top of the working tree. What it leaves out is to be had one by one. */
  readonly untracked: (
    worktree: string,
    files: ReadonlyArray<string>,
    patch?: PatchOptions,
  ) => Effect.Effect<Comparison>
  readonly applyPatch: (cwd: string, patch: string) => Effect.Effect<Result>
}

// The ways in which a copy of a project's directory is made. Built in is the linked Git worktree.
import type { AbsolutePath } from "@zodezidez/schema/base"
import { type Copy, StrategyID } from "@zodezidez/schema/project-copy"
import { Effect } from "effect"
import type * as Git from "../git.ts"
import { DirectoryUnavailableError } from "./copy-errors.ts"

export interface ListEntry {
  readonly directory: AbsolutePath
  readonly type: "root" | "copy"
}

export type StrategyError = DirectoryUnavailableError | Git.WorktreeError

export interface Strategy {
  readonly id: StrategyID
  readonly create: (input: {
    readonly directory: AbsolutePath
    readonly sourceDirectory: AbsolutePath
  }) => Effect.Effect<Copy, StrategyError>
  readonly remove: (input: {
    readonly directory: AbsolutePath
    readonly force: boolean
  }) => Effect.Effect<void, StrategyError>
  /** The original and the copies that belong together with a directory. */
  readonly list: (directory: AbsolutePath) => Effect.Effect<ReadonlyArray<ListEntry>, StrategyError>
}

/** The real path of a directory that exists. */
export type Canonical = (path: AbsolutePath) => Effect.Effect<AbsolutePath, DirectoryUnavailableError>

/** A copy starts at the source's current commit, without a branch and without uncommitted work. */
export const makeGitWorktreeStrategy = (git: Git.Interface, canonical: Canonical): Strategy => {
  const open = Effect.fnUntraced(function* (directory: AbsolutePath) {
    return (yield* git.repo.discover(directory)) ?? (yield* new DirectoryUnavailableError({ directory }))
  })

  return {
    id: StrategyID.make("git_worktree"),
    create: Effect.fn("ProjectCopy.GitWorktree.create")(function* ({ directory, sourceDirectory }) {
      yield* git.worktree.create({ repository: yield* open(sourceDirectory), directory })
      return { directory: yield* canonical(directory) }
    }),
    remove: Effect.fn("ProjectCopy.GitWorktree.remove")(function* ({ directory, force }) {
      yield* git.worktree.remove({ repository: yield* open(directory), directory, force })
    }),
    list: Effect.fn("ProjectCopy.GitWorktree.list")(function* (source) {
      const entries = yield* Effect.forEach(yield* git.worktree.list(yield* open(source)), ({ directory, kind }) =>
        Effect.match(canonical(directory), {
          onSuccess: (real): Array<ListEntry> => [{ directory: real, type: kind === "main" ? "root" : "copy" }],
          // Git goes on listing a worktree whose folder was deleted.
          onFailure: () => [],
        }),
      )
      return entries.flat()
    }),
  }
}

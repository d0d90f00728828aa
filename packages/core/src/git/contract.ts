// What the Git service does, and the records that it takes.
import type { AbsolutePath, RelativePath } from "@zodezidez/schema/base"
import type { FileDiff } from "@zodezidez/schema/revert"
import type { Effect } from "effect"
import type { ChangeSet, OperationError, PatchError, Repository, TreeID, Worktree, WorktreeError } from "./schema.ts"

/** The recorded state from which each file is to be taken. */
export type FilePlan = ReadonlyMap<RelativePath, TreeID>

export interface Capture {
  /** The snapshot repository. */
  readonly repository: Repository
  /** The project's own repository, whose ignored files stay out. */
  readonly ignores?: Repository | undefined
  /** Larger files stay out, unless they were recorded before they grew. */
  readonly maximumUntrackedFileBytes?: number | undefined
}

export interface Comparison {
  readonly repository: Repository
  readonly from: TreeID
  readonly to: TreeID
  /** Larger files go without a patch. */
  readonly maximumFileBytes?: number | undefined
}

/** A directory of a worktree, whose changes are meant. */
export interface Place {
  readonly repository: Repository
  readonly path: AbsolutePath
}

type Diffs = Effect.Effect<ReadonlyArray<FileDiff>, OperationError>
type Answer<A> = Effect.Effect<A | undefined>
type Done<E> = Effect.Effect<void, E>

export interface Interface {
  readonly repo: {
    /** The repository whose worktree holds the directory. */
    readonly discover: (directory: AbsolutePath) => Answer<Repository>
    /** The parent of the directory must exist. */
    readonly clone: (input: {
      readonly remote: string
      readonly directory: AbsolutePath
      readonly depth?: number | undefined
      readonly branch?: string | undefined
    }) => Effect.Effect<Repository, OperationError>
    /** Makes a snapshot repository, which starts from what the project's own one (the seed) knows. */
    readonly create: (input: {
      readonly worktree: AbsolutePath
      readonly gitDirectory: AbsolutePath
      readonly seed?: Repository | undefined
    }) => Effect.Effect<Repository, OperationError>
  }
  readonly remote: {
    /** The address of a remote, "origin" unless named. */
    readonly get: (repository: Repository, name?: string) => Answer<string>
  }
  readonly history: {
    readonly head: (repository: Repository) => Answer<string>
    /** Undefined also while no branch is checked out. */
    readonly branch: (repository: Repository) => Answer<string>
    readonly defaultRemoteBranch: (repository: Repository, remote?: string) => Answer<string>
    /** The commits without a parent, in ascending order. */
    readonly rootCommits: (repository: Repository) => Effect.Effect<ReadonlyArray<string>>
  }
  readonly sync: {
    readonly fetchRemotes: (
      repository: Repository,
      options?: { readonly prune?: boolean | undefined },
    ) => Done<OperationError>
    readonly fetchBranch: (
      repository: Repository,
      input: { readonly branch: string; readonly remote?: string | undefined; readonly force?: boolean | undefined },
    ) => Done<OperationError>
    /** Makes the local branch what the remote one is; with `reset` false, just checks the local one out. */
    readonly checkoutRemoteBranch: (
      repository: Repository,
      input: { readonly branch: string; readonly remote?: string | undefined; readonly reset?: boolean | undefined },
    ) => Done<OperationError>
    readonly resetHard: (repository: Repository, revision: string) => Done<OperationError>
  }
  readonly index: {
    /** Brings the index of a snapshot repository up to date, and names the files that were too large. */
    readonly refresh: (
      input: Capture & { readonly scope: RelativePath },
    ) => Effect.Effect<{ readonly skipped: ReadonlyArray<RelativePath> }, OperationError>
    /** Those of the paths that the repository's rules ignore, tracked ones included. */
    readonly ignored: (input: {
      readonly repository: Repository
      readonly paths: ReadonlyArray<RelativePath>
    }) => Effect.Effect<ReadonlySet<RelativePath>, OperationError>
  }
  /** The recorded states of a snapshot repository. */
  readonly tree: {
    /** Records the project's files. What lies outside the scopes stays as it was recorded last. */
    readonly capture: (
      input: Capture & { readonly scopes: ReadonlyArray<RelativePath> },
    ) => Effect.Effect<TreeID, OperationError>
    /** Records the index as it is. */
    readonly write: (repository: Repository) => Effect.Effect<TreeID, OperationError>
    /** The files that differ; a renamed one under both names. */
    readonly files: (input: Comparison) => Effect.Effect<ReadonlyArray<RelativePath>, OperationError>
    /** Each file with its counts and, as far as there is room in one record, its patch. */
    readonly diff: (
      input: Comparison & {
        readonly paths?: ReadonlyArray<RelativePath> | undefined
        /** Unchanged lines to show around a change. */
        readonly context?: number | undefined
      },
    ) => Diffs
    /** The differences as one text, as far as there is room in one record. */
    readonly patch: (input: Comparison) => Effect.Effect<string, OperationError>
    /** What restoring the planned files would change in the `current` state. */
    readonly preview: (input: {
      readonly repository: Repository
      readonly current: TreeID
      readonly files: FilePlan
      readonly context?: number | undefined
    }) => Diffs
    /**
     * What the planned states have of the files. "unknown" is one of which that can't be told, or whose content is gone.
     */
    readonly inspect: (input: {
      readonly repository: Repository
      readonly files: FilePlan
    }) => Effect.Effect<ReadonlyMap<RelativePath, "present" | "absent" | "unknown">, OperationError>
    /**
     * Writes the planned files to the worktree, and removes those that their state doesn't have. When one of them can't be
     * written or removed, all stay as they are.
     */
    readonly restore: (input: { readonly repository: Repository; readonly files: FilePlan }) => Done<OperationError>
    /** Writes all files of a state, or those below a folder. Files that it doesn't have stay. */
    readonly checkout: (input: {
      readonly repository: Repository
      readonly tree: TreeID
      readonly scope?: RelativePath | undefined
    }) => Done<OperationError>
    /** Forgets the states that were last recorded more than so many days ago. */
    readonly expire: (input: { readonly repository: Repository; readonly days: number }) => Done<OperationError>
  }
  /** Uncommitted work. */
  readonly change: {
    readonly capture: (input: Place) => Effect.Effect<ChangeSet, PatchError>
    /** All of the changes or, when one doesn't fit, none. `origin` is where they were captured and still lie. */
    readonly apply: (input: Place & { readonly changes: ChangeSet; readonly origin: Repository }) => Done<PatchError>
    /** Takes captured changes out of the worktree again, and nothing else. What is staged stays staged. */
    readonly discard: (input: Place & { readonly changes: ChangeSet }) => Done<PatchError>
  }
  readonly worktree: {
    /** At the repository's current commit, without a branch. */
    readonly create: (input: {
      readonly repository: Repository
      readonly directory: AbsolutePath
    }) => Effect.Effect<Repository, WorktreeError>
    readonly remove: (input: {
      readonly repository: Repository
      readonly directory: AbsolutePath
      readonly force?: boolean | undefined
    }) => Done<WorktreeError>
    /** The main one first. */
    readonly list: (repository: Repository) => Effect.Effect<ReadonlyArray<Worktree>, WorktreeError>
  }
}

// The changed files of an instance's working tree, with their counts of lines and their patches.
import { optional } from "@zodezidez/schema/base"
import { Effect, Schema, Stream } from "effect"
import type { InstanceContext } from "../effect/instance-context.ts"
import type * as Git from "../git/index.ts"
import * as Patch from "../git/patch.ts"

const Status = Schema.Literals(["added", "deleted", "modified"])
const counts = { additions: Schema.Finite, deletions: Schema.Finite }

export const FileStatus = Schema.Struct({ file: Schema.String, ...counts, status: Status }).annotate({
  identifier: "VcsFileStatus",
})
export type FileStatus = typeof FileStatus.Type

export const FileDiff = Schema.Struct({
  file: Schema.String,
  patch: optional(Schema.String),
  ...counts,
  status: optional(Status),
}).annotate({ identifier: "VcsFileDiff" })
export type FileDiff = typeof FileDiff.Type

export interface DiffOptions {
  /** Unchanged lines around each change; whole files unless given. */
  readonly context?: number | undefined
}

/** How many Git commands run at once. */
export const concurrency = 3

/** This many new files are looked at together, fewer one by one. */
const manyFiles = 8

/**
 * The order matters beyond display: it decides which files get their patches before the budget
 * runs out.
 */
const byFile = (a: Git.ChangedFile, b: Git.ChangedFile) => a.file.localeCompare(b.file)

export const changesBy = (git: Git.Interface) => {
  /** Completes what is known with the new files that nothing is known of, if they are many. */
  const lookAtNewFiles = Effect.fnUntraced(function* (
    { worktree }: InstanceContext,
    files: ReadonlyArray<Git.ChangedFile>,
    counts: Map<string, Git.LineCount>,
    patches?: { readonly byFile: Map<string, string>; readonly options: Git.PatchOptions },
  ) {
    // Files that already have counts are skipped, so nothing is looked at twice.
    const names = files.flatMap(({ file, status }) =>
      // A folder is a repository of its own.
      status === "added" && !counts.has(file) && !file.endsWith("/") ? [file] : [],
    )
    // Below eight names nothing is filled in, and the caller's later steps ask Git about each file
    // instead.
    if (names.length < manyFiles) return
    const found = yield* git.untracked(worktree, names, patches?.options)
    // Results go straight into the maps the caller passed in, which it reads afterwards.
    for (const count of found.counts) counts.set(count.file, count)
    for (const [file, patch] of Patch.patchesByFile(found.patch, [])) patches?.byFile.set(file, patch)
  })

  /** Git lists files by their path from the top of the working tree, so what is about one file runs there. */
  const countLines = (
    { worktree }: InstanceContext,
    { file, status }: Git.ChangedFile,
    known: Git.LineCount | undefined,
  ) =>
    Effect.map(known || status !== "added" ? Effect.succeed(known) : git.statUntracked(worktree, file), (count) => ({
      additions: count?.additions ?? 0,
      deletions: count?.deletions ?? 0,
    }))

  // Gathers patches in bulk first and falls back to one command per file for what is still
  // missing. Without a ref to compare with, patches are read as those of untracked files.
  const diffFiles = Effect.fnUntraced(function* (
    instance: InstanceContext,
    files: ReadonlyArray<Git.ChangedFile>,
    { context = Patch.PATCH_CONTEXT_LINES }: DiffOptions,
    since?: {
      readonly ref: string
      readonly tracked: ReadonlyArray<Git.ChangedFile>
      readonly counts: ReadonlyArray<Git.LineCount>
    },
  ) {
    const { directory, worktree } = instance
    const counts = new Map(since?.counts.map((count) => [count.file, count]))
    // A single command covers all tracked files. It is skipped when there are none, and then
    // nothing counts as truncated.
    const batch = since?.tracked.length
      ? yield* git.patchAll(directory, since.ref, { context, maxOutputBytes: Patch.MAX_TOTAL_PATCH_BYTES })
      : { text: "", truncated: false }
    const patches = Patch.patchesByFile(batch, since?.tracked ?? [])
    const newFiles = { byFile: patches, options: { context, maxOutputBytes: Patch.MAX_TOTAL_PATCH_BYTES } }
    yield* lookAtNewFiles(instance, files, counts, newFiles)
    // Shared by the files of one call: admitting a patch draws on it, and the lookups ahead check
    // whether any is left.
    const budget = new Patch.PatchBudget()

    const patchOf = Effect.fnUntraced(function* ({ file, code }: Git.ChangedFile) {
      // Once the budget is spent, Git isn't run for further files. The empty text becomes an empty
      // patch below.
      if (budget.isSpent) return ""
      const known = patches.get(file)
      if (known !== undefined) return known
      // Git's status marks an untracked file with "??".
      const isTracked = code !== "??"
      // A tracked file missing from a truncated batch fell beyond the size limit. It goes without
      // a patch, as asking for each such file would undo the limit.
      if (isTracked && batch.truncated) return ""
      const options = { context, maxOutputBytes: Patch.MAX_PATCH_BYTES }
      const patch =
        isTracked && since
          ? yield* git.patch(worktree, since.ref, file, options)
          : yield* git.patchUntracked(worktree, file, options)
      return patch.text
    })

    // The patches arrive in order, so that the budget goes to the first files.
    return yield* Stream.fromIterable([...files].sort(byFile)).pipe(
      Stream.mapEffect(
        (item) => Effect.all([Effect.succeed(item), countLines(instance, item, counts.get(item.file)), patchOf(item)]),
        { concurrency },
      ),
      Stream.map(([{ file, status }, count, patch]): FileDiff => {
        // An empty text is replaced by a patch that names the file without content, so the file
        // still appears with its counts.
        return { file, patch: budget.admit(file, patch || Patch.emptyPatch(file)), ...count, status }
      }),
      Stream.runCollect,
    )
  })

  // Combines two sources, because a comparison with a ref doesn't list untracked files; those come
  // from the status.
  const diffSince = Effect.fnUntraced(function* (instance: InstanceContext, ref: string, options: DiffOptions) {
    const { directory } = instance
    const [tracked, counts, status] = yield* Effect.all(
      [git.diff(directory, ref), git.stats(directory, ref), git.status(directory)],
      { concurrency },
    )
    // A file removed from the index but still on disk shows up in both lists, as deleted and as
    // untracked. The tracked entry wins, so it is reported once.
    const names = new Set(tracked.map(({ file }) => file))
    const untracked = status.filter(({ code, file }) => code === "??" && !names.has(file))
    return yield* diffFiles(instance, [...tracked, ...untracked], options, { ref, tracked, counts })
  })

  const status = Effect.fnUntraced(function* (instance: InstanceContext) {
    const { directory } = instance
    // Before the first commit there is no HEAD to compare with, so the counts start empty.
    const hasHead = yield* git.hasHead(directory)
    const [files, counts] = yield* Effect.all(
      [git.status(directory), hasHead ? git.stats(directory, "HEAD") : Effect.succeed([])],
      { concurrency },
    )
    const known = new Map(counts.map((count) => [count.file, count]))
    // No patch map is passed, since just the counts are wanted here.
    yield* lookAtNewFiles(instance, files, known)
    return yield* Effect.forEach(
      [...files].sort(byFile),
      (item) =>
        Effect.map(countLines(instance, item, known.get(item.file)), (count) => ({
          file: item.file,
          ...count,
          status: item.status,
        })),
      { concurrency },
    )
  })

  return { status, diffFiles, diffSince }
}

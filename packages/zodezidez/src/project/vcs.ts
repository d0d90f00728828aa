// What version control says about the current instance: its branch, its changed files, and patches that carry uncommitted
// work somewhere else.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import { optional } from "@zodezidez/schema/base"
import * as FileSystemWatcher from "@zodezidez/schema/filesystem-watcher"
import * as VcsEvent from "@zodezidez/schema/vcs-event"
import { Context, Effect, Layer, Schema, Semaphore, Stream } from "effect"
import type { InstanceContext } from "../effect/instance-context.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import * as Git from "../git/index.ts"
import * as Patch from "../git/patch.ts"
import { rawPatch } from "../git/raw-patch.ts"

export { VcsEvent as Event }

/** Changes since the last commit, or since the branch left the default branch. */
export const Mode = Schema.Literals(["git", "branch"])
export type Mode = typeof Mode.Type

export const Info = Schema.Struct({
  branch: optional(Schema.String),
  default_branch: optional(Schema.String),
}).annotate({ identifier: "VcsInfo" })
export type Info = typeof Info.Type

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

export const ApplyInput = Schema.Struct({ patch: Schema.String })
export type ApplyInput = typeof ApplyInput.Type
export const ApplyResult = Schema.Struct({ applied: Schema.Boolean })
export type ApplyResult = typeof ApplyResult.Type

export class PatchApplyError extends Schema.TaggedError<PatchApplyError>()("VcsPatchApplyError", {
  message: Schema.String,
  reason: Schema.Literals(["non-git", "not-clean"]),
}) {}

interface DiffOptions {
  /** Unchanged lines around each change; whole files unless given. */
  readonly context?: number | undefined
}

/** Everything is about the current instance. Without version control, and where Git fails, the answers are empty. */
export interface Interface {
  /** Starts to follow the branch, without waiting for Git. */
  readonly init: () => Effect.Effect<void>
  readonly branch: () => Effect.Effect<string | undefined>
  readonly defaultBranch: () => Effect.Effect<string | undefined>
  readonly status: () => Effect.Effect<ReadonlyArray<FileStatus>>
  readonly diff: (mode: Mode, options?: DiffOptions) => Effect.Effect<ReadonlyArray<FileDiff>>
  /** All uncommitted changes as one patch, which `apply` takes. */
  readonly diffRaw: () => Effect.Effect<string>
  readonly apply: (input: ApplyInput) => Effect.Effect<ApplyResult, PatchApplyError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Vcs") {}

interface State {
  current: string | undefined
  readonly root: Git.Branch | undefined
}

/** How many Git commands run at once. */
const concurrency = 3

/** This many new files are looked at together, fewer one by one. */
const manyFiles = 8

const byFile = (a: Git.ChangedFile, b: Git.ChangedFile) => a.file.localeCompare(b.file)

const make = Effect.gen(function* () {
  const git = yield* Git.Service
  const events = yield* EventV2Bridge.Service
  const scope = yield* Effect.scope

  const follow = Effect.fnUntraced(function* (instance: InstanceContext, state: State) {
    const branch = yield* git.branch(instance.directory)
    if (branch === state.current) return
    state.current = branch
    yield* Effect.provideService(events.publish(VcsEvent.BranchUpdated, { branch }), InstanceRef, instance)
  })

  const states = yield* InstanceState.make(
    Effect.fn("Vcs.state")(function* (instance) {
      const { directory, project } = instance
      if (project.vcs !== "git") return { current: undefined, root: undefined }
      const [current, root] = yield* Effect.all([git.branch(directory), git.defaultBranch(directory)], { concurrency })
      const state: State = { current, root }
      // One at a time, so that the last answer counts.
      const turns = yield* Semaphore.make(1)
      const listen = events.listen(({ type, location, data }) => {
        const isHead =
          type === FileSystemWatcher.Event.Updated.type &&
          location?.directory === directory &&
          (data as { readonly file: string }).file.endsWith("HEAD")
        return isHead ? turns.withPermit(follow(instance, state)) : Effect.void
      })
      yield* Effect.acquireRelease(listen, (remove) => remove)
      return state
    }),
  )

  /** Completes what is known with the new files that nothing is known of, if they are many. */
  const lookAtNewFiles = Effect.fnUntraced(function* (
    { worktree }: InstanceContext,
    files: ReadonlyArray<Git.ChangedFile>,
    counts: Map<string, Git.LineCount>,
    patches?: { readonly byFile: Map<string, string>; readonly options: Git.PatchOptions },
  ) {
    const names = files.flatMap(({ file, status }) =>
      // A folder is a repository of its own.
      status === "added" && !counts.has(file) && !file.endsWith("/") ? [file] : [],
    )
    if (names.length < manyFiles) return
    const found = yield* git.untracked(worktree, names, patches?.options)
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
    const batch = since?.tracked.length
      ? yield* git.patchAll(directory, since.ref, { context, maxOutputBytes: Patch.MAX_TOTAL_PATCH_BYTES })
      : { text: "", truncated: false }
    const patches = Patch.patchesByFile(batch, since?.tracked ?? [])
    const newFiles = { byFile: patches, options: { context, maxOutputBytes: Patch.MAX_TOTAL_PATCH_BYTES } }
    yield* lookAtNewFiles(instance, files, counts, newFiles)
    const budget = new Patch.PatchBudget()

    const patchOf = Effect.fnUntraced(function* ({ file, code }: Git.ChangedFile) {
      if (budget.isSpent) return ""
      const known = patches.get(file)
      if (known !== undefined) return known
      const isTracked = code !== "??"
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
        return { file, patch: budget.admit(file, patch || Patch.emptyPatch(file)), ...count, status }
      }),
      Stream.runCollect,
    )
  })

  const diffSince = Effect.fnUntraced(function* (instance: InstanceContext, ref: string, options: DiffOptions) {
    const { directory } = instance
    const [tracked, counts, status] = yield* Effect.all(
      [git.diff(directory, ref), git.stats(directory, ref), git.status(directory)],
      { concurrency },
    )
    const names = new Set(tracked.map(({ file }) => file))
    const untracked = status.filter(({ code, file }) => code === "??" && !names.has(file))
    return yield* diffFiles(instance, [...tracked, ...untracked], options, { ref, tracked, counts })
  })

  return Service.of({
    init: Effect.fn("Vcs.init")(function* () {
      yield* Effect.forkIn(InstanceState.get(states), scope)
    }),
    branch: Effect.fn("Vcs.branch")(() => InstanceState.use(states, ({ current }) => current)),
    defaultBranch: Effect.fn("Vcs.defaultBranch")(() => InstanceState.use(states, ({ root }) => root?.name)),
    status: Effect.fn("Vcs.status")(function* () {
      const instance = yield* InstanceState.context
      const { directory, project } = instance
      if (project.vcs !== "git") return []
      const hasHead = yield* git.hasHead(directory)
      const [files, counts] = yield* Effect.all(
        [git.status(directory), hasHead ? git.stats(directory, "HEAD") : Effect.succeed([])],
        { concurrency },
      )
      const known = new Map(counts.map((count) => [count.file, count]))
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
    }),
    diff: Effect.fn("Vcs.diff")(function* (mode, options = {}) {
      const instance = yield* InstanceState.context
      const { current, root } = yield* InstanceState.get(states)
      const { directory, project } = instance
      if (project.vcs !== "git") return []
      if (mode === "git") {
        if (yield* git.hasHead(directory)) return yield* diffSince(instance, "HEAD", options)
        return yield* diffFiles(instance, yield* git.status(directory), options)
      }
      if (!root || current === root.name) return []
      const base = yield* git.mergeBase(directory, root.ref)
      return base === undefined ? [] : yield* diffSince(instance, base, options)
    }),
    diffRaw: Effect.fn("Vcs.diffRaw")(function* () {
      const instance = yield* InstanceState.context
      return instance.project.vcs === "git" ? yield* rawPatch(git, instance) : ""
    }),
    apply: Effect.fn("Vcs.apply")(function* ({ patch }) {
      const { worktree, project } = yield* InstanceState.context
      if (project.vcs !== "git") {
        const message = "Patch can't be applied because the project is not git-based"
        return yield* new PatchApplyError({ message, reason: "non-git" })
      }
      // Anywhere below the top, Git would leave out what lies elsewhere and call that a success. Stopped on its way, it
      // would leave a part of the files changed.
      const { exitCode } = yield* Effect.uninterruptible(git.applyPatch(worktree, patch))
      if (exitCode === 0) return { applied: true }
      return yield* new PatchApplyError({ message: "Patch can't be applied", reason: "not-clean" })
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [Git.node, EventV2Bridge.node] })
export const use = serviceUse(Service)

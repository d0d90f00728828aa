// Records the state of a project's files while the agent works, and puts files back. The states lie in a repository of our
// own; the project's is only read.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Git from "@zodezidez/core/git"
import { holdsHome } from "@zodezidez/core/git/own-folders"
import { locate } from "@zodezidez/core/git/snapshot-directory"
import * as Expiry from "@zodezidez/core/git/snapshot-expiry"
import { MAX_PATCHES_BYTES } from "@zodezidez/core/git/tree-diff"
import * as Global from "@zodezidez/core/global"
import * as BesideCommands from "@zodezidez/core/snapshot/beside-commands"
import type * as RevertPlan from "@zodezidez/core/snapshot/revert-plan"
import { AbsolutePath, type RelativePath } from "@zodezidez/schema/base"
import * as FileDiff from "@zodezidez/schema/file-diff"
import { Cache, Context, Effect, Exit, Layer, Schema } from "effect"
import * as Config from "../config/config.ts"
import * as InstanceState from "../effect/instance-state.ts"
import { PATCH_CONTEXT_LINES } from "../git/patch.ts"
import * as Project from "../project/project.ts"
import { filePatch } from "./file-patch.ts"
import { absolutePath, isInScope, planRevert, relativePath, scopeOf } from "./paths.ts"

export { FileDiff }

/** What changed since a snapshot. */
export const Patch = Schema.Struct({
  hash: Schema.String,
  /** Absolute, with "/" on every platform. */
  files: Schema.Array(Schema.String),
})
export type Patch = typeof Patch.Type

/** A file of a snapshot could not be written, or the present ones could not be recorded. All files are as they were. */
export class RevertError extends Schema.TaggedError<RevertError>()("SnapshotRevertError", {
  message: Schema.String,
  /** Those that are to blame, or all where it was none of them. */
  files: Schema.Array(Schema.String),
}) {}

export interface Reverted {
  /** The files as they were before the revert; none where there are no snapshots. */
  readonly snapshot: string | undefined
  /** The files that no snapshot could bring back. */
  readonly unrestored: ReadonlyArray<string>
}

/**
 * Everything is about the current instance. Only a revert fails: what else can't be done is logged, and the answer is
 * empty.
 */
export interface Interface {
  readonly init: () => Effect.Effect<void>
  /** Whether any are taken here. One may still fail, as on a full disk. */
  readonly isEnabled: () => Effect.Effect<boolean>
  /** Forgets old snapshots. */
  readonly cleanup: () => Effect.Effect<void>
  /** Takes a snapshot; none without version control, or when the configuration doesn't want any. */
  readonly track: () => Effect.Effect<string | undefined>
  /** Which files below the instance's directory changed since a snapshot, up to another one or to this moment. */
  readonly patch: (hash: string, until?: string) => Effect.Effect<Patch>
  /** Puts every file below the instance's directory back. Those that the snapshot doesn't have stay. */
  readonly restore: (hash: string) => Effect.Effect<void>
  /**
   * Puts files back to what they were before the first patch that names them, and deletes those that were not there. `begin`
   * is told of the snapshot before the first file changes.
   */
  readonly revert: (
    patches: ReadonlyArray<Patch>,
    begin?: (snapshot: string) => Effect.Effect<void, Error>,
  ) => Effect.Effect<Reverted, RevertError>
  /** Those of the files that are the same in two snapshots. What can't be told is none. */
  readonly same: RevertPlan.Same<string>
  /** Those of a patch's files that its snapshot can't bring back: it doesn't have them, or the instance is elsewhere. */
  readonly lacking: (patch: Patch) => Effect.Effect<ReadonlyArray<string>>
  /** What changed in the whole checkout since a snapshot, as one text: as many whole patches as one record holds. */
  readonly diff: (hash: string) => Effect.Effect<string>
  /**
   * How each file below the instance's directory changed between two snapshots. Beyond what one record holds, the patches
   * are empty.
   */
  readonly diffFull: (from: string, to: string) => Effect.Effect<ReadonlyArray<FileDiff.Info>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Snapshot") {}

/** Larger files stay out, unless they were recorded before they grew. */
const maximumUntrackedFileBytes = 2 * 1024 * 1024

const treeOf = Schema.decodeEffect(Git.TreeID)

const make = Effect.gen(function* () {
  const config = yield* Config.Service
  const fs = yield* FSUtil.Service
  const git = yield* Git.Service
  const { data } = yield* Global.Service
  const projects = yield* Project.Service
  const instance = projects.current()

  const isEnabled = Effect.gen(function* () {
    if (holdsHome(yield* InstanceState.directory) || (yield* config.get()).snapshot === false) return false
    return (yield* instance).project.vcs === "git"
  })

  const findScope = Effect.gen(function* () {
    const { worktree, directory } = yield* instance
    return scopeOf(worktree, directory)
  })

  /** The snapshot repository of the current checkout. */
  const findRepository = Effect.gen(function* () {
    const { worktree, project } = yield* instance
    const { directory, exists } = yield* locate(fs, { data, project: project.id, worktree })
    const paths = { worktree: AbsolutePath.make(worktree), gitDirectory: directory, commonDirectory: directory }
    return { repository: new Git.Repository(paths), exists }
  })

  const cleanup = Effect.fn("Snapshot.cleanup")(function* () {
    // Also where none are taken any more.
    const { repository, exists } = yield* findRepository
    if (!exists) return
    yield* Expiry.expire(git, repository)
  })

  const states = yield* InstanceState.make(
    Effect.fn("Snapshot.state")(function* ({ directory, worktree, project }) {
      yield* Expiry.schedule(cleanup())
      const place = AbsolutePath.make(project.vcs ? worktree : directory)
      return {
        /** The project's own repository, asked for again now and then, since it may be made anew. */
        project: yield* Effect.cachedWithTTL(git.repo.discover(place), "1 minute"),
      }
    }),
  )

  const capture = Effect.fnUntraced(function* (repository: Git.Repository) {
    const ignores = yield* (yield* InstanceState.get(states)).project
    return yield* git.tree.capture({ repository, scopes: [yield* findScope], ignores, maximumUntrackedFileBytes })
  })

  const none: ReadonlySet<RelativePath> = new Set()

  /** Those of the paths that the project ignores by now. */
  const ignoredAmong = Effect.fnUntraced(function* (paths: ReadonlyArray<RelativePath>) {
    const repository = yield* (yield* InstanceState.get(states)).project
    return repository ? yield* git.index.ignored({ repository, paths }) : none
  })

  /** The instance's files that differ between two snapshots, without those that the project ignores. */
  const changedFiles = Effect.fnUntraced(function* (comparison: Git.Comparison) {
    const scope = yield* findScope
    const paths = (yield* git.tree.files(comparison)).filter((path) => isInScope(scope, path))
    const ignored = yield* Effect.orElseSucceed(ignoredAmong(paths), () => none)
    return paths.filter((path) => !ignored.has(path))
  })

  /** Takes a snapshot, in a repository that is made for the first one. */
  const take = Effect.gen(function* () {
    const { repository, exists } = yield* findRepository
    if (!exists) {
      const { worktree, gitDirectory } = repository
      const { project } = yield* InstanceState.get(states)
      yield* git.repo.create({ worktree, gitDirectory, seed: yield* project })
      yield* Effect.logInfo("initialized")
    }
    const hash: string = yield* capture(repository)
    yield* Effect.logInfo("tracking", { hash, cwd: yield* InstanceState.directory, git: repository.gitDirectory })
    return { repository, hash }
  })

  const track = Effect.fn("Snapshot.track")(
    function* () {
      return (yield* isEnabled) ? (yield* take).hash : undefined
    },
    Effect.catch((error) => Effect.as(Effect.logWarning("failed to take snapshot", { error }), undefined)),
  )

  /** What the snapshots have of the files that patches name. */
  const inspect = Effect.fnUntraced(function* (repository: Git.Repository, patches: ReadonlyArray<Patch>) {
    const plan = planRevert(repository.worktree, patches)
    const found = yield* git.tree.inspect({ repository, files: plan })
    return { plan, found }
  })

  const compare = Effect.fnUntraced(function* (from: string, to: string) {
    if (from === to) return []
    const { repository } = yield* findRepository
    const comparison = { repository, from: yield* treeOf(from), to: yield* treeOf(to) }
    const differences = yield* git.tree.diff({
      ...comparison,
      paths: yield* changedFiles(comparison),
      context: PATCH_CONTEXT_LINES,
      // A larger file would take the room of all the others.
      maximumFileBytes: MAX_PATCHES_BYTES,
    })
    return differences.map((difference): FileDiff.Info => {
      const { path, additions, deletions, status } = difference
      return { file: path, patch: filePatch(difference), additions, deletions, status }
    })
  })
  /** A turn is summed up after each of its steps, and few of them change files. */
  const comparisons = yield* Cache.makeWith(
    ([from, to]: readonly [from: string, to: string, directory: string]) => compare(from, to),
    { capacity: 10, timeToLive: (exit) => (Exit.isSuccess(exit) ? "1 minute" : 0) },
  )

  return Service.of({
    init: Effect.fn("Snapshot.init")(() => Effect.asVoid(InstanceState.get(states))),
    isEnabled: () => isEnabled,
    cleanup,

    track,

    patch: Effect.fn("Snapshot.patch")((hash, until) =>
      Effect.gen(function* () {
        const from = yield* treeOf(hash)
        const { repository } = yield* findRepository
        const to = yield* until === undefined ? capture(repository) : treeOf(until)
        const files = yield* changedFiles({ repository, from, to })
        yield* Effect.yieldNow
        return { hash, files: files.map((path) => absolutePath(repository.worktree, path)) }
      }).pipe(
        Effect.catch((error) =>
          Effect.as(Effect.logWarning("failed to get diff", { hash, error }), { hash, files: [] }),
        ),
      ),
    ),

    restore: Effect.fn("Snapshot.restore")(function* (hash) {
      yield* Effect.logInfo("restore", { commit: hash })
      yield* Effect.gen(function* () {
        const tree = yield* treeOf(hash)
        const { repository } = yield* findRepository
        yield* git.tree.checkout({ repository, tree, scope: yield* findScope })
      }).pipe(Effect.catch((error) => Effect.logError("failed to restore snapshot", { snapshot: hash, error })))
    }),

    revert: Effect.fn("Snapshot.revert")(function* (patches, begin = () => Effect.void) {
      const { worktree } = yield* instance
      const files = [...new Set(patches.flatMap((patch) => patch.files))]
      // Without snapshots, what a revert takes away could not be brought back.
      if (!(yield* isEnabled)) return { snapshot: undefined, unrestored: files }
      if (files.length === 0) return { snapshot: yield* track(), unrestored: files }
      return yield* Effect.gen(function* () {
        const { repository, hash: snapshot } = yield* take
        yield* begin(snapshot)
        const { plan, found } = yield* inspect(repository, patches)
        // The new snapshot leaves out what the project ignores by now, so such a file could not be brought back again.
        const kept = yield* Effect.filter([...(yield* ignoredAmong([...plan.keys()]))], (path) =>
          fs.existsSafe(absolutePath(worktree, path)),
        )
        // A snapshot that is gone must not keep the others from being used.
        const isPossible = (path: RelativePath) => found.get(path) !== "unknown" && !kept.includes(path)
        const restored = new Map([...plan].filter(([path]) => isPossible(path)))
        yield* Effect.logInfo("reverting", { hashes: [...new Set(restored.values())], files: restored.size })
        if (restored.size > 0) yield* git.tree.restore({ repository, files: restored })
        BesideCommands.wrote(Array.from(restored.keys(), (path) => absolutePath(repository.worktree, path)))
        return { snapshot, unrestored: files.filter((file) => !restored.has(relativePath(worktree, file))) }
      }).pipe(
        Effect.mapError((error) => {
          const { message } = error
          if (error instanceof Git.OperationError && error.files)
            return new RevertError({ message, files: error.files })
          const names = files.map((file) => relativePath(worktree, file))
          return new RevertError({
            message: `Failed to restore ${names.slice(0, 10).join(", ")}: ${message}`,
            files: names,
          })
        }),
      )
    }),

    same: Effect.fn("Snapshot.same")((from, to, files) =>
      Effect.gen(function* () {
        const { repository } = yield* findRepository
        const changed = new Set(yield* git.tree.files({ repository, from: yield* treeOf(from), to: yield* treeOf(to) }))
        return files.filter((file) => !changed.has(relativePath(repository.worktree, file)))
      }).pipe(
        Effect.catch((error) =>
          Effect.as(Effect.logWarning("failed to compare files", { from, to, error }), [] as ReadonlyArray<string>),
        ),
      ),
    ),

    lacking: Effect.fn("Snapshot.lacking")((patch) =>
      Effect.gen(function* () {
        const { repository, exists } = yield* findRepository
        if (!exists) return patch.files
        const { found } = yield* inspect(repository, [patch])
        const scope = yield* findScope
        return patch.files.filter((file) => {
          const path = relativePath(repository.worktree, file)
          return !isInScope(scope, path) || found.get(path) !== "present"
        })
      }).pipe(
        Effect.catch((error) =>
          Effect.as(Effect.logWarning("failed to look files up", { hash: patch.hash, error }), patch.files),
        ),
      ),
    ),

    diff: Effect.fn("Snapshot.diff")((hash) =>
      Effect.gen(function* () {
        const from = yield* treeOf(hash)
        const { repository } = yield* findRepository
        const to = yield* capture(repository)
        return (yield* git.tree.patch({ repository, from, to, maximumFileBytes: MAX_PATCHES_BYTES })).trim()
      }).pipe(Effect.catch((error) => Effect.as(Effect.logWarning("failed to get diff", { hash, error }), ""))),
    ),

    diffFull: Effect.fn("Snapshot.diffFull")((from, to) =>
      InstanceState.directory.pipe(
        Effect.flatMap((directory) => Cache.get(comparisons, [from, to, directory])),
        Effect.catch((error) => Effect.as(Effect.logWarning("failed to get diff", { from, to, error }), [])),
      ),
    ),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Config.node, FSUtil.node, Git.node, Global.node, Project.node],
})
export const use = serviceUse(Service)

// Records the state of a location's files as Git trees, in the repository that the first generation uses too, and brings
// files of such states back. The project's own repository is never written.
import { relative, resolve, sep } from "node:path"
import { AbsolutePath, RelativePath } from "@zodezidez/schema/base"
import type { FileDiff } from "@zodezidez/schema/revert"
import { Context, Deferred, Effect, Layer, Schema } from "effect"
import * as Config from "./config.ts"
import { makeLocationNode } from "./effect/app-node.ts"
import * as FSUtil from "./fs-util.ts"
import { holdsHome } from "./git/own-folders.ts"
import { locate } from "./git/snapshot-directory.ts"
import * as Expiry from "./git/snapshot-expiry.ts"
import * as Git from "./git.ts"
import * as Global from "./global.ts"
import * as Location from "./location.ts"
import * as BesideCommands from "./snapshot/beside-commands.ts"
import type * as RevertPlan from "./snapshot/revert-plan.ts"

export { TreeID as ID } from "./git.ts"

const Operation = Schema.Literals(["capture", "files", "diff", "preview", "restore"])

export class SnapshotError extends Schema.TaggedError<SnapshotError>()("Snapshot.Error", {
  operation: Operation,
  message: Schema.String,
  cause: Schema.optional(Schema.Defect()),
}) {}

/** The paths are relative to the working tree. */
export type Plan = RevertPlan.Plan<RelativePath>

interface Pair {
  readonly from: string
  readonly to: string
}
interface Lines {
  /** Unchanged lines to show around a change. */
  readonly context?: number | undefined
}
type Diffs = Effect.Effect<ReadonlyArray<FileDiff>, SnapshotError>

/** Ids are taken as they were stored, and checked before Git sees them. Files that the project ignores are never listed. */
export interface Interface {
  /** The top of the working tree. */
  readonly root: () => Effect.Effect<AbsolutePath>
  /** Nothing when snapshots are off or can't be taken. */
  readonly capture: () => Effect.Effect<Git.TreeID | undefined>
  readonly files: (input: Pair) => Effect.Effect<ReadonlyArray<RelativePath>, SnapshotError>
  /** Those of the paths that are the same in two snapshots. What can't be told is none. */
  readonly same: RevertPlan.Same<RelativePath>
  readonly diff: (input: Pair & Lines & { readonly paths?: ReadonlyArray<RelativePath> | undefined }) => Diffs
  /** Those of the paths that the project ignores now, and that a capture therefore leaves out. */
  readonly ignored: (paths: ReadonlyArray<RelativePath>) => Effect.Effect<ReadonlySet<RelativePath>, SnapshotError>
  /** What `restore` would change. */
  readonly preview: (input: Lines & { readonly files: Plan }) => Diffs
  /** A file that its snapshot doesn't have is deleted. */
  readonly restore: (input: { readonly files: Plan }) => Effect.Effect<void, SnapshotError>
  /** Writes every file of a snapshot. Others stay. */
  readonly checkout: (snapshot: string) => Effect.Effect<void, SnapshotError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/Snapshot") {}

const maximumUntrackedFileBytes = 2 * 1024 * 1024

const refuse = (message: string) => Effect.fail({ message })
const failAs =
  (operation: typeof Operation.Type) =>
  <A>(task: Effect.Effect<A, { readonly message: string }>) =>
    Effect.mapError(task, (cause) => new SnapshotError({ operation, message: cause.message, cause }))

const checked = Schema.decodeEffect(Git.TreeID)

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const git = yield* Git.Service
  const { data } = yield* Global.Service
  const { directory, current: location } = yield* Location.Service
  const config = yield* Config.Service
  const isWanted = Config.latest(yield* config.entries(), "snapshots") !== false

  /** Looked for when it is first needed: most locations never take a snapshot. */
  let source: Git.Repository | undefined
  const isEnabled = Effect.gen(function* () {
    return isWanted && !holdsHome(directory) && (yield* location).vcs?.type === "git"
  })

  // A project that is used through the location API alone has no instance that would do this.
  const inUse = yield* Deferred.make<Git.Repository>()
  yield* Effect.forkScoped(
    Effect.flatMap(Deferred.await(inUse), (repository) => Expiry.schedule(Expiry.expire(git, repository))),
  )

  const open = Effect.gen(function* () {
    const { project, vcs } = yield* location
    source ??= vcs && (yield* git.repo.discover(project.directory))
    if (!source) return yield* refuse("Project is not a Git repository")
    const worktree = AbsolutePath.make(yield* fs.resolve(source.worktree))
    const { directory: gitDirectory, exists } = yield* locate(fs, { data, project: project.id, worktree })
    const repository = exists
      ? new Git.Repository({ worktree, gitDirectory, commonDirectory: gitDirectory })
      : yield* git.repo.create({ worktree, gitDirectory, seed: source })
    yield* Deferred.succeed(inUse, repository)
    return { repository, ignores: source, maximumUntrackedFileBytes }
  })

  const compare = Effect.fnUntraced(function* ({ from, to }: Pair, only?: ReadonlyArray<RelativePath>) {
    const { repository, ignores } = yield* open
    const comparison = { repository, from: yield* checked(from), to: yield* checked(to) }
    const changed = from === to ? [] : yield* git.tree.files(comparison)
    const ignored = yield* git.index.ignored({ repository: ignores, paths: changed })
    return { ...comparison, paths: (only ?? changed).filter((path) => !ignored.has(path)) }
  })

  const openFor = Effect.fnUntraced(function* (plan: Plan) {
    if (!(yield* isEnabled)) return yield* refuse("Snapshots are disabled")
    const capture = yield* open
    const { worktree } = capture.repository
    const files = new Map<RelativePath, Git.TreeID>()
    for (const [path, snapshot] of plan) {
      if (!FSUtil.contains(worktree, resolve(worktree, path))) return yield* refuse(`Path escapes the project: ${path}`)
      files.set(path, yield* checked(snapshot))
    }
    return { capture, repository: capture.repository, files }
  })

  const capture = Effect.gen(function* () {
    const capture = yield* open
    const [{ worktree }, own] = [capture.repository, yield* fs.resolve(directory)]
    if (!FSUtil.contains(worktree, own)) return yield* refuse("Location is outside the project")
    const scope = RelativePath.make(relative(worktree, own).split(sep).join("/") || ".")
    return yield* git.tree.capture({ ...capture, scopes: [scope] })
  }).pipe(
    failAs("capture"),
    Effect.catchDefect(Effect.fail),
    Effect.catch((cause) => Effect.as(Effect.logWarning("failed to capture snapshot", { cause }), undefined)),
  )

  return Service.of({
    root: () => Effect.map(location, ({ project, vcs }) => (vcs ? project.directory : directory)),
    capture: Effect.fn("Snapshot.capture")(function* () {
      return (yield* isEnabled) ? yield* capture : undefined
    }),
    files: Effect.fn("Snapshot.files")(function* (pair) {
      return (yield* compare(pair)).paths
    }, failAs("files")),
    same: Effect.fn("Snapshot.same")((from, to, paths) =>
      Effect.gen(function* () {
        const { repository } = yield* open
        const changed = new Set(
          yield* git.tree.files({ repository, from: yield* checked(from), to: yield* checked(to) }),
        )
        return paths.filter((path) => !changed.has(path))
      }).pipe(Effect.catch((cause) => Effect.as(Effect.logWarning("failed to compare files", { cause }), []))),
    ),
    diff: Effect.fn("Snapshot.diff")(function* ({ paths, context, ...pair }) {
      return yield* git.tree.diff({ ...(yield* compare(pair, paths)), context })
    }, failAs("diff")),
    ignored: Effect.fn("Snapshot.ignored")(function* (paths) {
      return yield* git.index.ignored({ repository: (yield* open).ignores, paths })
    }, failAs("files")),
    preview: Effect.fn("Snapshot.preview")(function* ({ files: plan, context }) {
      const { capture, repository, files } = yield* openFor(plan)
      if (files.size === 0) return []
      const current = yield* git.tree.capture({ ...capture, scopes: [...files.keys()] })
      return yield* git.tree.preview({ repository, current, files, context })
    }, failAs("preview")),
    restore: Effect.fn("Snapshot.restore")(function* ({ files }) {
      const found = yield* openFor(files)
      yield* git.tree.restore(found)
      BesideCommands.wrote(Array.from(files.keys(), (path) => resolve(found.repository.worktree, path)))
    }, failAs("restore")),
    checkout: Effect.fn("Snapshot.checkout")(function* (snapshot) {
      yield* git.tree.checkout({ repository: (yield* open).repository, tree: yield* checked(snapshot) })
    }, failAs("restore")),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({
  service: Service,
  layer,
  deps: [Config.node, FSUtil.node, Global.node, Git.node, Location.node],
})

// Records the state of a project's files as trees of a snapshot repository, compares such states and brings them back.
import { randomUUID } from "node:crypto"
import { join } from "node:path"
import type { RelativePath } from "@zodezidez/schema/base"
import { Clock, Effect, Option } from "effect"
import type * as FSUtil from "../fs-util.ts"
import * as Hash from "../util/hash.ts"
import * as SharedRun from "../util/shared-run.ts"
import type { Interface } from "./contract.ts"
import type { FileModes } from "./file-modes.ts"
import type { LeftOut } from "./left-out.ts"
import { type OperationOptions, onRepository } from "./operation.ts"
import { holdsHome } from "./own-folders.ts"
import * as Restoration from "./restoration.ts"
import { batches, type Git, items } from "./runner.ts"
import { type Operation, type OperationError, type Repository, TreeID } from "./schema.ts"
import type { RefreshAll } from "./snapshot-index.ts"
import type { SnapshotLock } from "./snapshot-lock.ts"
import { upgrade } from "./snapshot-repository.ts"
import type { SeedIndex } from "./snapshot-seed.ts"
import * as TreeDiff from "./tree-diff.ts"

/** States are kept for some days, so the references to them are filed by the day on which they were recorded last. */
const references = "refs/snapshots/"
/**
 * The date is in UTC with its parts from largest to smallest, so days compare as text in the order
 * of time. `expire` relies on that.
 */
const day = (millis: number) => new Date(millis).toISOString().slice(0, 10)

/** Working files of this system beside the states. They outlive only a process that was killed. */
const leftover = /^(?:preview|restore|rules)-/

/** Git takes larger files for binary ones, which have no patch. */
const upTo = (bytes: number | undefined) => (bytes === undefined ? [] : [`core.bigFileThreshold=${bytes}`])

interface Parts {
  readonly refreshAll: RefreshAll
  readonly leftOut: LeftOut
  readonly modes: FileModes
  readonly seedIndex: SeedIndex
}

export const make = (
  git: Git,
  fs: FSUtil.Interface,
  lock: SnapshotLock,
  { refreshAll, leftOut, modes, seedIndex }: Parts,
): Interface["tree"] => {
  const { lookUp, inspect, apply, differing } = Restoration.make(git, fs, { leftOut, modes })
  const share = SharedRun.make<TreeID, OperationError>()

  // Has Git store the index as a tree and answers its ID. With `GIT_INDEX_FILE` in `env` it is
  // another index than the repository's own, as `preview` needs. Git ends the ID with a line
  // break, hence the trimming.
  const writeTree = (repository: Repository, operation: Operation, env?: Record<string, string>) =>
    Effect.map(onRepository(git, operation, repository, ["write-tree"], { env }), ({ stdout }) =>
      TreeID.make(stdout.toString().trim()),
    )

  /** For each repository, the index and the modes from which a state was written last, by the digest of the index. */
  const written = new Map<string, { readonly index: string; readonly modes: string; readonly state: TreeID }>()

  /** The state that the index and the modes describe, known when no file has changed. The caller holds the lock. */
  const currentState = Effect.fnUntraced(function* (repository: Repository) {
    // The record in `written` is filed by the directory of the snapshot repository, so several
    // repositories don't get in each other's way.
    const { gitDirectory } = repository
    const digest = Effect.map(fs.readFile(join(gitDirectory, "index")), Hash.sha256)
    // An index that can't be read gives undefined. That matches no record, since only real digests
    // are stored below.
    const digestIfAny = Effect.orElseSucceed(digest, () => undefined)
    const known = written.get(gitDirectory)
    const text = yield* modes.text(repository)
    // The modes are compared first, because the index has to be read and hashed only if they are
    // the same. A tree is written unless both match.
    if (known && known.modes === text && known.index === (yield* digestIfAny)) return known.state
    const state = yield* modes.state(repository, yield* writeTree(repository, "write_tree"), text)
    // Read anew, since Git notes the tree in the index.
    const index = yield* digestIfAny
    // Without a digest an earlier record stays. It can still be right only for exactly the index
    // and modes it names.
    if (index) written.set(gitDirectory, { index, modes: text, state })
    return state
  })

  // Two quick runs of Git find which files differ and by how many lines. Patches are then fetched
  // in batches until the room for them is used up, and joined to the changes by path. With `paths`
  // the answer has one entry for each of them, in the order given; without, it has what Git found.
  const diff: Interface["tree"]["diff"] = Effect.fn("Git.tree.diff")(function* ({
    repository,
    from,
    to,
    paths,
    context = 3,
    maximumFileBytes,
  }) {
    // An empty list asks for nothing. Without this line Git would get no path after `--` and would
    // compare the whole trees.
    if (paths?.length === 0) return []
    const compare = (format: ReadonlyArray<string>, files: ReadonlyArray<string>, options: OperationOptions = {}) =>
      onRepository(git, "diff", repository, ["diff", ...format, "--no-renames", from, to, "--", ...files], options)

    // Too many paths for a command line are picked from the whole difference.
    const [some = [], ...more] = batches(paths ?? [])
    // More than one batch leaves `files` empty, so Git compares everything and the asked paths are
    // looked up in the result further down.
    const files = more.length === 0 ? some.map(Restoration.tidy) : []
    // Both runs must get the same files, since `TreeDiff.parse` pairs their outputs by position.
    const outputs = yield* Effect.all(
      { statuses: compare(["--name-status", "-z"], files), counts: compare(["--numstat", "-z"], files) },
      { concurrency: "unbounded" },
    )
    const found = TreeDiff.parse({ statuses: outputs.statuses.stdout, counts: outputs.counts.stdout })
    // Git's own spelling of a path is the key here, so each look-up below goes through `tidy`,
    // while the answer keeps the path as the caller wrote it.
    const known = new Map<string, TreeDiff.Change>(found.map((change) => [change.path, change]))
    // Stands for an asked path in which the two trees don't differ.
    const unchanged = { status: "modified", additions: 0, deletions: 0 } as const
    const changes = paths?.map((path) => ({ ...(known.get(Restoration.tidy(path)) ?? unchanged), path })) ?? found

    const patches = new Map<string, string>()
    const options = { settings: upTo(maximumFileBytes) }
    // One budget for all batches of both groups. If edits take 480,000 bytes, added and deleted
    // files share the other 20,000.
    let room = TreeDiff.MAX_PATCHES_BYTES
    // Edits come first: an installed package would leave no room for them.
    const isEdit = ({ status }: TreeDiff.Change) => status === "modified"
    // `fitting` runs when a group's turn comes, so the second group is measured against what the
    // first has left.
    for (const group of [changes.filter(isEdit), changes.filter((change) => !isEdit(change))]) {
      for (const batch of batches(TreeDiff.fitting(group, room).map(({ path }) => Restoration.tidy(path)))) {
        if (room === 0) break
        const format = ["--patch-with-raw", "-z", `--unified=${context}`]
        const { stdout, stdoutTruncated } = yield* compare(format, batch, { ...options, maxOutputBytes: room })
        for (const [path, patch] of TreeDiff.parsePatches(stdout, stdoutTruncated)) patches.set(path, patch)
        // What Git prints before the patches counts too: after 120,000 bytes of output, 380,000 of
        // 500,000 are left. A cut output sets the room to 0, which ends this group and lets
        // nothing of the next one fit.
        room = stdoutTruncated ? 0 : room - stdout.length
      }
    }
    // The patch is empty for a file that didn't fit, was cut off, is binary or is larger than
    // `maximumFileBytes`. Its counts are still there.
    return changes.map((change) => ({ ...change, patch: patches.get(Restoration.tidy(change.path)) ?? "" }))
  })

  /** Makes the index of a snapshot repository anew, for when nothing can be recorded with the one that is there. */
  const renewIndex = Effect.fnUntraced(function* (repository: Repository, project: Repository | undefined) {
    // The remembered state and modes belong to the old index, so they go before a new one is read.
    written.delete(repository.gitDirectory)
    yield* modes.forget(repository)
    const read = (...args: ReadonlyArray<string>) => onRepository(git, "refresh", repository, ["read-tree", ...args])
    // The ID is asked of the project, but the tree is read into the index of the snapshot
    // repository.
    const head = project && onRepository(git, "refresh", project, ["rev-parse", "--verify", "HEAD^{tree}"])
    const tree = head && Effect.map(head, ({ stdout }) => stdout.toString().trim())
    // A project without a commit has no such tree, and reading one can fail as well. Either way
    // the index starts empty.
    yield* Effect.catch(tree ? Effect.flatMap(tree, (id) => read(id)) : read("--empty"), () => read("--empty"))
  })

  return {
    write: Effect.fn("Git.tree.write")((repository) => writeTree(repository, "write_tree")),

    capture: Effect.fn("Git.tree.capture")(({ scopes, ...options }) => {
      // Brings the index up to date, writes the state and refers to it, all under the "refresh"
      // lock that `currentState` needs. If that fails, the index is made anew and everything is
      // recorded once more; a second failure goes to the caller.
      const { repository } = options
      const record = Effect.fnUntraced(function* (scopes: ReadonlyArray<string>) {
        yield* refreshAll(scopes, options)
        const tree = yield* currentState(repository)
        // Git deletes what nothing refers to by the age of its parts, which may be older than the state.
        const reference = `${references}${day(yield* Clock.currentTimeMillis)}/${tree}`
        // The state has been filed today already, so Git needn't run. After `gc` has packed the
        // references the file is missing, and setting the same reference again does no harm.
        if (yield* fs.existsSafe(join(repository.gitDirectory, reference))) return tree
        yield* onRepository(git, "write_tree", repository, ["update-ref", reference, tree])
        return tree
      })
      // A new index knows nothing of uncommitted work, wherever that is. A whole home would take too long.
      const recordAll = record(holdsHome(repository.worktree) ? scopes : ["."])
      const recordSafely = Effect.gen(function* () {
        // A failed upgrade counts as none, and recording goes on with the index that is there.
        const isOld = yield* Effect.orElseSucceed(upgrade(fs, repository), () => false)
        if (!isOld) return yield* record(scopes)
        // After an upgrade all files are recorded, not just `scopes`, and seeding has to come
        // before that.
        if (options.ignores) yield* seedIndex(repository, options.ignores)
        return yield* recordAll
      }).pipe(
        Effect.catch((error) =>
          Effect.logWarning("making the snapshot index anew", { repository: repository.gitDirectory, error }).pipe(
            Effect.andThen(renewIndex(repository, options.ignores)),
            Effect.andThen(recordAll),
          ),
        ),
      )
      // Calls with equal scopes and options have the same key; the same scopes in another order
      // have a different one. `begin` runs once the lock is held, before any file is looked at.
      return share(JSON.stringify([scopes, options]), (begin) =>
        lock("refresh", repository.gitDirectory)(Effect.andThen(begin, recordSafely)),
      )
    }),

    files: Effect.fn("Git.tree.files")(function* ({ repository, from, to }) {
      const args = ["diff", "--name-only", "--no-renames", "-z", from, to, "--"]
      const { stdout } = yield* onRepository(git, "list_files", repository, args)
      // Here a name has one character for each byte, so names that aren't valid UTF-8 stay
      // distinct. Files of which only the modes changed are added, and the set drops those that
      // both sources name.
      const names = new Set([...items(stdout, "latin1"), ...(yield* modes.changed(repository, from, to))])
      // Turns the bytes back into text: "é" came as two characters, one for each of its bytes, and
      // is one again.
      return [...names].map((name) => Buffer.from(name, "latin1").toString() as RelativePath)
    }),

    diff,

    patch: Effect.fn("Git.tree.patch")(function* ({ repository, from, to, maximumFileBytes }) {
      // Unlike `diff`, this gives one text for all files and shows a moved file as a rename.
      const options = { settings: upTo(maximumFileBytes), maxOutputBytes: TreeDiff.MAX_PATCHES_BYTES }
      const args = ["diff", "--find-renames", from, to, "--"]
      const { stdout, stdoutTruncated } = yield* onRepository(git, "diff", repository, args, options)
      // The last patch of a cut output is incomplete and is dropped. If the first one alone is too
      // large, the result is empty.
      return stdoutTruncated ? TreeDiff.splitPatches(stdout).slice(0, -1).join("") : stdout.toString()
    }),

    preview: Effect.fn("Git.tree.preview")(function* ({ repository, current, files, context }) {
      // An index of its own leaves the real one, and the digest in `written`, as they are. The
      // prefix lets `expire` find the file if the process is killed before it is removed.
      const temporary = join(repository.gitDirectory, `preview-${randomUUID()}.index`)
      const env = { GIT_INDEX_FILE: temporary }
      const run = (args: ReadonlyArray<string>, stdin?: Buffer) =>
        onRepository(git, "diff", repository, args, { env, stdin })
      // Starts from the current tree, puts the planned files over it in the temporary index,
      // writes that as a tree and compares the two. The worktree isn't written to.
      return yield* Effect.gen(function* () {
        yield* run(["read-tree", current])
        yield* run(
          ["update-index", "-z", "--index-info"],
          Restoration.indexInput(yield* lookUp(repository, files), current.length),
        )
        // No reference is made to this tree, so a later `gc` may delete it.
        const to = yield* writeTree(repository, "diff", env)
        return yield* diff({ repository, from: current, to, paths: [...files.keys()], context })
      }).pipe(
        Effect.ensuring(Effect.ignore(fs.remove(temporary, { force: true }))),
        lock("diff", repository.gitDirectory),
      )
    }),

    inspect: Effect.fn("Git.tree.inspect")(({ repository, files }) => inspect(repository, files)),

    restore: Effect.fn("Git.tree.restore")(function* ({ repository, files }) {
      // The look-up happens under the same lock as the changes, so no other holder gets in
      // between. An interruption can't stop the work halfway, though it may still end the wait for
      // the lock.
      yield* lookUp(repository, files).pipe(
        Effect.flatMap((planned) => apply(repository, planned)),
        Effect.uninterruptible,
        lock("restore", repository.gitDirectory),
      )
    }),

    checkout: Effect.fn("Git.tree.checkout")(function* ({ repository, tree, scope = "." as RelativePath }) {
      // The index remembers which files are as the state has them, so only the others are written.
      yield* differing(repository, tree, scope).pipe(
        Effect.flatMap((files) => apply(repository, files)),
        Effect.uninterruptible,
        lock("restore", repository.gitDirectory),
      )
    }),

    expire: Effect.fn("Git.tree.expire")(function* ({ repository, days }) {
      // Removes old working files first, then old references, and has Git delete what is left
      // without one.
      const run = (args: ReadonlyArray<string>, stdin?: string) =>
        onRepository(git, "expire", repository, args, { stdin: stdin && Buffer.from(stdin) })
      const { gitDirectory } = repository
      yield* Effect.gen(function* () {
        // A day has 86,400,000 milliseconds, so 7 days put the limit 604,800,000 before now.
        const limit = (yield* Clock.currentTimeMillis) - days * 86_400_000
        for (const name of yield* Effect.orElseSucceed(fs.readDirectory(gitDirectory), () => [])) {
          if (!leftover.test(name)) continue
          const path = join(gitDirectory, name)
          // A file whose time of change isn't known is kept.
          const isOld = Effect.map(fs.stat(path), ({ mtime }) => Option.exists(mtime, (time) => time.getTime() < limit))
          // One that can't be looked at or removed doesn't stop the others.
          yield* Effect.ignore(Effect.when(fs.remove(path, { recursive: true }), isOld))
        }
        const { stdout } = yield* run(["for-each-ref", "--format=%(refname)", references])
        // This has no "/" after the day, so references of the limit's own day are longer, sort
        // behind it and stay. With 7 days, a run on the 20th keeps the 13th and drops the 12th.
        const oldest = references + day(limit)
        const expired = stdout
          .toString()
          .split("\n")
          .filter((name) => name !== "" && name < oldest)
        // The names go through the input, as there may be too many for a command line. Git deletes
        // all of them or none.
        yield* run(["update-ref", "--stdin"], expired.map((name) => `delete ${name}\n`).join(""))
        // Must follow the deletion, because what a reference still reaches isn't pruned.
        yield* run(["gc", "--quiet", `--prune=${days}.days`])
      }).pipe(lock("expire", repository.gitDirectory))
    }),
  }
}

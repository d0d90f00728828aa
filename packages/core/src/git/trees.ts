// Records the state of a project's files as trees of a snapshot repository, compares such states and brings them back.
import { randomUUID } from "node:crypto"
import { join, posix } from "node:path"
import type { RelativePath } from "@zodezidez/schema/base"
import type { FileDiff } from "@zodezidez/schema/revert"
import { Effect } from "effect"
import type * as FSUtil from "../fs-util.ts"
import type { FilePlan, Interface } from "../git.ts"
import { contains } from "../util/path.ts"
import { onRepository } from "./operation.ts"
import { batches, type Git, items, toInput } from "./runner.ts"
import { type Operation, OperationError, type Repository, TreeID } from "./schema.ts"
import type { RefreshAll } from "./snapshot-index.ts"
import type { SnapshotLock } from "./snapshot-lock.ts"
import * as TreeDiff from "./tree-diff.ts"
import * as WorkingFile from "./working-file.ts"

interface PlannedFile {
  readonly path: RelativePath
  /** Whether the planned state has the file. */
  readonly exists: boolean
  /** What puts the file into an index, or takes it out. */
  readonly entry: string
}

const tidy = (path: string) => posix.normalize(path).replace(/\/$/, "")

const indexInput = (files: ReadonlyArray<PlannedFile>) =>
  toInput(files.map(({ path, entry }) => `${entry}\t${tidy(path)}`))

export const make = (git: Git, fs: FSUtil.Interface, lock: SnapshotLock, refreshAll: RefreshAll): Interface["tree"] => {
  const writeTree = (repository: Repository, operation: Operation, env?: Record<string, string>) =>
    Effect.map(onRepository(git, operation, repository, ["write-tree"], { env }), ({ stdout }) =>
      TreeID.make(stdout.toString().trim()),
    )

  const diff: Interface["tree"]["diff"] = Effect.fn("Git.tree.diff")(function* ({
    repository,
    from,
    to,
    paths,
    context = 3,
  }) {
    if (paths?.length === 0) return []
    // Too many paths for a command line are picked from the whole difference.
    const [some = [], ...more] = batches(paths ?? [])
    const files = more.length === 0 ? some.map(tidy) : []
    const compare = (...format: ReadonlyArray<string>) =>
      Effect.map(
        onRepository(git, "diff", repository, ["diff", ...format, "--no-renames", from, to, "--", ...files]),
        ({ stdout }) => stdout,
      )
    const outputs = yield* Effect.all(
      {
        statuses: compare("--name-status", "-z"),
        counts: compare("--numstat", "-z"),
        patches: compare(`--unified=${context}`),
      },
      { concurrency: "unbounded" },
    )
    const differences = TreeDiff.parse(outputs)
    if (!paths) return differences
    const known = new Map<string, FileDiff>(differences.map((difference) => [difference.path, difference]))
    const unchanged = { status: "modified", additions: 0, deletions: 0, patch: "" } as const
    return paths.map((path): FileDiff => ({ ...(known.get(tidy(path)) ?? unchanged), path }))
  })

  const lookUp = Effect.fnUntraced(function* (repository: Repository, plan: FilePlan) {
    const failed = (message: string) =>
      new OperationError({ operation: "restore", directory: repository.worktree, message })
    const entries = new Map<string, string>()
    for (const [tree, files] of Map.groupBy(plan, ([, tree]) => tree)) {
      for (const paths of batches(files.map(([path]) => tidy(path)))) {
        const { stdout } = yield* onRepository(git, "restore", repository, ["ls-tree", "-z", tree, "--", ...paths])
        for (const item of items(stdout)) {
          const path = item.slice(item.indexOf("\t") + 1)
          const match = /^(\d+) +\w+ +([0-9a-f]+)\t/.exec(item)
          if (!match) return yield* failed(`Invalid tree entry for ${path}`)
          entries.set(`${tree} ${path}`, `${match[1]} ${match[2]}`)
        }
      }
    }
    return [...plan].map(([path, tree]): PlannedFile => {
      const entry = entries.get(`${tree} ${tidy(path)}`)
      return { path, exists: entry !== undefined, entry: entry ?? `0 ${"0".repeat(tree.length)}` }
    })
  })

  const remove = Effect.fnUntraced(function* ({ worktree }: Repository, path: RelativePath) {
    const failed = (cause?: unknown) =>
      new OperationError({ operation: "restore", directory: worktree, message: `Failed to remove ${path}`, cause })
    const target = join(worktree, path)
    if (target === join(worktree) || !contains(worktree, target)) return yield* failed()
    // What lies behind a link is another file, which may not even be the project's.
    if (!(yield* WorkingFile.isReachable(worktree, target))) return
    yield* Effect.mapError(fs.remove(target, { recursive: true, force: true }), failed)
  })

  return {
    write: Effect.fn("Git.tree.write")((repository) => writeTree(repository, "write_tree")),

    capture: Effect.fn("Git.tree.capture")(function* ({ scopes, ...options }) {
      const { repository } = options
      return yield* refreshAll(scopes, options).pipe(
        Effect.andThen(writeTree(repository, "write_tree")),
        lock("refresh", repository.gitDirectory),
      )
    }),

    files: Effect.fn("Git.tree.files")(function* ({ repository, from, to }) {
      const args = ["diff", "--name-only", "--no-renames", "-z", from, to, "--"]
      const { stdout } = yield* onRepository(git, "list_files", repository, args)
      return items(stdout) as Array<RelativePath>
    }),

    diff,

    preview: Effect.fn("Git.tree.preview")(function* ({ repository, current, files, context }) {
      const temporary = join(repository.gitDirectory, `preview-${randomUUID()}.index`)
      const env = { GIT_INDEX_FILE: temporary }
      const run = (args: ReadonlyArray<string>, stdin?: Buffer) =>
        onRepository(git, "diff", repository, args, { env, stdin })
      return yield* Effect.gen(function* () {
        yield* run(["read-tree", current])
        yield* run(["update-index", "-z", "--index-info"], indexInput(yield* lookUp(repository, files)))
        const to = yield* writeTree(repository, "diff", env)
        return yield* diff({ repository, from: current, to, paths: [...files.keys()], context })
      }).pipe(
        Effect.ensuring(Effect.ignore(fs.remove(temporary, { force: true }))),
        lock("diff", repository.gitDirectory),
      )
    }),

    restore: Effect.fn("Git.tree.restore")(function* ({ repository, files }) {
      yield* Effect.gen(function* () {
        const planned = yield* lookUp(repository, files)
        // First, since a file may have to make room for a directory of its name, or the other way round.
        for (const { path, exists } of planned) if (!exists) yield* remove(repository, path)
        const present = planned.filter(({ exists }) => exists)
        if (present.length === 0) return
        yield* onRepository(git, "restore", repository, ["update-index", "-z", "--index-info"], {
          stdin: indexInput(present),
        })
        yield* onRepository(git, "restore", repository, ["checkout-index", "--force", "-u", "-z", "--stdin"], {
          stdin: toInput(present.map(({ path }) => tidy(path))),
        })
      }).pipe(lock("restore", repository.gitDirectory))
    }),

    checkout: Effect.fn("Git.tree.checkout")(function* ({ repository, tree }) {
      // The index remembers which files are as the state has them, so only the others are written.
      yield* onRepository(git, "restore", repository, ["read-tree", "--reset", tree]).pipe(
        Effect.andThen(onRepository(git, "restore", repository, ["checkout-index", "--all", "--force", "-u"])),
        lock("restore", repository.gitDirectory),
      )
    }),
  }
}

// Makes snapshot repositories: Git directories of our own that record a project's files without touching the project's
// repository. A new one starts from what the project's repository knows, so that only changes are read and stored.
import { join } from "node:path"
import { Effect } from "effect"
import type * as FSUtil from "../fs-util.ts"
import type { Interface } from "./contract.ts"
import { onRepository } from "./operation.ts"
import type { Git } from "./runner.ts"
import { OperationError, Repository } from "./schema.ts"
import { isUsable } from "./snapshot-directory.ts"
import type { SnapshotLock } from "./snapshot-lock.ts"
import type { SeedIndex } from "./snapshot-seed.ts"

/** What the user sets for all repositories could have Git take a changed file for the old one. */
const trust = `[core]
	ignoreStat = false
	trustctime = true
	checkStat = default
	sparseCheckout = false
`
const settings = `${trust}[core]
	autocrlf = false
	longpaths = true
	symlinks = true
	fsmonitor = false
[feature]
	manyFiles = true
[index]
	version = 4
	threads = true
[core]
	untrackedCache = true
`

// What comes back from a snapshot is what was there: no line endings, encodings or placeholders of the project's choice.
const attributes = "* -text !eol !filter !ident !working-tree-encoding\n"

/**
 * Whether a repository of an earlier version was found and settled. Its index may still take the project's word for files.
 */
export const upgrade = Effect.fnUntraced(function* (fs: FSUtil.Interface, { gitDirectory }: Repository) {
  const file = join(gitDirectory, "config")
  const current = yield* fs.readFileString(file)
  if (current.includes(trust)) return false
  yield* fs.writeFileString(file, current + trust)
  return true
})

export const make = (
  git: Git,
  fs: FSUtil.Interface,
  lock: SnapshotLock,
  seedIndex: SeedIndex,
): Interface["repo"]["create"] => {
  const build = Effect.fnUntraced(function* (repository: Repository, seed: Repository | undefined) {
    const directory = repository.gitDirectory
    const attempt = (message: string) =>
      Effect.mapError((cause: unknown) => new OperationError({ operation: "create", directory, message, cause }))
    yield* Effect.andThen(
      fs.makeDirectory(join(directory, "info"), { recursive: true }),
      fs.writeFileString(join(directory, "info", "attributes"), attributes),
    ).pipe(attempt("Failed to create Git storage"))

    const env: Record<string, string> = {}
    if (seed) {
      const objects = join(directory, "objects", "info")
      yield* Effect.andThen(
        fs.makeDirectory(objects, { recursive: true }),
        fs.writeFileString(join(objects, "alternates"), `${join(seed.commonDirectory, "objects")}\n`),
      ).pipe(attempt("Failed to configure shared Git objects"))
      yield* seedIndex(repository, seed)
      const format = yield* onRepository(git, "create", seed, ["rev-parse", "--show-object-format"])
      env.GIT_DEFAULT_HASH = format.stdout.toString().trim()
    }
    // What an unfinished attempt left behind would be taken for settled.
    yield* Effect.andThen(
      fs.remove(join(directory, "HEAD"), { force: true }),
      fs.writeFileString(join(directory, "config"), settings),
    ).pipe(attempt("Failed to create Git storage"))
    // This writes HEAD, by which callers tell a repository that is there, so it comes last.
    yield* onRepository(git, "create", repository, ["init", "--template="], { env })
  })

  return Effect.fn("Git.repo.create")(function* ({ worktree, gitDirectory, seed }) {
    const repository = new Repository({ worktree, gitDirectory, commonDirectory: gitDirectory })
    // Another task or process may have made it in the meantime.
    const missing = Effect.map(isUsable(fs, gitDirectory), (usable) => !usable)
    yield* Effect.when(build(repository, seed), missing).pipe(lock("create", gitDirectory))
    return repository
  })
}

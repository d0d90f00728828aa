// Makes snapshot repositories: Git directories of our own that record a project's files without touching the project's
// repository. A new one starts from what the project's repository knows, so that only changes are read and stored.
import { join } from "node:path"
import type { AbsolutePath } from "@zodezidez/schema/base"
import { Effect } from "effect"
import type * as FSUtil from "../fs-util.ts"
import type { Interface } from "./contract.ts"
import { copyIndex } from "./index-copy.ts"
import { onRepository } from "./operation.ts"
import { type Git, items } from "./runner.ts"
import { OperationError, Repository } from "./schema.ts"
import { isUsable } from "./snapshot-directory.ts"
import type { SnapshotLock } from "./snapshot-lock.ts"
import * as WorkingFile from "./working-file.ts"

const settings = `[core]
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

/** An entry of an index; the path has one character for each byte. */
interface Entry {
  readonly mode: string
  readonly object: string
  readonly stage: string
  readonly path: string
}

const parseEntry = (item: string): Entry => {
  const [mode = "", object = "", stage = ""] = item.split(/[ \t]/, 3)
  return { mode, object, stage, path: item.slice(item.indexOf("\t") + 1) }
}

/**
 * The line that corrects an entry taken over from the project, if it needs one. An entry stands for a file as long as
 * the file doesn't change, so its object must hold what the file holds.
 */
export const correction = ({ mode, object, stage, path }: Entry, file?: number, stored?: number) => {
  const removal = `0 ${"0".repeat(object.length)}\t${path}\0`
  // A conflict is not a state that can be recorded.
  if (stage !== "0") return removal
  if (file === undefined || stored === undefined || file === stored) return ""
  // A large file whose content the project keeps elsewhere counts as a new one, for which there are size limits.
  return file > 4 * stored ? removal : `${mode} ${object}\t${path}\0`
}

export const make = (git: Git, fs: FSUtil.Interface, lock: SnapshotLock): Interface["repo"]["create"] => {
  /** Takes the project's index over, or nothing when it is of no use. */
  const seedIndex = Effect.fnUntraced(function* (seed: Repository, gitDirectory: AbsolutePath) {
    const index = join(gitDirectory, "index")
    const run = (args: ReadonlyArray<string>, stdin?: Buffer) =>
      onRepository(git, "create", seed, args, { stdin, env: { GIT_INDEX_FILE: index } })

    const correct = Effect.gen(function* () {
      const { stdout } = yield* run(["ls-files", "--stage", "-z"])
      const entries = items(stdout, "latin1").map(parseEntry)
      const files = yield* WorkingFile.sizes(
        seed.worktree,
        entries.map(({ path }) => path),
      )
      // Objects of files that are not there may be on a server only, and asking would fetch them.
      const present = entries.filter((_, position) => files[position] !== undefined)
      const objects = Buffer.from(present.map(({ object }) => `${object}\n`).join(""))
      const sizes = (yield* run(["cat-file", "--batch-check=%(objectsize)"], objects)).stdout.toString().split("\n")
      const stored = new Map(present.map((entry, position) => [entry, Number(sizes[position])]))
      const corrections = entries.map((entry, position) => correction(entry, files[position], stored.get(entry)))
      // The shared half of a split index is not in the snapshot repository.
      yield* run(
        ["update-index", "--no-split-index", "-z", "--index-info"],
        Buffer.from(corrections.join(""), "latin1"),
      )
    })

    yield* copyIndex(fs, join(seed.gitDirectory, "index"), index).pipe(
      Effect.andThen(correct),
      Effect.catch(() => Effect.ignore(fs.remove(index, { force: true }))),
    )
  })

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
      yield* seedIndex(seed, directory)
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

// Brings the index of a snapshot repository up to date with the project's files, and asks a project what it ignores.
// Names go from Git to Git byte by byte, so a file whose name is not valid text is recorded like any other.
import type { RelativePath } from "@zodezidez/schema/base"
import { Effect } from "effect"
import type { Capture, Interface } from "../git.ts"
import { onRepository } from "./operation.ts"
import { batches, complaint, type Git, items, toInput } from "./runner.ts"
import { OperationError, type Repository } from "./schema.ts"
import * as WorkingFile from "./working-file.ts"

const toBytes = (path: string) => Buffer.from(path).toString("latin1")
const toText = (bytes: string) => Buffer.from(bytes, "latin1").toString() as RelativePath

/** Brings the index up to date below all scopes at once. */
export type RefreshAll = (
  scopes: ReadonlyArray<string>,
  options: Capture,
) => Effect.Effect<{ readonly skipped: ReadonlyArray<RelativePath> }, OperationError>

export const make = (git: Git): Interface["index"] & { readonly refreshAll: RefreshAll } => {
  /** A colon at the start would be read as a rule for the rest of the name. */
  const question = (path: string) => (path.startsWith(":") ? `./${path}` : path)
  const answered = (path: string) => (path.startsWith("./:") ? path.slice(2) : path)

  const ignoredNames = (
    repository: Repository,
    names: ReadonlyArray<string>,
  ): Effect.Effect<Array<string>, OperationError> =>
    Effect.gen(function* () {
      if (names.length === 0) return []
      const { worktree: directory } = repository
      const failed = (message: string, cause?: unknown) =>
        new OperationError({ operation: "list_files", directory, message, cause })
      const result = yield* git(["check-ignore", "--no-index", "--stdin", "-z"], {
        repository,
        stdin: toInput(names.map(question), "latin1"),
      }).pipe(Effect.mapError((cause) => failed(cause.message, cause)))
      if (result.exitCode <= 1) return items(result.stdout, "latin1").map(answered)
      // One name that leads through a link or into a submodule ends the whole answer; it is not ignored itself.
      const message = complaint(result, "Failed to check ignored paths")
      if (!/beyond a symbolic link|is in submodule/.test(message)) return yield* failed(message)
      if (names.length === 1) return []
      const middle = names.length >> 1
      const halves = [names.slice(0, middle), names.slice(middle)]
      return (yield* Effect.forEach(halves, (half) => ignoredNames(repository, half))).flat()
    })

  const refreshAll: RefreshAll = Effect.fnUntraced(function* (scopes, options) {
    const { repository, ignores, maximumUntrackedFileBytes: limit } = options
    const run = (args: ReadonlyArray<string>, names?: ReadonlyArray<string>) =>
      onRepository(git, "refresh", repository, args, { stdin: names && toInput(names, "latin1") })
    const list = (...args: ReadonlyArray<string>) =>
      Effect.map(
        Effect.forEach(batches(scopes), (paths) => run([...args, "-z", "--", ...paths])),
        (results) => results.flatMap(({ stdout }) => items(stdout, "latin1")),
      )
    const [statuses, others] = yield* Effect.all(
      [list("diff-files", "--name-status"), list("ls-files", "--others", "--exclude-standard")],
      { concurrency: "unbounded" },
    )

    const deleted: Array<string> = []
    const present = new Set<string>()
    for (let index = 0; index + 1 < statuses.length; index += 2) {
      const name = statuses[index + 1]!
      if (statuses[index] === "D") deleted.push(name)
      else present.add(name)
    }
    // A repository inside the project is listed as a directory. Its files are not this project's.
    const untracked = others.filter((name) => !name.endsWith("/") && !present.has(name))
    const candidates = [...present, ...untracked]

    const ignored = new Set(ignores && (yield* Effect.orElseSucceed(ignoredNames(ignores, candidates), () => [])))
    const fresh = limit ? untracked.filter((name) => !ignored.has(name)) : []
    const sizes = yield* WorkingFile.sizes(repository.worktree, fresh)
    const skipped = new Set(fresh.filter((_, index) => (sizes[index] ?? 0) > (limit ?? 0)))

    const removed = [...deleted, ...ignored, ...skipped]
    if (removed.length > 0) yield* run(["update-index", "--force-remove", "-z", "--stdin"], removed)
    const staged = candidates.filter((name) => !ignored.has(name) && !skipped.has(name))
    if (staged.length > 0) {
      yield* run(["update-index", "--add", "--remove", "--replace", "-z", "--stdin"], staged).pipe(
        // That records all files or none. Those that can't be read must not keep the others out.
        Effect.catch(() =>
          onRepository(
            git,
            "refresh",
            repository,
            ["add", "--all", "--sparse", "--ignore-errors", "--pathspec-from-file=-", "--pathspec-file-nul"],
            { stdin: toInput(staged, "latin1"), accept: [1] },
          ),
        ),
      )
    }
    return { skipped: [...skipped].map(toText) }
  })

  return {
    refreshAll,
    refresh: Effect.fn("Git.index.refresh")(({ scope, ...options }) => refreshAll([scope], options)),
    ignored: Effect.fn("Git.index.ignored")(function* ({ repository, paths }) {
      const names = yield* ignoredNames(repository, paths.map(toBytes))
      return new Set(names.map(toText))
    }),
  }
}

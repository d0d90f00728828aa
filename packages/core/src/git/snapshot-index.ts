// Brings the index of a snapshot repository up to date with the project's files, and asks a project what it ignores.
// Names go from Git to Git byte by byte, so a file whose name is not valid text is recorded like any other.
import type { RelativePath } from "@zodezidez/schema/base"
import { Effect } from "effect"
import type { Capture, Interface } from "./contract.ts"
import type { FileModes } from "./file-modes.ts"
import { ignoredNames } from "./ignored.ts"
import type { LeftOut } from "./left-out.ts"
import type { MovedIn } from "./moved-in.ts"
import { onRepository } from "./operation.ts"
import { ownFolders } from "./own-folders.ts"
import * as RecentChanges from "./recent-changes.ts"
import { batches, type Git, items, toInput } from "./runner.ts"
import type { OperationError } from "./schema.ts"
import * as WorkingFile from "./working-file.ts"

const toBytes = (path: string) => Buffer.from(path).toString("latin1")
const toText = (bytes: string) => Buffer.from(bytes, "latin1").toString() as RelativePath

const isFolder = (name: string) => name.endsWith("/")

/** Git mentions a folder that it can't open, and goes on without it. */
const unreadableFolders = (complaints: string) =>
  [...complaints.matchAll(/could not open directory '(.+\/)'/g)].map(([, name]) => name!)

/** Brings the index up to date below all scopes at once. */
export type RefreshAll = (
  scopes: ReadonlyArray<string>,
  options: Capture,
) => Effect.Effect<{ readonly skipped: ReadonlyArray<RelativePath> }, OperationError>

/** Whether a file, named by its bytes, lies below one of the scopes. */
const isBelowAny = (scopes: ReadonlyArray<string>) => {
  const names = scopes.map(toBytes)
  return (name: string) => names.some((scope) => scope === "." || name === scope || name.startsWith(`${scope}/`))
}

export const make = (
  git: Git,
  { leftOut, modes, movedIn }: { readonly leftOut: LeftOut; readonly modes: FileModes; readonly movedIn: MovedIn },
): Interface["index"] & { readonly refreshAll: RefreshAll } => {
  const recent = RecentChanges.make()

  const refreshAll: RefreshAll = Effect.fnUntraced(function* (scopes, options) {
    const { repository, ignores, maximumUntrackedFileBytes: limit } = options
    const run = (args: ReadonlyArray<string>, names?: ReadonlyArray<string>) =>
      onRepository(git, "refresh", repository, args, { stdin: names && toInput(names, "latin1") })
    const listIn = (places: ReadonlyArray<string>, ...args: ReadonlyArray<string>) =>
      Effect.map(
        Effect.forEach(batches(places), (paths) => run([...args, "-z", "--", ...paths])),
        (results) => ({
          names: results.flatMap(({ stdout }) => items(stdout, "latin1")),
          complaints: results.map(({ stderr }) => stderr.toString("latin1")).join(""),
        }),
      )
    const list = (...args: ReadonlyArray<string>) => listIn(scopes, ...args)
    const listOthers = list("ls-files", "--others", "--exclude-standard")

    /** The recorded contents of files, each with its file's name. */
    const contentsOf = (names: ReadonlyArray<string>) =>
      Effect.map(listIn(names.map(toText), "ls-files", "--stage"), (listed) =>
        listed.names.map((item) => [item.split(" ")[1]!, item.slice(item.indexOf("\t") + 1)] as const),
      )

    const beginning = Date.now()
    yield* leftOut.exclude(repository, ignores, [])
    const own = ownFolders(repository.worktree)
    // They may be in a seed, or come from a time when they were recorded.
    const { names: recorded } = own.length > 0 ? yield* listIn(own.map(toText), "ls-files") : { names: [] }
    if (recorded.length > 0) yield* run(["update-index", "--force-remove", "-z", "--stdin"], recorded)
    const [{ names: statuses }, { names: others, complaints }, unseen] = yield* Effect.all(
      [list("diff-files", "--name-status"), listOthers, recent.find(repository)],
      { concurrency: "unbounded" },
    )

    const deleted = new Set<string>()
    const present = new Set<string>()
    for (let index = 0; index + 1 < statuses.length; index += 2) {
      const name = statuses[index + 1]!
      if (statuses[index] === "D") deleted.add(name)
      else present.add(name)
    }
    const hidden = unseen.filter(isBelowAny(scopes)).filter((name) => !present.has(name) && !deleted.has(name))
    for (const name of hidden) present.add(name)
    // A repository inside the project is listed as a directory. Its files are not this project's.
    const [repositories, files] = [others.filter(isFolder), others.filter((name) => !isFolder(name))]
    const untracked = files.filter((name) => !present.has(name))
    const candidates = [...present, ...untracked]

    const ignored = new Set(ignores && (yield* Effect.orElseSucceed(ignoredNames(git, ignores, candidates), () => [])))
    if (ignored.size > 0) yield* Effect.logInfo("removing gitignored files from snapshot", { count: ignored.size })
    const wanted = candidates.filter((name) => !ignored.has(name))
    const found = new Map(yield* WorkingFile.look(repository.worktree, wanted))
    const fresh = limit ? wanted.filter((name) => !present.has(name)) : []
    const skipped = new Set(fresh.filter((name) => (found.get(name)?.size ?? 0) > (limit ?? 0)))
    for (const name of skipped) found.delete(name)

    const older = yield* movedIn.among(repository, scopes, untracked, found)
    // A file may have got another name between the two lists.
    const gone = older.length > 0 ? (yield* list("diff-files", "--name-only", "--diff-filter=D")).names : []
    const replaced = new Map(older.length > 0 ? yield* contentsOf([...new Set([...gone, ...deleted, ...present])]) : [])

    const removed = [...deleted, ...ignored, ...skipped]
    // Git would not read a hidden change.
    const forgotten = [...removed, ...hidden]
    if (forgotten.length > 0) yield* run(["update-index", "--force-remove", "-z", "--stdin"], forgotten)
    yield* modes.note(repository, found, removed)
    recent.remember(repository, found)
    const staged = wanted.filter((name) => !skipped.has(name))
    if (staged.length > 0) {
      yield* run(["update-index", "--add", "--remove", "--replace", "-z", "--stdin"], staged).pipe(
        // That records all files or none. Those that can't be read must not keep the others out.
        Effect.tapError((error) => Effect.logWarning("failed to add snapshot files", { error })),
        Effect.catch(() =>
          onRepository(
            git,
            "refresh",
            repository,
            ["add", "--all", "--sparse", "--ignore-errors", "--pathspec-from-file=-", "--pathspec-file-nul"],
            { stdin: toInput(staged, "latin1"), accept: [1] },
          ).pipe(
            Effect.andThen(listOthers),
            Effect.flatMap(({ names }) => leftOut.remember(repository, names)),
          ),
        ),
      )
    }
    // What has only changed its name within the project comes back under the old one.
    const renamed = new Set(
      (yield* contentsOf(older)).flatMap(([object, name]) => (replaced.has(object) ? [name] : [])),
    )
    const foreign = older.filter((name) => !renamed.has(name))
    yield* leftOut.remember(repository, [...skipped, ...foreign, ...repositories, ...unreadableFolders(complaints)])
    yield* movedIn.remember(repository, scopes, beginning)
    if (skipped.size > 0) yield* leftOut.exclude(repository, ignores, [...skipped])
    return { skipped: [...skipped].map(toText) }
  })

  return {
    refreshAll,
    refresh: Effect.fn("Git.index.refresh")(({ scope, ...options }) => refreshAll([scope], options)),
    ignored: Effect.fn("Git.index.ignored")(function* ({ repository, paths }) {
      const names = yield* ignoredNames(git, repository, paths.map(toBytes))
      return new Set(names.map(toText))
    }),
  }
}

// Puts files of a worktree back to what recorded states have for them: all of a plan, or nothing. Nothing goes for which
// there is no replacement: only files are deleted, never folders with files in them, and what a state may have left out stays.
import { join, posix } from "node:path"
import type { RelativePath } from "@zodezidez/schema/base"
import { Effect } from "effect"
import type * as FSUtil from "../fs-util.ts"
import type { FilePlan } from "./contract.ts"
import type { FileModes } from "./file-modes.ts"
import type { LeftOut } from "./left-out.ts"
import { type Modes, modeOf, plain } from "./modes.ts"
import { onRepository } from "./operation.ts"
import { isBelow, ownFolders } from "./own-folders.ts"
import { batches, type Git, items, toInput } from "./runner.ts"
import { OperationError, type Repository, type TreeID } from "./schema.ts"
import * as WorkingFile from "./working-file.ts"

export interface PlannedFile {
  /** One character for each byte. */
  readonly name: string
  /** Its mode and its object in the planned state; undefined when that doesn't have the file. */
  readonly entry: string | undefined
  /** Who may do what with the file, and with the folders that it lies in. */
  readonly modes: Modes
}

export const tidy = (path: string) => posix.normalize(path).replace(/\/$/, "")

/** Whether a path names something that belongs to the project's files at all. */
const isProjectFile = (path: string) => {
  const [first = "", ...rest] = path.split("/")
  return first !== "" && first !== "." && first !== ".." && ![first, ...rest].some((name) => /^\.git$/i.test(name))
}

/** What `update-index --index-info` reads to put the files into an index, or to take them out. */
export const indexInput = (files: ReadonlyArray<PlannedFile>, objectLength = 40) =>
  toInput(
    files.map(({ name, entry }) => `${entry ?? `0 ${"0".repeat(objectLength)}`}\t${name}`),
    "latin1",
  )

/** Nothing is recorded of a submodule's files, so a file in its place just goes. */
const hasContent = ({ entry }: PlannedFile) => entry !== undefined && !entry.startsWith("160000 ")
const textOf = ({ name }: PlannedFile) => Buffer.from(name, "latin1").toString()
const objectOf = ({ entry = "" }: PlannedFile) => entry.slice(entry.indexOf(" ") + 1)

/** The mode of each planned file and, by names with a "/" at the end, of the folders in which they lie. */
const modesIn = (files: ReadonlyArray<PlannedFile>) => {
  const planned = new Map(files.map((file) => [file.name, file]))
  const states = [...new Set(files.map((file) => file.modes))]
  return (name: string) => {
    const file = planned.get(name)
    const state = file?.modes ?? states.find(({ others }) => others.has(name)) ?? states[0] ?? plain
    return modeOf(state, name, file?.entry?.startsWith("100755 ") ?? true)
  }
}

export const make = (
  git: Git,
  fs: FSUtil.Interface,
  { leftOut, modes }: { readonly leftOut: LeftOut; readonly modes: FileModes },
) => {
  const failure = ({ worktree: directory }: Repository, message: string, files?: ReadonlyArray<string>) =>
    new OperationError({ operation: "restore", directory, message, files })

  /** What a plan comes to. Files that the planned state may have left out are not part of it. */
  const lookUp = Effect.fnUntraced(function* (repository: Repository, plan: FilePlan) {
    const foreign = [...plan.keys()].find((path) => !isProjectFile(tidy(path)))
    if (foreign !== undefined) return yield* failure(repository, `Failed to remove ${foreign}`)
    const entries = new Map<string, string>()
    const states = new Map<TreeID, Modes>()
    for (const [tree, files] of Map.groupBy(plan, ([, tree]) => tree)) {
      states.set(tree, yield* modes.of(repository, tree))
      for (const paths of batches(files.map(([path]) => tidy(path)))) {
        const { stdout } = yield* onRepository(git, "restore", repository, ["ls-tree", "-z", tree, "--", ...paths])
        for (const item of items(stdout)) {
          const path = item.slice(item.indexOf("\t") + 1)
          const match = /^(\d+) +(\w+) +([0-9a-f]+)\t/.exec(item)
          if (!match) return yield* failure(repository, `Invalid tree entry for ${path}`)
          if (match[2] !== "tree") entries.set(`${tree} ${path}`, `${match[1]} ${match[3]}`)
        }
      }
    }
    const planned = [...plan].map(([path, tree]) => {
      const name = Buffer.from(tidy(path)).toString("latin1")
      return { name, tree, entry: entries.get(`${tree} ${tidy(path)}`), modes: states.get(tree)! }
    })
    const kept = yield* leftOut.among(
      repository,
      planned.filter(({ entry }) => entry === undefined),
      planned.map(({ name }) => name),
    )
    // Old states may hold this system's own data, and the objects of these very states.
    const own = ownFolders(repository.worktree)
    return planned.filter(({ name }) => !kept.has(name) && !isBelow(own, name))
  })

  /** What is stored under names of objects: "blob", "tree", "commit", or another word when there is nothing. */
  const typesOf = Effect.fnUntraced(function* (repository: Repository, objects: ReadonlyArray<string>) {
    if (objects.length === 0) return []
    const stdin = Buffer.from(objects.map((object) => `${object}\n`).join(""))
    const args = ["cat-file", "--batch-check=%(objecttype)"]
    return (yield* onRepository(git, "restore", repository, args, { stdin })).stdout.toString().split("\n")
  })

  /** Those of the files whose contents are no longer stored. */
  const missing = (repository: Repository, files: ReadonlyArray<PlannedFile>) =>
    Effect.map(typesOf(repository, files.map(objectOf)), (types) => files.filter((_, index) => types[index] !== "blob"))

  /** What a plan can bring back. "unknown": the state is gone, or the file's content, or the state may have left it out. */
  const inspect = Effect.fnUntraced(function* (repository: Repository, plan: FilePlan) {
    const trees = [...new Set(plan.values())]
    const types = yield* typesOf(repository, trees)
    const stored = new Set(trees.filter((_, index) => types[index] === "tree" || types[index] === "commit"))
    const planned = yield* lookUp(repository, new Map([...plan].filter(([, tree]) => stored.has(tree))))
    const lost = new Set(yield* missing(repository, planned.filter(hasContent)))
    const known = new Map(
      planned.map((file) => [textOf(file), lost.has(file) ? "unknown" : file.entry ? "present" : "absent"] as const),
    )
    return new Map([...plan.keys()].map((path) => [path, known.get(tidy(path)) ?? "unknown"] as const))
  })

  /** Writes files as the index `env` names has them into a folder, and answers the first for which that fails. */
  const checkOut = (
    repository: Repository,
    folder: string,
    env: Readonly<Record<string, string>>,
    files: ReadonlyArray<PlannedFile>,
  ): Effect.Effect<PlannedFile | undefined> => {
    const stdin = toInput(
      files.map(({ name }) => name),
      "latin1",
    )
    const args = ["checkout-index", "--force", `--prefix=${folder}/`, "-z", "--stdin"]
    return onRepository(git, "restore", repository, args, { stdin, env }).pipe(
      Effect.as(undefined),
      Effect.catch(() => {
        if (files.length === 1) return Effect.succeed(files[0])
        const middle = files.length >> 1
        return Effect.flatMap(checkOut(repository, folder, env, files.slice(0, middle)), (failed) =>
          failed ? Effect.succeed(failed) : checkOut(repository, folder, env, files.slice(middle)),
        )
      }),
    )
  }

  /** Changes all of the files, or none and fails. */
  const apply = Effect.fnUntraced(function* (repository: Repository, files: ReadonlyArray<PlannedFile>) {
    const refuse = (failed: ReadonlyArray<string>) => {
      const files = failed.map((name) => Buffer.from(name, "latin1").toString())
      const more = files.length > 10 ? " and others" : ""
      return failure(repository, `Failed to restore ${files.slice(0, 10).join(", ")}${more}`, files)
    }
    const run = (args: ReadonlyArray<string>, stdin: Buffer, env?: Readonly<Record<string, string>>) =>
      onRepository(git, "restore", repository, args, { stdin, env })

    const [present, absent] = [files.filter(hasContent), files.filter((file) => !hasContent(file))]
    const [written, removed] = [present.map(({ name }) => name), absent.map(({ name }) => name)]
    yield* Effect.logInfo("restoring files", { written: written.length, deleted: removed.length })

    /** The folder with the new versions, which are complete before the first file of the user is touched. */
    const prepare = Effect.gen(function* () {
      const lost = yield* missing(repository, present)
      if (lost.length > 0) return yield* refuse(lost.map(({ name }) => name))
      const folder = yield* fs
        .makeTempDirectoryScoped({ directory: repository.gitDirectory, prefix: "restore-" })
        .pipe(Effect.mapError(() => refuse(written)))
      const [versions, env] = [join(folder, "files"), { GIT_INDEX_FILE: join(folder, "index") }]
      yield* Effect.mapError(run(["update-index", "-z", "--index-info"], indexInput(present), env), () =>
        refuse(written),
      )
      const failed = yield* checkOut(repository, versions, env, present)
      return failed ? yield* refuse([failed.name]) : versions
    })
    // On a full disk, files can still be deleted.
    const versions = written.length > 0 ? yield* prepare : ""
    const failed = yield* Effect.tryPromise({
      try: () => WorkingFile.exchange(repository.worktree, { removed, written, versions, modeOf: modesIn(files) }),
      catch: (cause) => failure(repository, String(cause)),
    })
    if (failed.length > 0) return yield* refuse(failed)
    if (written.length === 0) return
    // So that a large file still counts as recorded. The next capture finds out about everything else by itself.
    yield* Effect.catch(run(["update-index", "-z", "--index-info"], indexInput(present)), (error) =>
      Effect.logWarning("failed to note restored files", { error }),
    )
  }, Effect.scoped)

  /** The files of a state, below a folder, that differ from those of the worktree. */
  const differing = Effect.fnUntraced(function* (repository: Repository, tree: TreeID, scope: RelativePath) {
    const args = ["diff-index", "--diff-filter=a", "--no-renames", "-z", tree, "--", scope]
    const { stdout } = yield* onRepository(git, "restore", repository, args)
    const recorded = yield* modes.of(repository, tree)
    const fields = items(stdout, "latin1")
    return fields.flatMap((field, index): ReadonlyArray<PlannedFile> => {
      if (index % 2 === 1) return []
      const [mode = "", , object = ""] = field.slice(1).split(" ")
      return [{ name: fields[index + 1] ?? "", entry: `${mode} ${object}`, modes: recorded }]
    })
  })

  return { lookUp, inspect, apply, differing }
}

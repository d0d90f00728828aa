// Puts files of a worktree back to what recorded states have for them. Nothing goes for which there is no replacement: only
// files are deleted, never folders, and what a state may have left out stays.
import { posix } from "node:path"
import type { RelativePath } from "@zodezidez/schema/base"
import { Effect } from "effect"
import type { FilePlan } from "./contract.ts"
import type { LeftOut } from "./left-out.ts"
import { onRepository } from "./operation.ts"
import { batches, type Git, items, toInput } from "./runner.ts"
import { OperationError, type Repository } from "./schema.ts"
import * as WorkingFile from "./working-file.ts"

export interface PlannedFile {
  /** One character for each byte. */
  readonly name: string
  /** Its mode and its object in the planned state; undefined when that doesn't have the file. */
  readonly entry: string | undefined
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

const isSubmodule = ({ entry }: PlannedFile) => entry?.startsWith("160000 ")
const objectOf = ({ entry = "" }: PlannedFile) => entry.slice(entry.indexOf(" ") + 1)

export const make = (git: Git, leftOut: LeftOut) => {
  const failure = ({ worktree: directory }: Repository, message: string) =>
    new OperationError({ operation: "restore", directory, message })

  /** What a plan comes to. Files that the planned state may have left out are not part of it. */
  const lookUp = Effect.fnUntraced(function* (repository: Repository, plan: FilePlan) {
    const foreign = [...plan.keys()].find((path) => !isProjectFile(tidy(path)))
    if (foreign !== undefined) return yield* failure(repository, `Failed to remove ${foreign}`)
    const entries = new Map<string, string>()
    for (const [tree, files] of Map.groupBy(plan, ([, tree]) => tree)) {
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
      return { name, tree, entry: entries.get(`${tree} ${tidy(path)}`) }
    })
    const kept = yield* leftOut.among(
      repository,
      planned.filter(({ entry }) => entry === undefined),
      planned.map(({ name }) => name),
    )
    return planned.filter(({ name }) => !kept.has(name))
  })

  /** Those of the files whose contents are still stored. Git would delete the others before it finds out. */
  const stored = Effect.fnUntraced(function* (repository: Repository, files: ReadonlyArray<PlannedFile>) {
    const stdin = Buffer.from(files.map((file) => `${objectOf(file)}\n`).join(""))
    const args = ["cat-file", "--batch-check=%(objecttype)"]
    const answers = (yield* onRepository(git, "restore", repository, args, { stdin })).stdout.toString().split("\n")
    return files.filter((file, index) => isSubmodule(file) || answers[index] === "blob")
  })

  /** Writes files as the index has them, and answers those for which that fails. */
  const checkOut = (
    repository: Repository,
    files: ReadonlyArray<PlannedFile>,
  ): Effect.Effect<ReadonlyArray<PlannedFile>> => {
    const stdin = toInput(
      files.map(({ name }) => name),
      "latin1",
    )
    return onRepository(git, "restore", repository, ["checkout-index", "--force", "-u", "-z", "--stdin"], {
      stdin,
    }).pipe(
      Effect.as([]),
      // Git may stop at the first file that it can't write.
      Effect.catch(() => {
        if (files.length === 1) return Effect.succeed(files)
        const middle = files.length >> 1
        const halves = [files.slice(0, middle), files.slice(middle)]
        return Effect.map(
          Effect.forEach(halves, (half) => checkOut(repository, half)),
          (failed) => failed.flat(),
        )
      }),
    )
  }

  const write = Effect.fnUntraced(function* (repository: Repository, files: ReadonlyArray<PlannedFile>) {
    if (files.length === 0) return []
    const worktree = WorkingFile.open(repository.worktree)
    const available = yield* stored(repository, files)
    const ready = yield* Effect.filter(available, (file) =>
      isSubmodule(file) ? Effect.succeed(true) : Effect.promise(() => worktree.makeRoom(file.name)),
    )
    if (ready.length === 0) return files
    const access = yield* Effect.promise(() => Promise.all(ready.map(({ name }) => worktree.access(name))))
    yield* onRepository(git, "restore", repository, ["update-index", "-z", "--index-info"], {
      stdin: indexInput(ready),
    })
    const failed = new Set(yield* checkOut(repository, ready))
    yield* Effect.promise(() =>
      Promise.all(ready.map(({ name }, index) => access[index] && worktree.setAccess(name, access[index]))),
    )
    const done = new Set(ready.filter((file) => !failed.has(file)))
    return files.filter((file) => !done.has(file))
  })

  /** Does all that can be done, and then fails if that was not everything. */
  const apply = Effect.fnUntraced(function* (repository: Repository, files: ReadonlyArray<PlannedFile>) {
    const toText = ({ name }: PlannedFile) => Buffer.from(name, "latin1").toString()
    // First, since a file may have to make room for a folder of its name, or the other way round.
    const worktree = WorkingFile.open(repository.worktree)
    const [present, absent] = [files.filter(({ entry }) => entry), files.filter(({ entry }) => !entry)]
    const kept: Array<PlannedFile> = []
    for (const file of absent) {
      yield* Effect.logInfo("file did not exist in snapshot, deleting", { file: toText(file) })
      if (!(yield* Effect.promise(() => worktree.remove(file.name)))) kept.push(file)
    }
    for (const file of yield* write(repository, present)) {
      yield* Effect.logInfo("file existed in snapshot but checkout failed, keeping", { file: toText(file) })
      kept.push(file)
    }
    if (kept.length > 0) {
      const names = kept.slice(0, 10).map(toText).join(", ")
      return yield* failure(repository, `Failed to restore ${names}${kept.length > 10 ? " and others" : ""}`)
    }
  })

  /** The files of a state, below a folder, that differ from those of the worktree. */
  const differing = Effect.fnUntraced(function* (repository: Repository, tree: string, scope: RelativePath) {
    const args = ["diff-index", "--diff-filter=a", "--no-renames", "-z", tree, "--", scope]
    const { stdout } = yield* onRepository(git, "restore", repository, args)
    const fields = items(stdout, "latin1")
    return fields.flatMap((field, index): ReadonlyArray<PlannedFile> => {
      if (index % 2 === 1) return []
      const [mode = "", , object = ""] = field.slice(1).split(" ")
      return [{ name: fields[index + 1] ?? "", entry: `${mode} ${object}` }]
    })
  })

  return { lookUp, apply, differing }
}

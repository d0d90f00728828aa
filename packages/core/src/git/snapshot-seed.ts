// Starts the index of a snapshot repository from the project's own, so that only changes are read and stored. What the user
// has Git believe of the project's files is not believed here.
import { join } from "node:path"
import { Effect } from "effect"
import type * as FSUtil from "../fs-util.ts"
import type { FileModes } from "./file-modes.ts"
import { copyIndex } from "./index-copy.ts"
import { onRepository } from "./operation.ts"
import { isYoung } from "./recent-changes.ts"
import { type Git, items, toInput } from "./runner.ts"
import type { Repository } from "./schema.ts"
import * as WorkingFile from "./working-file.ts"

/** An entry of an index; the path has one character for each byte. */
interface Entry {
  /** A letter other than "H" when the user has told Git not to look at the file. */
  readonly tag: string
  readonly mode: string
  readonly object: string
  readonly stage: string
  readonly path: string
}

const parseEntry = (item: string): Entry => {
  const [tag = "", mode = "", object = "", stage = ""] = item.split(/[ \t]/, 4)
  return { tag, mode, object, stage, path: item.slice(item.indexOf("\t") + 1) }
}

/**
 * The line that corrects an entry taken over from the project, if it needs one. An entry stands for a file as long as
 * the file doesn't change, so its object must hold what the file holds. Where the project has Git write something else
 * of the same length, only the file itself can tell.
 */
export const correction = (
  { mode, object, stage, path }: Omit<Entry, "tag">,
  file?: number,
  stored?: number,
  isDoubtful = false,
) => {
  const removal = `0 ${"0".repeat(object.length)}\t${path}\0`
  // A conflict is not a state that can be recorded, and neither is a file that a sparse checkout left out.
  if (stage !== "0" || (isDoubtful && file === undefined)) return removal
  if (file === undefined || stored === undefined || (file === stored && !isDoubtful)) return ""
  // A large file whose content the project keeps elsewhere counts as a new one, for which there are size limits.
  return file > 4 * stored ? removal : `${mode} ${object}\t${path}\0`
}

/** What the project may store in place of a file's own bytes, at the same length. */
const conversions = ["filter", "working-tree-encoding"]
const isOff = (value: string | undefined) => value === "unspecified" || value === "unset"

export const make = (git: Git, fs: FSUtil.Interface, modes: FileModes) => {
  /** Takes the project's index over, or nothing when it is of no use. */
  return Effect.fnUntraced(function* (repository: Repository, seed: Repository) {
    const index = join(repository.gitDirectory, "index")
    const run = (args: ReadonlyArray<string>, stdin?: Buffer) =>
      onRepository(git, "create", seed, args, {
        stdin,
        env: { GIT_INDEX_FILE: index },
        settings: ["core.ignoreStat=false", "index.sparse=false"],
      })

    const findConverted = Effect.fnUntraced(function* (names: ReadonlyArray<string>) {
      const { stdout } = yield* run(["check-attr", "-z", "--stdin", ...conversions], toInput(names, "latin1"))
      const fields = items(stdout, "latin1")
      return new Set(fields.filter((_, index) => index % 3 === 0 && !isOff(fields[index + 2])))
    })

    const correct = Effect.gen(function* () {
      const { stdout } = yield* run(["ls-files", "--stage", "-v", "-z"])
      const entries = items(stdout, "latin1").map(parseEntry)
      const files = yield* WorkingFile.look(
        seed.worktree,
        entries.map(({ path }) => path),
      )
      yield* modes.note(repository, files, [])
      const sizeOf = (path: string) => (files.get(path)?.isDirectory() ? undefined : files.get(path)?.size)
      // Objects of files that are not there may be on a server only, and asking would fetch them.
      const present = entries.filter(({ path }) => sizeOf(path) !== undefined)
      const objects = Buffer.from(present.map(({ object }) => `${object}\n`).join(""))
      const sizes = (yield* run(["cat-file", "--batch-check=%(objectsize)"], objects)).stdout.toString().split("\n")
      const stored = new Map(present.map((entry, position) => [entry, Number(sizes[position])]))
      const converted = yield* findConverted(present.map(({ path }) => path))
      const corrections = entries.map((entry) => {
        const { tag, path } = entry
        const isDoubtful = tag !== "H" || converted.has(path) || isYoung(files.get(path)?.ctimeMs ?? 0)
        return correction(entry, sizeOf(path), stored.get(entry), isDoubtful)
      })
      // The shared half of a split index is not in the snapshot repository.
      yield* run(
        ["update-index", "--no-split-index", "-z", "--index-info"],
        Buffer.from(corrections.join(""), "latin1"),
      )
    })

    yield* Effect.ignore(modes.forget(repository))
    yield* copyIndex(fs, join(seed.gitDirectory, "index"), index).pipe(
      Effect.andThen(correct),
      Effect.catch(() => Effect.ignore(fs.remove(index, { force: true }))),
    )
  })
}

export type SeedIndex = ReturnType<typeof make>

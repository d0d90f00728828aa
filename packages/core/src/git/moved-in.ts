// Tells which new files of a project are none: they were moved in from outside or from an ignored folder, or are no longer
// ignored. No state has them where they were, so a restore that deleted them would lose them.
import { join, relative, sep } from "node:path"
import { Effect } from "effect"
import type * as FSUtil from "../fs-util.ts"
import * as Hash from "../util/hash.ts"
import { realOrGiven } from "../util/real-path.ts"
import { clockOf } from "../util/touched.ts"
import type { Repository } from "./schema.ts"
import type { Found } from "./working-file.ts"

/** What tools of this process are about to write, by real paths. */
const announced = new Set<ReadonlyArray<string>>()

/**
 * Such files are new, whatever the clock of a file server says about them. Runs until the files have been recorded: the
 * answer ends it.
 */
export const announce = (files: ReadonlyArray<string>) => {
  announced.add(files)
  return () => void announced.delete(files)
}

const slashed = (path: string) => path.split(sep).join("/")

export const make = (fs: FSUtil.Interface) => {
  /**
   * Holds when the last state was taken, also for the next server, should this one be killed during a command. States of a
   * subfolder say nothing about the files beside it.
   */
  const fileOf = ({ gitDirectory }: Repository, scopes: ReadonlyArray<string>) =>
    join(gitDirectory, "info", `taken-${Hash.fast(scopes.join("\0"))}`)

  return {
    /** Those of the new files that were somewhere already when the last state was taken. */
    among: Effect.fnUntraced(function* (
      repository: Repository,
      scopes: ReadonlyArray<string>,
      names: ReadonlyArray<string>,
      found: Found,
    ) {
      if (names.length === 0) return []
      const time = Number(yield* Effect.orElseSucceed(fs.readFileString(fileOf(repository, scopes)), () => "0"))
      const files = [...announced].flat()
      const root = files.length > 0 ? yield* Effect.promise(() => realOrGiven(repository.worktree)) : ""
      const known = new Set(files.map((file) => Buffer.from(slashed(relative(root, file))).toString("latin1")))
      return names.filter((name) => {
        if (known.has(name)) return false
        const info = found.get(name)
        // Some file systems don't know when a file was made. One that has another name elsewhere is not lost with this one.
        return info && info.birthtimeMs > 0 && clockOf(info.birthtimeMs) < time && info.nlink === 1
      })
    }),
    remember: (repository: Repository, scopes: ReadonlyArray<string>, time: number) =>
      Effect.catch(fs.writeFileString(fileOf(repository, scopes), String(time)), (error) =>
        Effect.logWarning("failed to note the time of a snapshot", { error }),
      ),
  }
}

export type MovedIn = ReturnType<typeof make>

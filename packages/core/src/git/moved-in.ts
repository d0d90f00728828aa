// Tells which new files of a project are none: they were moved in from outside or from an ignored folder, or are no longer
// ignored. No state has them where they were, so a restore that deleted them would lose them.
import { join } from "node:path"
import { Effect } from "effect"
import type * as FSUtil from "../fs-util.ts"
import * as Hash from "../util/hash.ts"
import { clockOf } from "../util/touched.ts"
import type { Repository } from "./schema.ts"
import type { Found } from "./working-file.ts"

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
      return names.filter((name) => {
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

// Which of the files that changed during a step are the step's own. The user and other chats work in the same folder
// meanwhile, and a revert must not take their changes back.
import { basename, dirname, join } from "node:path"
import { realTarget } from "@zodezidez/core/util/real-path"
import { Effect } from "effect"

/** The files that a tool is about to write or delete; "any" for a tool that can't tell, such as a command. */
export type Reach = ReadonlyArray<string> | "any"

/** A path whose links can't be read is compared by its text. */
const real = (path: string) => Effect.promise(() => realTarget(path).catch(() => path))

/** The entry of its folder that a path names, which may itself be a link. */
const entryOf = (path: string) => Effect.map(real(dirname(path)), (folder) => join(folder, basename(path)))

export const make = () => {
  const entries = new Set<string>()
  let isUnknown = false

  return {
    /** Writing changes the file that a link leads to, and deleting the link itself. */
    add: Effect.fnUntraced(function* (reach: Reach) {
      if (reach === "any") isUnknown = true
      else for (const path of reach) entries.add(yield* entryOf(path)).add(yield* real(path))
    }),
    isEmpty: () => !isUnknown && entries.size === 0,
    reachesAny: () => isUnknown,
    among: (files: ReadonlyArray<string>): Effect.Effect<ReadonlyArray<string>> =>
      isUnknown
        ? Effect.succeed(files)
        : Effect.filter(files, (file) => Effect.map(entryOf(file), (entry) => entries.has(entry))),
  }
}

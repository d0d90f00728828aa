// What the two search tools have in common: where a search really takes place, and how many results it may have.
import { join, relative, resolve } from "node:path"
import { RelativePath } from "@zodezidez/schema/base"
import { Effect } from "effect"
import * as FSUtil from "../../fs-util.ts"
import * as Location from "../../location.ts"
import { externalDirectory } from "../../location-mutation.ts"
import { contains } from "../../util/path.ts"
import { realTarget } from "../../util/real-path.ts"

/** Every result is held in memory and stored in the session's log. */
export const MAX_RESULTS = 10_000

export const pathDescription = "Relative directory to search. Defaults to the active Location."

export const capped = (limit = MAX_RESULTS) => Math.min(limit, MAX_RESULTS)

/** The lines that tell the model that it has fewer results than it asked for. */
export const capNotice = (count: number, limit = Number.POSITIVE_INFINITY) =>
  count >= MAX_RESULTS && limit > count
    ? ["", `(Stopped at ${MAX_RESULTS} results. Use a more specific path or pattern to see the rest.)`]
    : []

export const make = Effect.gen(function* () {
  const { directory } = yield* Location.Service
  const real = (path = ".") => Effect.tryPromise(() => realTarget(resolve(directory, path)))
  const root = FSUtil.resolve(directory)

  return {
    /** The path that the model gave, with its links resolved: one of them may lead out of the location. */
    real,
    /** For `Approval.reach`. */
    place: (folder: string) => (contains(root, folder) ? {} : { externalDirectory: externalDirectory(folder) }),
    /** The path of a result in a real folder, from the location's directory. */
    relative: (folder: string, path: string) =>
      RelativePath.make(relative(contains(root, folder) ? root : directory, join(folder, path))),
    /** What the read tool calls a real path in its permission. */
    resource: (path: string) => (contains(root, path) ? relative(root, path) : path).replaceAll("\\", "/"),
    absolute: (path: string) => resolve(directory, path),
  }
})

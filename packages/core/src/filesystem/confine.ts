// Keeps the paths that clients name inside a location's directory, whatever ".." or links they hold.
import { resolve } from "node:path"
import { Effect } from "effect"
import * as FSUtil from "../fs-util.ts"
import * as Location from "../location.ts"
import { contains } from "../util/path.ts"

/** The function that confines a path. Every refusal, and every failure of the file system, is a defect. */
export const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const { directory } = yield* Location.Service
  const root = yield* fs.realPath(directory)
  const escape = Effect.die(new Error("Path escapes the location"))

  /** Without an input, the location's own directory. */
  return Effect.fnUntraced(function* (input: string | undefined) {
    const path = resolve(directory, input ?? ".")
    if (!contains(directory, path)) return yield* escape
    const real = yield* fs.realPath(path)
    if (!contains(root, real)) return yield* escape
    return { path, real }
  }, Effect.orDie)
}).pipe(Effect.orDie)

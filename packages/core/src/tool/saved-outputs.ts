// The files in which both generations keep tool output that is too long for the model. They are deleted after a week.
import { join } from "node:path"
import { Clock, Duration, Effect, Option } from "effect"
import type * as FSUtil from "../fs-util.ts"

export const MAX_LINES = 2000
export const MAX_BYTES = 50 * 1024
export const RETENTION = Duration.days(7)

/** Below the data directory. */
export const MANAGED_DIRECTORY = "tool-output"
export const FILE_PREFIX = "tool_"

/** A file that can't be looked at or removed now is tried again by the next run. */
export const removeExpired = Effect.fnUntraced(function* (fs: FSUtil.Interface, directory: string) {
  const cutoff = (yield* Clock.currentTimeMillis) - Duration.toMillis(RETENTION)
  const names = yield* Effect.orElseSucceed(fs.readDirectory(directory), () => [])
  const expire = Effect.fnUntraced(function* (path: string) {
    const { mtime } = yield* fs.stat(path)
    if ((Option.getOrUndefined(mtime)?.getTime() ?? 0) < cutoff) yield* fs.remove(path)
  })
  for (const name of names) if (name.startsWith(FILE_PREFIX)) yield* Effect.ignore(expire(join(directory, name)))
})

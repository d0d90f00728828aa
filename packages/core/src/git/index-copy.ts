// Copies the index of a repository, for work that must leave the index itself alone.
import { Effect, Option } from "effect"
import type * as FSUtil from "../fs-util.ts"

/**
 * Git takes a file for unchanged when it looks as the index says, unless it may have changed in the second in which the
 * index was written. So the copy must not be younger. That it is a second older makes up for rounding.
 */
export const copyIndex = Effect.fnUntraced(function* (fs: FSUtil.Interface, from: string, to: string) {
  const { mtime } = yield* fs.stat(from)
  yield* fs.copyFile(from, to)
  const time = Option.match(mtime, { onNone: () => 0, onSome: (date) => date.getTime() / 1000 - 1 })
  yield* fs.utimes(to, time, time)
})

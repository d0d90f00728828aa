// What the three tools that change files have in common.
import { isUtf8 } from "node:buffer"
import type * as FileDiff from "@zodezidez/schema/file-diff"
import { Effect, Exit } from "effect"
import * as FileMutation from "../../file-mutation.ts"
import type * as FSUtil from "../../fs-util.ts"
import * as Bom from "../../util/bom.ts"
import * as Tool from "../tool.ts"

export const pathHint =
  "Relative paths resolve within the active Location. Absolute paths inside that Location are accepted; external absolute paths require external_directory approval."

/** Fails for a file in another encoding: to write such a text back would change all of it. */
export const readText = Effect.fnUntraced(function* (fs: FSUtil.Interface, path: string) {
  const bytes = yield* FileMutation.readRegular(fs, path)
  if (!isUtf8(bytes)) return yield* Effect.fail(new Error(`Not a UTF-8 text file: ${path}`))
  return { bytes, ...Bom.decode(bytes) }
})

/** For the model: while the user was thinking, somebody else changed the file. */
export const explainStale = <A, E>(mutation: Effect.Effect<A, E | FileMutation.StaleContentError>) =>
  Effect.catchIf(
    mutation,
    (error) => error instanceof FileMutation.StaleContentError,
    () => Tool.fail("File changed after permission approval. Read it again before editing."),
  )

/**
 * Reports the file of a mutation, before and after. One that is interrupted has run to its end if it began; one that fails
 * is undone.
 */
export const reported =
  ({ changes }: Tool.Context, { canonical }: FileMutation.Target) =>
  <A, E>(mutation: Effect.Effect<A, E>) =>
    Effect.andThen(
      changes.willWrite(canonical),
      Effect.onExit(mutation, (exit) =>
        Effect.sync(() => {
          if (!Exit.hasFails(exit)) changes.wrote(canonical)
        }),
      ),
    )

export const describeChange = (file: string, status: FileDiff.Info["status"], before: string, after: string) =>
  Effect.map(
    // The start of the server does not need the library.
    Effect.promise(() => import("../../util/file-diff.ts")),
    ({ fileDiff }): FileDiff.Info => ({ file, status, ...fileDiff(file, before, after) }),
  )

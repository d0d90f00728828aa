// The patch language of models: from its text to changed files.

import { resolve } from "node:path"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Bom from "@zodezidez/core/util/bom"
import { toError } from "@zodezidez/core/util/error-format"
import { Effect } from "effect"
import { deriveNewContentsFromChunks } from "./derive.ts"
import { type Hunk, parsePatch } from "./parse.ts"

export {
  type MaybeApplyPatch,
  type MaybeApplyPatchVerified,
  maybeParseApplyPatch,
  maybeParseApplyPatchVerified,
} from "./command.ts"
export { deriveNewContentsFromChunks, type FileUpdate } from "./derive.ts"
export { type Hunk, parsePatch, type UpdateFileChunk } from "./parse.ts"

/** The paths as the patch has them. */
export interface AffectedPaths {
  readonly added: ReadonlyArray<string>
  /**
   * A moved file stands here under its new path; its old path isn't listed as deleted.
   */
  readonly modified: ReadonlyArray<string>
  readonly deleted: ReadonlyArray<string>
}

/** Writes the hunks one after the other. Those before one that fails stay written. */
export const applyHunksToFiles = Effect.fn("Patch.applyHunksToFiles")(function* (hunks: ReadonlyArray<Hunk>) {
  const fs = yield* FSUtil.Service
  // A patch can parse to no hunks at all, and this is where that becomes a failure.
  if (hunks.length === 0) return yield* Effect.fail(new Error("No files were modified."))
  const affected = { added: [] as string[], modified: [] as string[], deleted: [] as string[] }
  for (const hunk of hunks) {
    const { path } = hunk
    if (hunk.type === "add") {
      yield* fs.writeWithDirs(path, hunk.contents)
      yield* Effect.logInfo(`Added file: ${path}`)
      affected.added.push(path)
    } else if (hunk.type === "delete") {
      yield* fs.remove(path)
      yield* Effect.logInfo(`Deleted file: ${path}`)
      affected.deleted.push(path)
    } else {
      // The file is read when its turn comes, so a second update of the same path works on what
      // the first one wrote.
      const source = yield* Bom.readFile(fs, path)
      const { content, bom } = yield* Effect.try({
        try: () => deriveNewContentsFromChunks(path, hunk.chunks, Bom.join(source.text, source.bom)),
        catch: toError,
      })
      const target = hunk.move_path ?? path
      // Removing the old path after a move onto itself would delete the file.
      const isMove = resolve(target) !== resolve(path)
      // Taken while the old file is still there, so that its permissions can be handed on to the
      // new one: a mode of 0o100755 is cut to 0o755.
      const mode = isMove ? (yield* fs.stat(path)).mode & 0o777 : undefined
      yield* fs.writeWithDirs(target, Bom.join(content, bom), mode)
      // This comes last, so that a failed write leaves the old file in place.
      if (isMove) yield* fs.remove(path)
      yield* Effect.logInfo(isMove ? `Moved file: ${path} -> ${target}` : `Updated file: ${path}`)
      affected.modified.push(target)
    }
  }
  return affected satisfies AffectedPaths
})

/**
 * Parses the whole text before the first write, so a patch with an unreadable line changes no
 * file. What the parser throws becomes a failure of the effect that callers can handle.
 */
export const applyPatch = Effect.fn("Patch.applyPatch")(function* (patchText: string) {
  const { hunks } = yield* Effect.try({ try: () => parsePatch(patchText), catch: toError })
  return yield* applyHunksToFiles(hunks)
})

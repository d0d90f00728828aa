// A step that a killed server left has no patch part, so a revert would leave its edits, even a half-written file. Its
// patch is made afterwards, of the files that its calls name.
import type * as V1 from "@zodezidez/schema/v1/session"
import { Effect } from "effect"
import { parsePatch } from "../patch/index.ts"
import * as Snapshot from "../snapshot/index.ts"
import { absolutePath } from "../tool/file/project-path.ts"
import * as OwnChanges from "./processor/own-changes.ts"

const patchedFiles = (patchText: string) => {
  try {
    return parsePatch(patchText).hunks.flatMap((hunk) =>
      hunk.type === "update" && hunk.move_path ? [hunk.path, hunk.move_path] : [hunk.path],
    )
  } catch {
    // The tool could not read it either, and has written nothing.
    return []
  }
}

/** The files that a call may have written, as the model has named them. */
const namedFiles = (part: V1.Part): ReadonlyArray<string> => {
  if (part.type !== "tool" || (part.state.status !== "running" && part.state.status !== "completed")) return []
  const { filePath, patchText } = part.state.input
  if (part.tool === "apply_patch") return typeof patchText === "string" ? patchedFiles(patchText) : []
  return (part.tool === "edit" || part.tool === "write") && typeof filePath === "string" ? [filePath] : []
}

/** For an answer whose calls have not been closed yet. Nothing when its last step has a patch or needs none. */
export const missingPatch = Effect.fnUntraced(function* ({ info, parts }: V1.WithParts) {
  const step = parts.slice(parts.findLastIndex(({ type }) => type === "step-start"))
  const [start] = step
  if (info.role !== "assistant" || start?.type !== "step-start" || !start.snapshot) return undefined
  const named = step.flatMap(namedFiles)
  if (named.length === 0 || step.some(({ type }) => type === "patch")) return undefined

  const own = OwnChanges.make()
  yield* own.add(named.map((path) => absolutePath({ directory: info.path.cwd }, path)))
  // Only among the changes that snapshots see: a revert would take an ignored file for a new one, and delete it.
  const { hash, files: changed } = yield* Snapshot.use.patch(start.snapshot)
  const files = yield* own.among(changed)
  return files.length > 0 ? { hash, files } : undefined
})

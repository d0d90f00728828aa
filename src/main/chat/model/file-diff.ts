// The change of one file, as the server's diffs and the edit tool report it.
import type { VcsFileDiff } from "../../../bridge/records/chat.ts"
import { amountOf, type Loose, oneOf, present, stringOf, textOf } from "./loose.ts"

export function vcsFileDiff(diff: Loose): VcsFileDiff | undefined {
  const [file, additions, deletions] = [textOf(diff.file), amountOf(diff.additions), amountOf(diff.deletions)]
  if (!file || additions === undefined || deletions === undefined) return undefined
  const status = oneOf(diff.status, ["added", "deleted", "modified"])
  return present({ file, additions, deletions, patch: stringOf(diff.patch), status })
}

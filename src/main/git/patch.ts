// What a patch says about its file. A line inside a hunk is the file's own text, however much it looks like a header.
import type { GitFileStatus } from "../../bridge/records/git.ts"
import type { LineCounts } from "./status.ts"

export function patchLines(patch: string): LineCounts {
  let additions = 0
  let deletions = 0
  let isInHunk = false
  for (const line of patch.split("\n")) {
    if (line.startsWith("diff ")) isInHunk = false
    else if (line.startsWith("@@")) isInHunk = true
    else if (isInHunk && line.startsWith("+")) additions++
    else if (isInHunk && line.startsWith("-")) deletions++
  }
  return { additions, deletions }
}

/** Every line of a hunk has a mark in front, so only a header can follow a line feed directly. */
export function patchStatus(patch: string): GitFileStatus {
  if (patch.includes("\nnew file mode ")) return "added"
  return patch.includes("\ndeleted file mode ") ? "deleted" : "modified"
}

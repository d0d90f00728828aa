// Reads what Git prints about the difference of two trees, for all files at once.
import type { RelativePath } from "@zodezidez/schema/base"
import type { FileDiff } from "@zodezidez/schema/revert"
import { items } from "./runner.ts"

/**
 * For the patches of one comparison: whole ones, and none for what doesn't fit. Every turn of a chat keeps such a record,
 * and a page of its history holds many turns.
 */
export const MAX_PATCHES_BYTES = 500_000

/** How many lines of a file have changed. */
export type Change = Omit<FileDiff, "patch">

/** The outputs of `git diff` for the same files, without renames. */
export interface Outputs {
  /** With `--name-status -z`. */
  readonly statuses: Buffer
  /** With `--numstat -z`. */
  readonly counts: Buffer
}

const statusOf = (code: string): FileDiff["status"] =>
  code.startsWith("A") ? "added" : code.startsWith("D") ? "deleted" : "modified"

/** Whether Git just says that the file changed. A file's own lines begin with another character. */
const isWithheld = (patch: string) => patch.startsWith("Binary files ", patch.lastIndexOf("\n", patch.length - 2) + 1)

const nextFile = Buffer.from("\ndiff --git ")

/** The patch of each file. A file that became a link, or the other way round, has two parts under the same heading. */
export const splitPatches = (patches: Buffer) => {
  const result: Array<string> = []
  let heading: string | undefined
  for (let start = 0; start < patches.length; ) {
    // Lines of a file never begin like this: a sign or a blank stands before them.
    const next = patches.indexOf(nextFile, start)
    const end = next === -1 ? patches.length : next + 1
    const patch = patches.toString("utf8", start, end)
    const first = patch.slice(0, patch.indexOf("\n"))
    if (first === heading) result.push(result.pop() + patch)
    else result.push(patch)
    heading = first
    start = end
  }
  return result
}

export const parse = ({ statuses, counts }: Outputs): ReadonlyArray<Change> => {
  const codes = items(statuses)
  return items(counts).map((item, index) => {
    const [additions = "", deletions = ""] = item.split("\t", 2)
    return {
      path: item.slice(additions.length + deletions.length + 2) as RelativePath,
      status: statusOf(codes[2 * index] ?? ""),
      // Binary files have "-" in place of a number.
      additions: Number(additions) || 0,
      deletions: Number(deletions) || 0,
    }
  })
}

/** The patches by path, out of what `git diff --patch-with-raw -z` prints. The last one of a cut output is incomplete. */
export const parsePatches = (output: Buffer, isCut: boolean): ReadonlyArray<readonly [path: string, patch: string]> => {
  const end = output.indexOf("\0\0")
  if (end === -1) return []
  const paths = items(output.subarray(0, end)).filter((_, index) => index % 2 === 1)
  const patches = splitPatches(output.subarray(end + 2))
  return paths.slice(0, patches.length - (isCut ? 1 : 0)).map((path, index) => {
    const patch = patches[index]!
    return [path, isWithheld(patch) ? "" : patch]
  })
}

/** The changes without those whose patches can't fit any more. Git would read the files for nothing. */
export const fitting = (changes: ReadonlyArray<Change>, room: number) => {
  let total = 0
  return changes.filter(({ path, additions, deletions }) => {
    // The heading has the path twice, and a line has a sign and an end.
    const least = 2 * (path.length + additions + deletions)
    if (least <= room) total += least
    return least <= room && total <= room
  })
}

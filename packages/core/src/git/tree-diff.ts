// Reads what Git prints about the difference of two trees, for all files at once.
import type { RelativePath } from "@zodezidez/schema/base"
import type { FileDiff } from "@zodezidez/schema/revert"
import { items } from "./runner.ts"

/** The outputs of `git diff` for the same files, without renames. */
export interface Outputs {
  /** With `--name-status -z`. */
  readonly statuses: Buffer
  /** With `--numstat -z`. */
  readonly counts: Buffer
  readonly patches: Buffer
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

export const parse = ({ statuses, counts, patches }: Outputs): ReadonlyArray<FileDiff> => {
  const codes = items(statuses)
  const texts = splitPatches(patches)
  return items(counts).map((item, index) => {
    const [additions = "", deletions = ""] = item.split("\t", 2)
    const binary = additions === "-" || deletions === "-"
    const patch = texts[index] ?? ""
    return {
      path: item.slice(additions.length + deletions.length + 2) as RelativePath,
      status: statusOf(codes[2 * index] ?? ""),
      additions: binary ? 0 : Number(additions),
      deletions: binary ? 0 : Number(deletions),
      patch: binary || isWithheld(patch) ? "" : patch,
    }
  })
}

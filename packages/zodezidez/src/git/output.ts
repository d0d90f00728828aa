// Reads the lists that Git prints about changed files. Their items are separated by NUL, since a name may hold anything
// else.

export type Status = "added" | "deleted" | "modified"

export interface ChangedFile {
  /** Relative to the top of the working tree. */
  readonly file: string
  /** Git's letters; "??" for a file that it doesn't track. */
  readonly code: string
  readonly status: Status
}

export interface LineCount {
  readonly file: string
  readonly additions: number
  readonly deletions: number
}

const classify = (code: string): Status => {
  if (code === "??") return "added"
  if (code.includes("U")) return "modified"
  if (code.includes("A") === code.includes("D")) return "modified"
  return code.includes("A") ? "added" : "deleted"
}

const split = (text: string) => text.split("\0").filter((item) => item !== "")

/** The output of `status --porcelain=v1 -z` without renames. */
export const parseStatus = (text: string): ReadonlyArray<ChangedFile> =>
  split(text).flatMap((item) => {
    const [code, file] = [item.slice(0, 2), item.slice(3)]
    return file ? [{ file, code, status: classify(code) }] : []
  })

/** The output of `diff --name-status -z` without renames. */
export const parseNameStatus = (text: string): ReadonlyArray<ChangedFile> => {
  const items = split(text)
  return items.flatMap((code, index) => {
    const file = items[index + 1]
    return index % 2 === 0 && file ? [{ file, code, status: classify(code) }] : []
  })
}

// Binary files have "-" in place of a number.
const count = (field: string | undefined) => Number.parseInt(field ?? "", 10) || 0

/** The output of `diff --numstat -z`. */
export const parseLineCounts = (text: string): ReadonlyArray<LineCount> =>
  split(text).flatMap((item) => {
    const [additions, deletions, ...path] = item.split("\t")
    const file = path.join("\t")
    return file ? [{ file, additions: count(additions), deletions: count(deletions) }] : []
  })

/** The only line of `diff --numstat`, whose name is known. */
export const parseLineCount = (text: string, file: string): LineCount | undefined => {
  const [additions, deletions] = text.split("\t")
  return deletions === undefined ? undefined : { file, additions: count(additions), deletions: count(deletions) }
}

/** The remote whose default branch counts. */
export const primaryRemote = (remotes: ReadonlyArray<string>) =>
  ["origin", "upstream"].find((name) => remotes.includes(name)) ?? remotes[0]

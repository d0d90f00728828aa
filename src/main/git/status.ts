// Which files differ from HEAD and from the index, and by how many lines.
import type { GitFileStatus, GitSection } from "../../bridge/records/git.ts"
import { type Repository, STATUS_FAILURE } from "./repository.ts"

/** `index` and `worktree` are the two letters of Git's short format. */
export interface GitStatusEntry {
  readonly path: string
  readonly index: string
  readonly worktree: string
  /** Where a renamed or copied file came from. */
  readonly from?: string
}

export interface LineCounts {
  readonly additions: number
  readonly deletions: number
}

function gitReviewStatusEntries(porcelain: string): GitStatusEntry[] {
  const entries: GitStatusEntry[] = []
  const records = porcelain.split("\0").values()
  for (const record of records) {
    if (record.length < 4) continue
    const entry = { path: record.slice(3), index: record[0]!, worktree: record[1]! }
    // A rename or a copy is followed by the path that it came from.
    entries.push(/^.?[RC]/.test(record) ? { ...entry, from: records.next().value ?? "" } : entry)
  }
  return entries
}

async function status(repository: Repository, ...args: string[]) {
  const result = await repository.require(STATUS_FAILURE, ["status", "--porcelain=v1", "-z", ...args])
  return gitReviewStatusEntries(result)
}

/** Of the whole repository, or of these paths. It fails rather than answer that nothing has changed. */
export const readStatus = (repository: Repository, ...paths: string[]) =>
  status(repository, "--untracked-files=all", "--", ...paths)

/** Spares Git the search for new files. */
export const readTrackedStatus = (repository: Repository) => status(repository, "--untracked-files=no")

export const isUntracked = (entry: GitStatusEntry) => entry.index === "?"

/** A merge has left it to the user: the index holds several versions, and the file perhaps both behind markers. */
export const isInConflict = ({ index, worktree }: GitStatusEntry) => /U|AA|DD/.test(index + worktree)

/** Whether the entry is listed in that section. Of a file in conflict nothing is ready to be committed. */
export const gitPreviewAvailable = (entry: GitStatusEntry, section: GitSection) =>
  section === "staged" ? entry.index !== " " && !isUntracked(entry) && !isInConflict(entry) : entry.worktree !== " "

const codeOf = (entry: GitStatusEntry, section: GitSection) => (section === "staged" ? entry.index : entry.worktree)

export function gitStatus(entry: GitStatusEntry, section: GitSection): GitFileStatus {
  if (isInConflict(entry)) return entry.index + entry.worktree === "DD" ? "deleted" : "modified"
  const code = codeOf(entry, section)
  if (isUntracked(entry) || code === "A" || code === "C") return "added"
  return code === "D" ? "deleted" : "modified"
}

/** What the section's change of an entry touches: of a renamed file also the old path. */
export const pathsOf = (entry: GitStatusEntry, section: GitSection) =>
  entry.from && codeOf(entry, section) === "R" ? [entry.from, entry.path] : [entry.path]

export const sectionOptions = (section: GitSection) => (section === "staged" ? ["--cached"] : [])

/** By path. A binary file counts 0 and 0. */
export async function gitReviewNumstats(repository: Repository, section: GitSection) {
  const { stdout } = await repository.run(["diff", "--numstat", "-z", ...sectionOptions(section)])
  const counts = new Map<string, LineCounts>()
  const records = stdout.toString().split("\0").values()
  for (const record of records) {
    let [, added, deleted, path] = /^(\d+|-)\t(\d+|-)\t(.*)$/s.exec(record) ?? []
    // A renamed file's two paths follow in records of their own, the old one first.
    if (path === "") [, path] = [records.next().value, records.next().value]
    if (path) counts.set(path, { additions: Number(added) || 0, deletions: Number(deleted) || 0 })
  }
  return counts
}

// Which files differ from HEAD and from the index, and by how many lines.
import type { GitFileStatus, GitSection } from "../../bridge/records/git.ts"
import { type Repository, STATUS_FAILURE } from "./repository.ts"

/** `index` and `worktree` are the two letters of Git's short format. */
export interface GitStatusEntry {
  readonly path: string
  readonly index: string
  readonly worktree: string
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
    entries.push({ path: record.slice(3), index: record[0]!, worktree: record[1]! })
    // A rename or a copy is followed by the path that it came from.
    if (/^.?[RC]/.test(record)) records.next()
  }
  return entries
}

/** Of the whole repository, or of these paths. It fails rather than answer that nothing has changed. */
export async function readStatus(repository: Repository, ...paths: string[]): Promise<GitStatusEntry[]> {
  const args = ["status", "--porcelain=v1", "-z", "--untracked-files=all", "--", ...paths]
  return gitReviewStatusEntries(await repository.require(STATUS_FAILURE, args))
}

export const isUntracked = (entry: GitStatusEntry) => entry.index === "?"

/** Whether the entry is listed in that section. */
export const gitPreviewAvailable = (entry: GitStatusEntry, section: GitSection) =>
  section === "staged" ? entry.index !== " " && !isUntracked(entry) : entry.worktree !== " "

export function gitStatus(entry: GitStatusEntry, section: GitSection): GitFileStatus {
  const code = section === "staged" ? entry.index : entry.worktree
  if (isUntracked(entry) || code === "A" || code === "C") return "added"
  return code === "D" ? "deleted" : "modified"
}

export const sectionOptions = (section: GitSection) => (section === "staged" ? ["--cached"] : [])

/** By path. A binary file counts 0 and 0; a renamed one is left out. */
export async function gitReviewNumstats(repository: Repository, section: GitSection) {
  const { stdout } = await repository.run(["diff", "--numstat", "-z", ...sectionOptions(section)])
  const counts = new Map<string, LineCounts>()
  for (const record of stdout.toString().split("\0")) {
    const [, added, deleted, path] = /^(\d+|-)\t(\d+|-)\t(.+)$/s.exec(record) ?? []
    if (path) counts.set(path, { additions: Number(added) || 0, deletions: Number(deleted) || 0 })
  }
  return counts
}

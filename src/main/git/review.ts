// The review of a repository: its changed files without their patches, and one file's patch when it is asked for.
import type { GitReview, GitReviewFile, GitReviewFileRef, GitSection } from "../../bridge/records/git.ts"
import { readBasis } from "./basis.ts"
import { listGitCommitPage, listGitUnpushed } from "./history.ts"
import { patchLines } from "./patch.ts"
import type { Repository } from "./repository.ts"
import {
  type GitStatusEntry,
  gitPreviewAvailable,
  gitReviewNumstats,
  gitStatus,
  isInConflict,
  isUntracked,
  type LineCounts,
  pathsOf,
  readStatus,
  sectionOptions,
} from "./status.ts"

const NO_LINES: LineCounts = { additions: 0, deletions: 0 }

export const emptyReview = (): GitReview => ({
  staged: [],
  changes: [],
  commits: [],
  hasMoreCommits: false,
  hasUnpushedCommits: false,
})

export const unchangedFile = (file: string): GitReviewFile => ({ file, patch: "", ...NO_LINES, status: "modified" })

const reviewFile = (entry: GitStatusEntry, section: GitSection, counts = NO_LINES, patch = ""): GitReviewFile => ({
  file: entry.path,
  patch,
  ...counts,
  status: gitStatus(entry, section),
  ...(isUntracked(entry) && { untracked: true }),
})

export async function listGitReview(repository: Repository): Promise<GitReview> {
  // Before the lists, so that what is staged between the two is taken for new, and not for shown.
  const basis = await readBasis(repository)
  const status = readStatus(repository)
  const filesOf = async (section: GitSection) => {
    const [entries, counts] = await Promise.all([status, gitReviewNumstats(repository, section)])
    return entries
      .filter((entry) => gitPreviewAvailable(entry, section))
      .map((entry) => reviewFile(entry, section, counts.get(entry.path)))
  }
  const [staged, changes, { commits, hasMore }, unpushed] = await Promise.all([
    filesOf("staged"),
    filesOf("changes"),
    listGitCommitPage(repository, 0),
    listGitUnpushed(repository),
  ])
  return { basis, staged, changes, commits, hasMoreCommits: hasMore, ...unpushed }
}

/** Reads the whole status: limited to the path, Git would take a renamed file for a new one. */
export const findChange = async (repository: Repository, { path, section }: GitReviewFileRef) =>
  (await readStatus(repository)).find((entry) => entry.path === path && gitPreviewAvailable(entry, section))

/** What `git diff` is to compare. */
function sidesOf(entry: GitStatusEntry, section: GitSection) {
  const wholeFile = ["--no-index", "--", "/dev/null", entry.path]
  if (isUntracked(entry)) return wholeFile
  if (!isInConflict(entry)) return ["--find-renames", ...sectionOptions(section), "--", ...pathsOf(entry, section)]
  // Against the index Git would compare with all versions at once. Where only one side still has the file, the conflict
  // is about the whole of it.
  return /UU|AA/.test(entry.index + entry.worktree) ? ["HEAD", "--", entry.path] : wholeFile
}

export async function getGitReviewFileDiff(repository: Repository, file: GitReviewFileRef): Promise<GitReviewFile> {
  const entry = await findChange(repository, file)
  if (!entry) return unchangedFile(file.path)
  // The exit code says nothing here: without the index it is 1 whenever there is a patch.
  const patch = (await repository.run(["diff", "--unified=3", ...sidesOf(entry, file.section)])).stdout.toString()
  return reviewFile(entry, file.section, patchLines(patch), patch)
}

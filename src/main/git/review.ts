// The review of a repository: its changed files without their patches, and one file's patch when it is asked for.
import type { GitReview, GitReviewFile, GitReviewFileRef, GitSection } from "../../bridge/records/git.ts"
import { gitHasUnpushedCommits, listGitCommitPage, listGitOutgoing } from "./history.ts"
import { patchLines } from "./patch.ts"
import type { Repository } from "./repository.ts"
import {
  type GitStatusEntry,
  gitPreviewAvailable,
  gitReviewNumstats,
  gitStatus,
  isUntracked,
  type LineCounts,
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
  const status = readStatus(repository)
  const filesOf = async (section: GitSection) => {
    const [entries, counts] = await Promise.all([status, gitReviewNumstats(repository, section)])
    return entries
      .filter((entry) => gitPreviewAvailable(entry, section))
      .map((entry) => reviewFile(entry, section, counts.get(entry.path)))
  }
  const [staged, changes, { commits, hasMore }, outgoing, hasUnpushedCommits] = await Promise.all([
    filesOf("staged"),
    filesOf("changes"),
    listGitCommitPage(repository, 0),
    listGitOutgoing(repository),
    gitHasUnpushedCommits(repository),
  ])
  return { staged, changes, commits, hasMoreCommits: hasMore, hasUnpushedCommits, ...(outgoing && { outgoing }) }
}

/** Reads the whole status: limited to the path, Git would take a renamed file for a new one. */
export const findChange = async (repository: Repository, { path, section }: GitReviewFileRef) =>
  (await readStatus(repository)).find((entry) => entry.path === path && gitPreviewAvailable(entry, section))

export async function getGitReviewFileDiff(repository: Repository, file: GitReviewFileRef): Promise<GitReviewFile> {
  const entry = await findChange(repository, file)
  if (!entry) return unchangedFile(file.path)
  const sides = isUntracked(entry) ? ["--no-index", "--", "/dev/null"] : [...sectionOptions(file.section), "--"]
  // The exit code says nothing here: without the index it is 1 whenever there is a patch.
  const patch = (await repository.run(["diff", "--unified=3", ...sides, file.path])).stdout.toString()
  return reviewFile(entry, file.section, patchLines(patch), patch)
}

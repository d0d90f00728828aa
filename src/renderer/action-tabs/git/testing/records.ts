// Git's records for tests of the Git changes tab.
import type { GitCommitEntry, GitReview, GitReviewFile } from "../../../../bridge/records/git.ts"

/**
 * The given fields are spread last, so they win over the defaults and even over the id and the
 * parents.
 */
export const commit = (id: string, parents: string[] = [], fields: Partial<GitCommitEntry> = {}): GitCommitEntry => ({
  id,
  parents,
  subject: `Коммит ${id}`,
  body: "",
  author: "Анна",
  date: "2026-03-01",
  refs: [],
  files: [],
  ...fields,
})

export const changed = (file: string, fields: Partial<GitReviewFile> = {}): GitReviewFile => ({
  file,
  patch: "",
  additions: 1,
  deletions: 0,
  status: "modified",
  ...fields,
})

/**
 * Holds one commit without parents by default; commits given in the fields replace that list and
 * are not added to it.
 */
export const review = (fields: Partial<GitReview> = {}): GitReview => ({
  staged: [],
  changes: [],
  commits: [commit("first")],
  hasMoreCommits: false,
  hasUnpushedCommits: false,
  ...fields,
})

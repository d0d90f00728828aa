// A changed file as the review lists it. One that is staged and changed again is listed in both sections.
import type { GitReviewFile, GitSection } from "../../../../bridge/records/git.ts"

export interface ListedFile extends GitReviewFile {
  section: GitSection
}

export const inSection = (files: readonly GitReviewFile[], section: GitSection): ListedFile[] =>
  files.map((file) => ({ ...file, section }))

export const selectionKey = ({ section, file }: ListedFile) => `${section}:${file}`

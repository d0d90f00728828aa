// The repository of one project, whether it lies on this machine or on an SSH host.
import type {
  GitBasis,
  GitBranchState,
  GitChange,
  GitCommitFileRef,
  GitCommitPage,
  GitFilePreview,
  GitRemoteAccess,
  GitRemoteState,
  GitReview,
  GitReviewFile,
  GitReviewFileRef,
} from "../../bridge/records/git.ts"

export interface ProjectGit {
  /** Empty outside a repository. */
  review(): Promise<GitReview>
  reviewFileDiff(file: GitReviewFileRef): Promise<GitReviewFile>
  reviewFilePreview(file: GitReviewFileRef): Promise<GitFilePreview>
  commitPage(offset: number): Promise<GitCommitPage>
  commitFileDiff(file: GitCommitFileRef): Promise<GitReviewFile>
  /** Nothing outside a repository. */
  branches(): Promise<GitBranchState | undefined>

  change(change: GitChange): Promise<void>
  /** What the user was shown, here and below, is what the operation keeps to: it fails when that is no longer so. */
  commit(message: string, shown?: GitBasis): Promise<void>
  fetch(): Promise<void>
  pull(shownBranch?: string): Promise<void>
  push(shownBranch?: string): Promise<void>

  remote(): Promise<GitRemoteState>
  /** Takes an address that `gitRemoteUrl` has normalised. */
  setRemote(url: string): Promise<GitRemoteState>
  removeRemote(): Promise<GitRemoteState>
  checkRemote(): Promise<GitRemoteAccess>
}

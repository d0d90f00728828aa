// A project's repository: changes, history, branches, worktrees, its remote and the user's access to GitHub. Paths are
// relative to the repository, exactly as Git prints them.
import type { Ready, Unavailable } from "./common.ts"
import type { WorkspaceRequest, WorkspaceTarget } from "./workspace.ts"

/** "staged" is the index against HEAD; "changes" is the working tree against the index, with untracked files. */
export type GitSection = "staged" | "changes"

export type GitFileStatus = "added" | "deleted" | "modified"

export interface GitReviewFile {
  file: string
  /** Empty in the lists of a review. */
  patch: string
  additions: number
  deletions: number
  status: GitFileStatus
  untracked?: true
}

export interface GitCommitEntry {
  id: string
  parents: string[]
  subject: string
  body: string
  author: string
  /** YYYY-MM-DD */
  date: string
  /** Decorations as Git prints them, such as "HEAD -> main" and "tag: v1". */
  refs: string[]
  files: string[]
}

export interface GitCommitPage {
  commits: GitCommitEntry[]
  hasMore: boolean
}

export interface GitOutgoing {
  branch: string
  upstream: string
  commits: GitCommitEntry[]
}

/** What a commit goes out from. */
export interface GitBasis {
  /** The current branch, or the short hash of a detached HEAD. */
  branch: string
  /** Stands for all that is staged, with its contents. */
  staged: string
}

export interface GitReview {
  /** Absent outside a repository. */
  basis?: GitBasis
  staged: GitReviewFile[]
  changes: GitReviewFile[]
  commits: GitCommitEntry[]
  hasMoreCommits: boolean
  hasUnpushedCommits: boolean
  outgoing?: GitOutgoing
}

export type GitFilePreview = Ready<{ content: string }> | Unavailable

export interface GitBranchState {
  branches: string[]
  /** The short hash of HEAD when it is detached. */
  current: string
  dirty: boolean
  dirtyCount: number
  detached?: true
}

export interface GitWorktree {
  directory: string
  name: string
  branch?: string
  locked?: true
  prunable?: true
  /** Opens the worktree as a project. */
  workspace: WorkspaceTarget
}

export interface GitWorktreeList {
  primary: GitWorktree
  worktrees: GitWorktree[]
  /** The worktree that holds the project which was asked about. */
  currentWorkspace?: WorkspaceTarget
}

export interface GitRemoteState {
  isRepository: boolean
  url?: string
}

export type GitRemoteAccess = { status: "connected" } | { status: "origin-missing" } | Unavailable

export interface GitHubAuthState {
  ghAvailable: boolean
  authenticated: boolean
  login?: string
}

export interface GitHubLogin {
  status: "waiting"
  /** The one-time code that the user types on GitHub's page. */
  code: string
}

export interface SshPublicKey {
  /** The file's name. */
  id: string
  name: string
  type: string
  comment: string
  publicKey: string
}

export interface SshKeyUploadRequest {
  keyID: string
  title: string
}

/**
 * Many files are staged or unstaged in one step; what cannot be undone takes one file at a time. A list with a conflict's
 * markers in one of its files is not staged, because nobody has looked at each.
 */
export type GitChange = { untracked?: boolean | undefined } & (
  | { action: "stage" | "unstage"; path: string | readonly string[] }
  /** Refused when the file's lines are no longer those that were shown. */
  | { action: "discard"; path: string; shown?: GitShownLines | undefined }
)

/** The lines of a change as the user saw them. */
export interface GitShownLines {
  /** Empty when only their number was on the screen. */
  patch: string
  additions: number
  deletions: number
}

export interface GitReviewFileRef {
  path: string
  section: GitSection
}

export interface GitCommitFileRef {
  commitID: string
  path: string
}

export type GitChangeRequest = WorkspaceRequest & GitChange
export type GitReviewFileRequest = WorkspaceRequest & GitReviewFileRef
export type GitCommitFileRequest = WorkspaceRequest & GitCommitFileRef
/** Refused when the project is on another branch than the one shown. */
export type GitSyncRequest = WorkspaceRequest & { branch?: string | undefined }
/** Refused when the commit would go out from anything else than was shown. */
export type GitCommitRequest = WorkspaceRequest & { message: string; shown?: GitBasis | undefined }
export type GitCommitPageRequest = WorkspaceRequest & { offset: number }
export type GitWorktreeRequest = WorkspaceRequest & { name: string }
export type GitRemoteRequest = WorkspaceRequest & { url: string }

// A project's branches and worktrees. They are asked for together, and every request starts a handful of Git processes,
// so equal ones of the same moment share one.
import type { GitBranchState, GitWorktree } from "../../bridge/records/git.ts"
import { sameWorkspace, type WorkspaceTarget, workspaceRefKey } from "../../bridge/records/workspace.ts"
import { desktopApi } from "./desktop-api.ts"

function sharedForAMoment<Answer>(ask: (workspace: WorkspaceTarget) => Promise<Answer>) {
  const asked = new Map<string, Promise<Answer>>()
  return (workspace: WorkspaceTarget) => {
    const key = workspaceRefKey(workspace)
    const answer = asked.get(key) ?? ask(workspace)
    asked.set(key, answer)
    // Whoever asks later may know of a change that this answer misses.
    queueMicrotask(() => asked.delete(key))
    return answer
  }
}

const listGitBranches = sharedForAMoment((workspace) => desktopApi.listGitBranches(workspace))
export const listGitWorktrees = sharedForAMoment((workspace) => desktopApi.listGitWorktrees(workspace))

/** The branches that can be opened: each is checked out in one of the repository's worktrees. */
export interface WorktreeBranches {
  state: GitBranchState
  /** Only those whose branch is known. */
  worktrees: GitWorktree[]
}

/** A worktree that cannot be read only makes the menu shorter. */
const orNothing = <Value>(answer: Promise<Value>) => answer.catch(() => undefined)

/** Answers nothing for a folder that is no repository. */
export async function loadWorktreeBranches(workspace: WorkspaceTarget): Promise<WorktreeBranches | undefined> {
  const [state, list] = await Promise.all([listGitBranches(workspace), orNothing(listGitWorktrees(workspace))])
  if (!state) return undefined
  if (!list) return { state, worktrees: [] }

  const branchOf = async (worktree: GitWorktree) => {
    if (worktree.branch) return worktree.branch
    if (sameWorkspace(worktree.workspace, list.currentWorkspace ?? workspace)) return state.current
    return (await orNothing(listGitBranches(worktree.workspace)))?.current
  }
  const worktrees = await Promise.all(
    [list.primary, ...list.worktrees].map(async (worktree) => ({ ...worktree, branch: await branchOf(worktree) })),
  )
  return { state, worktrees: worktrees.filter(({ branch }) => branch) }
}

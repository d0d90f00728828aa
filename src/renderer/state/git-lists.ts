// A project's branches and worktrees. One changed file makes several controls ask for them in the same moment, and
// every request starts a handful of Git processes, so those controls share one.
import { type WorkspaceTarget, workspaceRefKey } from "../../bridge/records/workspace.ts"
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

export const listGitBranches = sharedForAMoment((workspace) => desktopApi.listGitBranches(workspace))
export const listGitWorktrees = sharedForAMoment((workspace) => desktopApi.listGitWorktrees(workspace))

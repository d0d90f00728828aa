/** The branches that can be opened: each is checked out in one of the repository's worktrees. */
import type { GitBranchState, GitWorktree } from "../../../../bridge/records/git.ts"
import { sameWorkspace, type WorkspaceTarget } from "../../../../bridge/records/workspace.ts"
import type { MenuItem } from "../../../kit/menu/entries.ts"
import { russianPlural } from "../../../kit/text/russian-plural.ts"
import { listGitBranches, listGitWorktrees } from "../../../state/git-lists.ts"

export interface WorktreeBranches {
  state: GitBranchState
  /** Only those whose branch is known. */
  worktrees: GitWorktree[]
}

export interface BranchItem extends MenuItem {
  worktree?: GitWorktree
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

const uncommittedLabel = (count: number) =>
  count > 0 ? `Незакоммичено: ${count} ${russianPlural(count, "файл", "файла", "файлов")}` : undefined

export function branchItems({ state, worktrees }: WorktreeBranches): BranchItem[] {
  return state.branches.flatMap((name) => {
    const selected = !state.detached && name === state.current
    const worktree = worktrees.find(({ branch }) => branch === name)
    const description = selected && state.dirty ? uncommittedLabel(state.dirtyCount) : undefined
    return selected || worktree ? [{ id: name, label: name, selected, description, worktree }] : []
  })
}

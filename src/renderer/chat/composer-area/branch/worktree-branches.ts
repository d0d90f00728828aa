/** The branch menu's items. */
import type { GitWorktree } from "../../../../bridge/records/git.ts"
import type { MenuItem } from "../../../kit/menu/entries.ts"
import { russianPlural } from "../../../kit/text/russian-plural.ts"
import type { WorktreeBranches } from "../../../state/git-lists.ts"

export interface BranchItem extends MenuItem {
  worktree?: GitWorktree
}

/**
 * Nothing for a count of zero, so the item then has no description.
 */
const uncommittedLabel = (count: number) =>
  count > 0 ? `Незакоммичено: ${count} ${russianPlural(count, "файл", "файла", "файлов")}` : undefined

export function branchItems({ state, worktrees }: WorktreeBranches): BranchItem[] {
  return state.branches.flatMap((name) => {
    // A detached state selects no branch, even if a name is still given as current.
    const selected = !state.detached && name === state.current
    const worktree = worktrees.find(({ branch }) => branch === name)
    const description = selected && state.dirty ? uncommittedLabel(state.dirtyCount) : undefined
    // Only the current branch and branches with a worktree are listed, in the order of the state.
    // The others are left out.
    return selected || worktree ? [{ id: name, label: name, selected, description, worktree }] : []
  })
}

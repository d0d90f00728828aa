// The worktrees of a Git changes tab: making one, and resetting or removing the linked one that the tab shows.
import type { GitWorktree, GitWorktreeList } from "../../../../bridge/records/git.ts"
import { sameWorkspace, type WorkspaceTarget } from "../../../../bridge/records/workspace.ts"
import type { MenuAction } from "../../../kit/menu/entries.ts"
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { errorMessage } from "../../../state/errors.ts"
import type { ProjectOnDisk } from "../../../state/project/project-on-disk.ts"
import { whenChanged } from "../../../state/when-changed.svelte.ts"
import type { GitChangesTabProps } from "../../tabs/view-props.ts"

export interface WorktreeAction extends MenuAction {
  id: "reset" | "remove"
}

/**
 * The primary worktree is kept beside the current one because a removal needs somewhere to go
 * afterwards.
 */
interface Managed {
  current: GitWorktree
  primary: GitWorktree
}

function managedWorktree(list: GitWorktreeList, asked: WorkspaceTarget): Managed | undefined {
  // The workspace that the list itself reports wins over the one asked for, which serves only when
  // the list names none.
  const current = list.worktrees.find(({ workspace }) => sameWorkspace(workspace, list.currentWorkspace ?? asked))
  // A locked or prunable worktree counts as nothing to manage, so no actions are offered for it.
  return current && !current.locked && !current.prunable ? { current, primary: list.primary } : undefined
}

export class WorktreeActions {
  menuOpen = $state(false)
  /**
   * A copy taken when the action was chosen. It keeps naming the same worktree while the user
   * decides, and confirm compares its branch with the one found then.
   */
  pending = $state.raw<Managed & { kind: WorktreeAction["id"] }>()
  running = $state(false)
  readonly #inputs: () => GitChangesTabProps
  readonly #project: () => ProjectOnDisk | undefined
  /** Nothing where there is no worktree to manage, or no list: the review tells what is wrong with Git. */
  readonly #managed = $derived.by(() => {
    const project = this.#project()
    const list = project?.worktrees.value
    return project && list && managedWorktree(list, project.workspace)
  })

  constructor(inputs: () => GitChangesTabProps, project: () => ProjectOnDisk | undefined) {
    this.#inputs = inputs
    this.#project = project
    // An open menu was opened for the former worktree, so it closes when the managed one changes.
    whenChanged(
      () => this.#managed,
      () => (this.menuOpen = false),
    )
  }

  /** Empty when there is nothing to manage. */
  get actions() {
    const { resetGitWorktree, removeGitWorktree, selectGitWorktree } = this.#inputs()
    const actions: WorktreeAction[] = []
    if (!this.#managed) return actions
    if (resetGitWorktree) actions.push({ id: "reset", label: "Сбросить", tone: "warning" })
    // Removing also needs a way to select another worktree, since the tab must leave the one that
    // is gone.
    if (removeGitWorktree && selectGitWorktree) {
      // The divider parts this entry from the reset above it; standing alone, it has none.
      actions.push({ id: "remove", label: "Удалить", tone: "danger", dividerBefore: actions.length > 0 })
    }
    return actions
  }

  get locked() {
    return this.running || (this.#inputs().gitDisabled ?? false)
  }

  choose = ({ id }: WorktreeAction) => {
    this.menuOpen = false
    if (this.#managed && !this.locked) this.pending = { ...this.#managed, kind: id }
  }

  confirm = async () => {
    // A second confirmation while the first still runs is ignored, so one choice cannot reset or
    // remove twice.
    if (!this.pending || this.running) return
    const { kind, current, primary } = this.pending
    // Taken now: the removal closes this tab before it answers.
    const { resetGitWorktree, removeGitWorktree, selectGitWorktree } = this.#inputs()
    this.running = true
    try {
      // The list is loaded again before the comparison, because the branch may have been switched
      // outside the app while the question was open. If the action was chosen on "a" and the
      // worktree is now on "b", nothing is reset or removed.
      await this.#project()?.worktrees.refresh()
      if (this.#managed?.current.branch !== current.branch) {
        // Clearing the choice means the user must choose again for the new branch. When the host
        // call itself fails, the choice stays and can be confirmed once more.
        this.pending = undefined
        throw new Error("В рабочей копии теперь другая ветка. Проверьте её и повторите попытку")
      }
      await (kind === "reset" ? resetGitWorktree : removeGitWorktree)?.(current.workspace)
      // Reached only after the removal has succeeded; a rejected one jumps to the toast and leaves
      // the selection as it was.
      if (kind === "remove") selectGitWorktree?.(primary)
      this.pending = undefined
    } catch (error) {
      toasts.error(errorMessage(error, "Не удалось изменить рабочую копию"))
    }
    this.running = false
  }

  /** The branch selector reports a failure. */
  create = async (name: string) => {
    const { workspace, createGitWorktree, selectGitWorktree } = this.#inputs()
    if (!workspace) throw new Error("Папка проекта не указана")
    // The owner's own way of creating goes first, and the desktop is asked where it gives none. A
    // failure of either reaches the caller, and then nothing is selected.
    const worktree = await (createGitWorktree?.(name) ?? desktopApi.createGitWorktree(workspace, name))
    selectGitWorktree?.(worktree)
    return worktree
  }
}

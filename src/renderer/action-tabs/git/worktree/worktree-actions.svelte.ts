// The worktrees of a Git changes tab: making one, and resetting or removing the linked one that the tab shows.
import type { GitWorktree, GitWorktreeList } from "../../../../bridge/records/git.ts"
import { sameWorkspace, type WorkspaceTarget } from "../../../../bridge/records/workspace.ts"
import type { MenuAction } from "../../../kit/menu/entries.ts"
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { coalesce } from "../../../state/coalesce.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { errorMessage } from "../../../state/errors.ts"
import { listGitWorktrees } from "../../../state/git-lists.ts"
import { Latest } from "../../../state/latest.ts"
import { whenChanged } from "../../../state/when-changed.svelte.ts"
import type { GitChangesTabProps } from "../../tabs/view-props.ts"

export interface WorktreeAction extends MenuAction {
  id: "reset" | "remove"
}

interface Managed {
  current: GitWorktree
  primary: GitWorktree
}

interface Target {
  workspace(): WorkspaceTarget | undefined
  readonly revision: number
}

function managedWorktree(list: GitWorktreeList, asked: WorkspaceTarget): Managed | undefined {
  const current = list.worktrees.find(({ workspace }) => sameWorkspace(workspace, list.currentWorkspace ?? asked))
  return current && !current.locked && !current.prunable ? { current, primary: list.primary } : undefined
}

export class WorktreeActions {
  menuOpen = $state(false)
  pending = $state.raw<Managed & { kind: WorktreeAction["id"] }>()
  running = $state(false)
  #managed = $state.raw<Managed>()
  readonly #inputs: () => GitChangesTabProps
  readonly #latest = new Latest()

  constructor(inputs: () => GitChangesTabProps, target: Target) {
    this.#inputs = inputs
    let asked: WorkspaceTarget | undefined
    const reload = coalesce(() => this.#load(asked))
    whenChanged(
      () => ({ workspace: target.workspace(), revision: target.revision }),
      ({ workspace }) => {
        // Until the answer is there, the menu must not offer the previous project's worktree.
        if (workspace !== asked) this.#managed = undefined
        asked = workspace
        this.menuOpen = false
        this.#latest.invalidate()
        void reload()
      },
    )
  }

  /** Empty when there is nothing to manage. */
  get actions() {
    const { resetGitWorktree, removeGitWorktree, selectGitWorktree } = this.#inputs()
    const actions: WorktreeAction[] = []
    if (!this.#managed) return actions
    if (resetGitWorktree) actions.push({ id: "reset", label: "Сбросить", tone: "warning" })
    if (removeGitWorktree && selectGitWorktree) {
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
    if (!this.pending || this.running) return
    const { kind, current, primary } = this.pending
    // Taken now: the removal closes this tab before it answers.
    const { resetGitWorktree, removeGitWorktree, selectGitWorktree } = this.#inputs()
    this.running = true
    try {
      await (kind === "reset" ? resetGitWorktree : removeGitWorktree)?.(current.workspace)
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
    const worktree = await (createGitWorktree?.(name) ?? desktopApi.createGitWorktree(workspace, name))
    selectGitWorktree?.(worktree)
    return worktree
  }

  async #load(workspace: WorkspaceTarget | undefined) {
    const isCurrent = this.#latest.begin()
    // A list that cannot be read leaves nothing to manage; the review tells what is wrong with Git.
    const list = workspace && (await listGitWorktrees(workspace).catch(() => undefined))
    if (isCurrent()) this.#managed = workspace && list && managedWorktree(list, workspace)
  }
}

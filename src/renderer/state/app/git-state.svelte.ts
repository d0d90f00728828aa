// Makes, resets and removes the Git worktrees of the current project.
import { sameWorkspace, type WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { chatsInUse, endUse } from "../../chat-state/shown-chats.ts"
import { desktopApi } from "../desktop-api.ts"
import { lookAgainEverywhere } from "../project/project-on-disk.ts"
import type { Navigation } from "./navigation.ts"
import type { Overview } from "./overview.svelte.ts"
import type { Selection } from "./selection.svelte.ts"

/**
 * Has the host create, reset or remove a worktree and then brings the app into line with the
 * result. Each method first refuses if an agent is busy there, then waits for the host, then moves
 * the selection, drops chats or announces the removal, and refreshes the overview last. If the
 * host fails, the method rejects before any of the app's state has changed.
 */
export interface RemovedGitWorktree {
  workspace: WorkspaceTarget
  revision: number
}

interface GitStateParts {
  selection: Selection
  overview: Overview
  navigation: Navigation
  /** An agent works in the open chat or in that folder. */
  isBusy(workspace: WorkspaceTarget): boolean
}

export class GitState {
  /** Screens that show it move away. */
  removedWorktree = $state.raw<RemovedGitWorktree>()
  readonly #parts: GitStateParts
  /**
   * Counts changes of all three kinds. Creating one worktree and then removing it gives the
   * removal revision 2.
   */
  #revision = 0

  constructor(parts: GitStateParts) {
    this.#parts = parts
  }

  async createWorktree(name: string) {
    const { selection, navigation, overview, isBusy } = this.#parts
    const { workspace } = selection
    // An SSH project is refused here as well, with the same message as a missing folder.
    if (workspace.kind !== "local" || !workspace.directory) throw new Error("Папка проекта не указана")
    if (isBusy(workspace)) throw new Error("Нельзя создать рабочую папку во время выполнения")
    const worktree = await desktopApi.createGitWorktree(workspace, name)
    navigation.selectGitWorktree(worktree.workspace)
    this.#worktreesChanged()
    await overview.refresh()
    return worktree
  }

  async resetWorktree(workspace: WorkspaceTarget) {
    const { selection, navigation, overview, isBusy } = this.#parts
    if (isBusy(workspace)) throw new Error("Нельзя сбросить рабочую папку во время выполнения")
    await desktopApi.resetGitWorktree(workspace)
    // Leaves the worktree selected and gives up just the open chat.
    if (selection.isCurrent(workspace)) navigation.newChat()
    // The reset has archived its chats.
    for (const chat of chatsInUse()) if (sameWorkspace(chat.workspace, workspace)) endUse(chat)
    this.#worktreesChanged()
    await overview.refresh()
  }

  async removeWorktree(workspace: WorkspaceTarget) {
    const { overview, isBusy } = this.#parts
    if (isBusy(workspace)) throw new Error("Нельзя удалить рабочую папку во время выполнения")
    await desktopApi.removeGitWorktree(workspace)
    // A new object with a higher revision each time, so removing the same folder a second time
    // still reaches the screens as a change.
    this.removedWorktree = { workspace, revision: this.#worktreesChanged() }
    await overview.refresh()
  }

  /** The other worktrees of the repository list them too. */
  #worktreesChanged() {
    lookAgainEverywhere()
    return ++this.#revision
  }
}

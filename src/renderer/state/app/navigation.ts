// Moving between projects and chats, with everything that has to follow: the agents, the model, the event streams.
import { chatKey, type SessionRef, type WorkspaceTarget, workspaceKey } from "../../../bridge/records/workspace.ts"
import type { ChatSessionController } from "../../chat-state/chat-session-controller.ts"
import { desktopApi } from "../desktop-api.ts"
import { Latest } from "../latest.ts"
import { openSshProject } from "../open-ssh-project.ts"
import type { AgentsStore } from "./agents-store.svelte.ts"
import type { ModelsStore } from "./models-store.svelte.ts"
import type { Overview } from "./overview.svelte.ts"
import { noWorkspace } from "./projects.ts"
import type { RunningChats } from "./running/running-chats.svelte.ts"
import type { Selection } from "./selection.svelte.ts"

interface NavigationParts {
  selection: Selection
  overview: Overview
  session: ChatSessionController
  models: ModelsStore
  agents: AgentsStore
  running: RunningChats
  syncStreams(): void
}

export class Navigation {
  readonly #parts: NavigationParts
  readonly #moves = new Latest()
  #drafts = 0

  constructor(parts: NavigationParts) {
    this.#parts = parts
  }

  enter(workspace: WorkspaceTarget, project = workspace) {
    this.#parts.selection.set(workspace, project)
    this.#parts.syncStreams()
  }

  async openChat(ref: SessionRef) {
    const { overview, selection, session, models, agents, running } = this.#parts
    const isLatest = this.#moves.begin()
    if (!overview.findChat(ref)) await overview.refresh()
    const chat = overview.findChat(ref)
    if (!chat || !isLatest()) return

    const { workspace, sessionID, directory } = chat
    if (!selection.isCurrent(workspace)) this.enter(workspace)
    agents.setScope(chatKey(chat))
    models.useSessionModel(chat.model)
    agents.useSessionAgent(chat.agentID)
    await session.open({ workspace, sessionID, directory, knownRunStatus: running.get(chat)?.status })
  }

  newChat() {
    this.#parts.session.reset()
    this.#parts.models.useDraftModel()
  }

  newChatInProject(workspace: WorkspaceTarget) {
    openSshProject(workspace)
    if (!this.#parts.selection.isCurrent(workspace)) this.enter(workspace)
    this.newChat()
  }

  async selectProject(workspace: WorkspaceTarget) {
    const { selection, overview } = this.#parts
    openSshProject(workspace)
    if (selection.isCurrent(workspace) && selection.isSelected(workspace)) return
    this.enter(workspace)
    this.newChat()
    await overview.refresh()
  }

  /** `entered` is called as soon as the user has chosen a folder: the rest may take a server's start. */
  async addProject(entered?: () => void) {
    const { selection, overview } = this.#parts
    const directory = await desktopApi.selectDirectory()
    if (!directory) return
    const workspace = { kind: "local", directory } as const
    overview.unhide(workspace)
    const refreshed = selection.isCurrent(workspace) ? overview.refresh() : this.selectProject(workspace)
    entered?.()
    await refreshed
  }

  /** The selected project and the model stay. */
  selectGitWorktree(workspace: WorkspaceTarget) {
    const { selection, session } = this.#parts
    if (selection.isCurrent(workspace)) return
    this.enter(workspace, selection.project)
    session.reset()
  }

  async removeProject(workspace: WorkspaceTarget) {
    const { overview } = this.#parts
    if (!overview.findProject(workspace)) return
    overview.hide(workspace)
    await this.forgetProject(workspace)
  }

  async forgetProject(workspace: WorkspaceTarget) {
    const { selection, overview } = this.#parts
    if (selection.isCurrent(workspace) || selection.isSelected(workspace)) {
      this.enter(noWorkspace)
      // Left open without a directory, its chat could not even be stopped.
      this.newChat()
    }
    await overview.refresh()
  }

  async restoreProject(workspace: WorkspaceTarget) {
    const { overview } = this.#parts
    if (!overview.isHidden(workspace)) return
    overview.unhide(workspace)
    await overview.refresh()
  }

  /** The open chat is another one, or a new one, or has just got its session. */
  followSession(sessionID: string) {
    const { selection, agents } = this.#parts
    const { workspace } = selection
    if (!sessionID) {
      this.#moves.invalidate()
      return agents.setScope(`draft:${workspaceKey(workspace)}:${++this.#drafts}`)
    }
    agents.setScope(chatKey({ workspace, sessionID }), true)
    // At worst the user gets a notification about the chat they are looking at.
    desktopApi.setActiveChatSession({ workspace, sessionID }).catch(() => undefined)
  }
}

// The lists of projects and chats, in the host's order, with the user's pins and without the removed projects.
import type { ChatInfo, ChatProject } from "../../../bridge/records/chat.ts"
import {
  chatKey,
  type SessionRef,
  sessionRefsEqual,
  type WorkspaceTarget,
  workspaceKey,
} from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../desktop-api.ts"
import { type ErrorReporter, errorMessage } from "../errors.ts"
import { applyProjectLists, type Pinnable, withKey, withoutKey, withoutWorkspace } from "../key-list.ts"
import type { IsCurrent } from "../latest.ts"
import { hiddenProjectKeys, pinnedChatKeys, pinnedProjectKeys } from "../stored-keys.ts"
import { projectForWorkspace } from "./projects.ts"

/**
 * Holds the last loaded chats and projects and combines them with the stored pins and hidden keys.
 * refresh starts a load or joins the one under way; each successful pass replaces both lists and
 * then calls onLoaded, while a failed one keeps the old lists and calls onFailed. Chat pins are
 * applied when the lists are read, so changing them needs no load. Hidden projects are taken out
 * when the list is stored, so a restored one needs a new load.
 */
export type ListedChat = Pinnable<ChatInfo>
export type ListedProject = Pinnable<ChatProject>

interface OverviewOptions {
  alive: IsCurrent
  report: ErrorReporter
  onLoaded(): void
  onFailed(): void
}

export class Overview {
  /** The first load has ended, well or not. */
  loaded = $state(false)
  /** Why the last load failed. */
  error = $state("")
  #chats = $state.raw<ChatInfo[]>([])
  #projects = $state.raw<ChatProject[]>([])
  readonly chats: ListedChat[] = $derived.by(() => {
    const pinned = new Set(pinnedChatKeys.value)
    return this.#chats.map((chat) => ({ ...chat, pinned: pinned.has(chatKey(chat)) }))
  })
  /**
   * The hidden keys are left empty because #setProjects has already taken those projects out.
   */
  readonly projects: ListedProject[] = $derived(applyProjectLists(this.#projects, pinnedProjectKeys.value, []))
  readonly #options: OverviewOptions
  #load: Promise<boolean> | undefined
  #wantedAgain = false
  #failureReported = false

  constructor(options: OverviewOptions) {
    this.#options = options
  }

  /** Requests during a load cause one more pass, which they all wait for. Answers whether a pass succeeded. */
  refresh() {
    this.#wantedAgain = true
    // The call runs at once up to its first await and so clears the flag set above. Requests made
    // after that set it again and cause another pass.
    this.#load ??= this.#loadWhileWanted()
    return this.#load
  }

  findChat(chat: SessionRef) {
    return this.chats.find((listed) => listed.sessionID === chat.sessionID && sessionRefsEqual(listed, chat))
  }

  findProject(workspace: WorkspaceTarget) {
    return projectForWorkspace(this.projects, workspace)
  }

  /** Empty for an SSH project that is not listed. */
  directoryOf(workspace: WorkspaceTarget) {
    return workspace.kind === "local" ? workspace.directory : (this.findProject(workspace)?.directory ?? "")
  }

  pinChat(chat: SessionRef) {
    if (this.findChat(chat)) pinnedChatKeys.value = withKey(pinnedChatKeys.value, chatKey(chat))
  }

  /**
   * Unlike pinning, this does not need the chat to be listed: forgetChat uses it for chats that
   * are gone.
   */
  unpinChat(chat: SessionRef) {
    pinnedChatKeys.value = withoutKey(pinnedChatKeys.value, chatKey(chat))
  }

  pinProject(workspace: WorkspaceTarget) {
    if (this.findProject(workspace)) pinnedProjectKeys.value = withKey(pinnedProjectKeys.value, workspaceKey(workspace))
  }

  unpinProject(workspace: WorkspaceTarget) {
    pinnedProjectKeys.value = withoutWorkspace(pinnedProjectKeys.value, workspace)
  }

  isHidden(workspace: WorkspaceTarget) {
    return hiddenProjectKeys.value.includes(workspaceKey(workspace))
  }

  hide(workspace: WorkspaceTarget) {
    hiddenProjectKeys.value = withKey(hiddenProjectKeys.value, workspaceKey(workspace))
    // Otherwise the project would still be pinned when it is restored.
    this.unpinProject(workspace)
    // Filters the list in hand with the new key, so the project disappears without waiting for a
    // load.
    this.#setProjects(this.#projects)
  }

  /** The project is back with the next load. */
  unhide(workspace: WorkspaceTarget) {
    hiddenProjectKeys.value = withoutWorkspace(hiddenProjectKeys.value, workspace)
  }

  forgetPinsAndHidden() {
    for (const keys of [pinnedProjectKeys, pinnedChatKeys, hiddenProjectKeys]) keys.reset()
  }

  async #loadWhileWanted() {
    const { alive } = this.#options
    let answered = false
    let ok: boolean
    do {
      this.#wantedAgain = false
      ok = await this.#loadOnce()
      // One successful pass is enough: if the first succeeds and the second fails, the callers
      // still get true.
      answered ||= ok
    } while (ok && this.#wantedAgain && alive())
    // Cleared so that the next refresh starts a new load instead of getting this finished one.
    this.#load = undefined
    if (alive()) this.loaded = true
    return answered
  }

  async #loadOnce() {
    const { alive, report, onLoaded, onFailed } = this.#options
    const overview = await desktopApi.getChatOverview().catch((error) => {
      if (!alive()) return
      this.error = errorMessage(error)
      // Of several failures in a row just the first is reported. A success arms the report again.
      if (!this.#failureReported) report(error)
      this.#failureReported = true
      onFailed()
    })
    // After a failure the catch has given undefined, and the earlier lists stay as they are.
    if (!overview || !alive()) return false
    this.#failureReported = false
    this.error = ""
    this.#chats = overview.chats
    this.#setProjects(overview.projects)
    // Comes after both lists are set, because the listener reads them.
    onLoaded()
    return true
  }

  #setProjects(projects: ChatProject[]) {
    this.#projects = applyProjectLists(projects, [], hiddenProjectKeys.value)
  }
}

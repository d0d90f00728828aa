// Where the window goes when a chat is asked for, by the sidebar, a notification or the history. A chat is shown in one
// place only: one that is open in a panel's tab is brought forward there.
import {
  type SessionRef,
  sessionRefsEqual,
  toSessionRef,
  type WorkspaceTarget,
} from "../../../bridge/records/workspace.ts"
import type { ChatPlacement, FocusChatRequest } from "../../chat/panel-layout/focus-chat-request.ts"
import type { AppController } from "../../state/app/app-controller.ts"
import { type Direction, emptyHistory, nearest, type Place, visit } from "./history.ts"
import type { Panes } from "./panes.svelte.ts"
import { takesOwnKeys } from "./shortcuts.ts"

/** Create it while a component starts. */
export class WindowNavigation {
  focusRequest = $state.raw<FocusChatRequest>()
  #history = $state.raw(emptyHistory)
  readonly #chatTabs: Record<ChatPlacement, readonly SessionRef[]> = { side: [], bottom: [] }
  readonly #app: AppController
  readonly #panes: Panes
  /** Asks before the settings drop what was typed there. */
  readonly #leaveSettings: (close: () => void) => void

  constructor(app: AppController, panes: Panes, leaveSettings: (close: () => void) => void) {
    this.#app = app
    this.#panes = panes
    this.#leaveSettings = leaveSettings
    $effect(() => {
      const { workspace, sessionID, directory } = app
      const place = { workspace, sessionID, directory: this.#listed({ workspace, sessionID })?.directory || directory }
      this.#history = visit(this.#history, place)
    })
  }

  /** The chat of the main view. */
  get activeChat(): SessionRef | undefined {
    const { workspace, sessionID } = this.#app
    return sessionID ? { workspace, sessionID } : undefined
  }

  canGo = (direction: Direction) => this.#nearest(direction) !== undefined

  go = (direction: Direction) => {
    const index = this.#nearest(direction)
    if (index === undefined) return
    const place = this.#history.places[index]!
    this.#history = { ...this.#history, index }
    if (place.sessionID) return this.#leaveSettings(() => void this.#showChat(place))
    this.#app.selectProject(place.workspace).catch(this.#app.showServerError)
    // Selecting the project that is selected already leaves its chat open.
    if (this.#app.sessionID) this.#app.newChat()
  }

  openChat = async (chat: SessionRef) => {
    const isListed = Boolean(this.#listed(chat))
    // A notification can be clicked before the controller has started, and its start begins a new chat.
    if (!isListed) await this.#app.initialize()
    // By then the user may be typing elsewhere.
    const keepsFocus = !isListed && takesOwnKeys(document.activeElement)
    this.#leaveSettings(() => void this.#showChat(chat, keepsFocus ? undefined : this.#focusComposer))
  }

  /** `shown` is called as soon as the chat has taken the main view: its history may take a while. */
  async #showChat(chat: SessionRef, shown?: () => void) {
    const app = this.#app
    this.#panes.settingsOpen = false
    if (this.#isActive(chat)) {
      this.#focus("main", chat, true)
      const historyMissing = app.messages.length === 0 && !app.opening
      if (!historyMissing) return
    } else if (this.#focusTab(chat)) return
    const opened = app.openChat(toSessionRef(chat))
    shown?.()
    await opened.catch(app.showServerError)
  }

  // After these the user writes. The history's own moves leave the focus alone: in a text field its keys move the caret.

  newChat = () => {
    this.#app.newChat()
    this.#focusComposer()
  }

  newChatInProject = (project: WorkspaceTarget) => {
    this.#app.newChatInProject(project)
    this.#focusComposer()
  }

  selectProject = (project: WorkspaceTarget) => {
    const entered = this.#app.selectProject(project)
    this.#focusComposer()
    return entered
  }

  addProject = () => this.#app.addProject(this.#focusComposer)

  leaveSettingsForChat = () => {
    this.#panes.settingsOpen = false
    this.#focusComposer()
  }

  /** Answers whether the chat is shown already, so that a panel need not open a tab for it. */
  requestChat = (chat: SessionRef) => this.#isActive(chat) || this.#focusTab(chat)

  setChatTabs = (placement: ChatPlacement, chats: readonly SessionRef[]) => {
    this.#chatTabs[placement] = chats
  }

  #listed(chat: SessionRef) {
    return this.#app.chats.find((listed) => listed.sessionID === chat.sessionID && sessionRefsEqual(listed, chat))
  }

  #nearest(direction: Direction) {
    return nearest(this.#history, direction, (place: Place) => !place.sessionID || Boolean(this.#listed(place)))
  }

  #isActive(chat: SessionRef) {
    return this.activeChat !== undefined && sessionRefsEqual(this.activeChat, chat)
  }

  #focusTab(chat: SessionRef) {
    const placement = (["side", "bottom"] as const).find((panel) =>
      this.#chatTabs[panel].some((tab) => sessionRefsEqual(tab, chat)),
    )
    if (!placement) return false
    if (placement === "side") this.#panes.openRightPanel()
    else this.#panes.bottomPanelOpen = true
    this.#focus(placement, chat, this.activeChat !== undefined)
    return true
  }

  #focusComposer = () => {
    const { workspace, sessionID } = this.#app
    this.#focus("main", { workspace, sessionID }, false)
  }

  #focus(view: FocusChatRequest["view"], chat: SessionRef, highlight: boolean) {
    this.focusRequest = { view, session: toSessionRef(chat), highlight, nonce: (this.focusRequest?.nonce ?? 0) + 1 }
  }
}

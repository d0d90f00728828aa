// The system's notifications about chats: a run that the page started has ended well, or the agent waits for the user.
// None is shown about the chat that the user is looking at.
import {
  type SessionRef,
  sessionRefKey,
  sessionRefsEqual,
  toSessionRef,
  type WorkspaceTarget,
} from "../../../bridge/records/workspace.ts"
import type { DiagnosticCode } from "../../diagnostics/names.ts"
import type { WriteDiagnostic } from "../../diagnostics/record.ts"
import type { NotificationOptions, Shell, ShellPage } from "../../shell/contract.ts"
import type { InteractionKind } from "../model/interactions.ts"

/**
 * The keys `question` and `permission` are looked up by an interaction's kind in
 * notifyActionRequired, so a new kind needs an entry here. Only the completion notice is silent,
 * as it asks nothing of the user.
 */
const notices = {
  completion: { title: "Задача завершена", body: "Агент закончил работу", silent: true },
  question: { title: "Требуется действие", body: "Агент ждёт ответа на вопрос", silent: false },
  permission: { title: "Требуется действие", body: "Агент ждёт разрешения", silent: false },
} satisfies Record<string, NotificationOptions>

interface PageState {
  isEnabled: boolean
  /**
   * Absent until the page first names a chat. Until then focus suppresses nothing.
   */
  openChat?: SessionRef
  /** The chats whose run may still notify: sent from this page, and neither stopped nor notified since. */
  readonly trackedRuns: Set<string>
  readonly pendingPermissions: Set<string>
}

export interface ActionRequired {
  readonly requestID: string
  readonly kind: InteractionKind
  /** Where the user answers it. A sub-agent's own chat can't be opened. */
  readonly topChat: Promise<SessionRef>
}

/**
 * The NUL closes the chat's part of the key. With an empty request ID the result is a prefix of
 * that chat's requests alone, so clearing chat "s1" leaves those of "s10".
 */
const permissionKey = (chat: SessionRef, requestID: string) => `${sessionRefKey(chat)}\0${requestID}`

export class ChatNotifications {
  readonly #shell: Pick<Shell, "system" | "window">
  readonly #writeDiagnostic: WriteDiagnostic
  /**
   * Held weakly, so a page's state can go with the page object and needs no cleanup call.
   */
  readonly #pages = new WeakMap<ShellPage, PageState>()

  constructor(shell: Pick<Shell, "system" | "window">, writeDiagnostic: WriteDiagnostic) {
    this.#shell = shell
    this.#writeDiagnostic = writeDiagnostic
  }

  setSystemNotificationsEnabled(page: ShellPage, isEnabled: boolean) {
    this.#stateOf(page).isEnabled = isEnabled
  }

  setActiveChatSession(page: ShellPage, chat: SessionRef) {
    this.#stateOf(page).openChat = chat
  }

  trackRunCompletion(page: ShellPage, chat: SessionRef) {
    this.#stateOf(page).trackedRuns.add(sessionRefKey(chat))
    this.#record(page, "notification-session-tracked")
  }

  cancelRunCompletion(page: ShellPage, chat: SessionRef) {
    this.#stateOf(page).trackedRuns.delete(sessionRefKey(chat))
    this.#record(page, "notification-session-cancelled")
  }

  notifyRunCompletion(page: ShellPage, chat: SessionRef) {
    // The delete both tests and uses up the mark, so a second settlement of the same run stays
    // quiet. The mark is gone even when #show then declines.
    if (!this.#stateOf(page).trackedRuns.delete(sessionRefKey(chat))) return
    void this.#show(page, chat, notices.completion).then((isShown) =>
      this.#record(page, isShown ? "notification-completion-shown" : "notification-completion-skipped"),
    )
  }

  /** Of the permission requests that wait on a page together, only the first notifies. */
  notifyActionRequired(page: ShellPage, chat: SessionRef, { requestID, kind, topChat }: ActionRequired) {
    // The request is added before the early return, so it counts while later ones arrive. With A
    // waiting, B is silent. If A is resolved, C is still silent because of B. Once the set is
    // empty, the next request notifies again.
    if (kind === "permission") {
      const { pendingPermissions } = this.#stateOf(page)
      const isFirst = pendingPermissions.size === 0
      pendingPermissions.add(permissionKey(chat, requestID))
      if (!isFirst) return
    }
    // The pending key uses the chat that asked, but the notice and its click use the top chat.
    void topChat
      .then((shown) => this.#show(page, shown, notices[kind]))
      .then((isShown) => this.#record(page, isShown ? "notification-action-shown" : "notification-action-skipped"))
  }

  resolvePendingPermissionNotification(page: ShellPage, chat: SessionRef, requestID: string) {
    this.#stateOf(page).pendingPermissions.delete(permissionKey(chat, requestID))
  }

  /** Of a whole project, or of one chat in it. */
  clearPendingPermissionNotifications(page: ShellPage, workspace: WorkspaceTarget, sessionID?: string) {
    const { pendingPermissions } = this.#stateOf(page)
    const prefix = sessionID ? permissionKey({ workspace, sessionID }, "") : sessionRefKey({ workspace, sessionID: "" })
    // Deleting the current key while iterating a Set doesn't make the loop skip others.
    for (const key of pendingPermissions) if (key.startsWith(prefix)) pendingPermissions.delete(key)
  }

  /**
   * Creates the state on first use, with notifications enabled. Callers get the stored object
   * itself, so their changes last.
   */
  #stateOf(page: ShellPage): PageState {
    const state = this.#pages.get(page) ?? { isEnabled: true, trackedRuns: new Set(), pendingPermissions: new Set() }
    this.#pages.set(page, state)
    return state
  }

  #record(page: ShellPage, code: DiagnosticCode) {
    this.#writeDiagnostic({ event: "notification", code, webContentsID: page.id })
  }

  async #show(page: ShellPage, chat: SessionRef, notice: NotificationOptions): Promise<boolean> {
    const { system, window } = this.#shell
    const { isEnabled, openChat } = this.#stateOf(page)
    if (!isEnabled || !system.notificationsSupported()) return false
    // The window is asked for its focus only if the notice is about the open chat. A notice about
    // another chat is shown even over a focused window.
    if (openChat && sessionRefsEqual(openChat, chat) && (await window.isFocused())) return false
    try {
      system.notify(page, notice, () => this.#openChat(page, toSessionRef(chat)))
      return true
    } catch {
      // The caller records it as skipped.
      return false
    }
  }

  #openChat(page: ShellPage, chat: SessionRef) {
    const { window } = this.#shell
    // The page is told to open the chat without waiting for the focus, so a failure to focus
    // doesn't lose the click.
    if (window.isOpen) window.focus().catch(() => console.error("Не удалось показать окно"))
    page.push("notification:open-chat", chat)
  }
}

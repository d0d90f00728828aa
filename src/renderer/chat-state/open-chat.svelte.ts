// Which chat a controller shows, and the few facts about it that all of the controller's collaborators share.
import type { ModelRef, RunStatus } from "../../bridge/records/chat.ts"
import { type SessionRef, sessionRefsEqual, type WorkspaceTarget } from "../../bridge/records/workspace.ts"
import type { ErrorReporter } from "../state/errors.ts"
import { Latest } from "../state/latest.ts"
import { ChatPresentation } from "./chat-presentation.ts"
import type { PresentedMessage } from "./presented-message.ts"

/** What a prompt is sent with; empty texts for what is not chosen. */
export interface ModelSelection extends ModelRef {
  reasoningEffort: string
  agentID: string
}

export interface RunStatusChange extends SessionRef {
  directory: string
  status: RunStatus
}

export interface ChatSessionOptions {
  /** Empty when there is no project. */
  directory(): string
  workspace(): WorkspaceTarget
  model(): ModelSelection
  /** Shared with an owner that records the events of chats in the background. */
  presentation?: ChatPresentation
  /** With the empty id for a new chat. */
  onSessionChanged?(sessionID: string): void
  onChatsChanged(): unknown
  onError: ErrorReporter
  onRunStatusChange?(change: RunStatusChange): unknown
  onSessionCreated?(created: { sessionID: string; title: string }): void
  /** The open chat is gone. */
  onDeleted?(): void
}

export const hasModel = (selection: ModelRef) => Boolean(selection.modelID && selection.providerID)

export class OpenChat {
  readonly options: ChatSessionOptions
  readonly presentation: ChatPresentation
  /** Outdated when another chat is opened, a new one is started, or the controller ends. */
  readonly visit = new Latest()
  /** None for a new chat. */
  session = $state.raw<SessionRef>()
  opening = $state(false)
  /** The list reflects a history page. */
  messagesLoaded = $state(false)
  /** The messages from this one on are hidden. */
  revertedMessageID = $state("")
  /** A revert or a deletion of messages is under way. */
  reverting = $state(false)
  destroyed = false

  constructor(options: ChatSessionOptions) {
    this.options = options
    this.presentation = options.presentation ?? new ChatPresentation()
  }

  get workspace() {
    return this.options.workspace()
  }
  get directory() {
    return this.options.directory()
  }
  get sessionID() {
    return this.session?.sessionID ?? ""
  }
  /** The session, or the project's draft chat. */
  get ref(): SessionRef {
    return this.session ?? { workspace: this.workspace, sessionID: "" }
  }
  get messages() {
    return this.presentation.messages(this.ref)
  }
  set messages(messages: PresentedMessage[]) {
    this.presentation.replace(this.ref, messages)
  }
  replaceQuietly(messages: PresentedMessage[]) {
    this.presentation.replaceQuietly(this.ref, messages)
  }

  is(chat: SessionRef) {
    return !this.destroyed && this.session !== undefined && sessionRefsEqual(this.session, chat)
  }

  /** A new chat gets its session, and its list follows. */
  bind(sessionID: string) {
    const session = { workspace: this.workspace, sessionID }
    if (this.is(session)) return
    this.presentation.adoptDraft(session)
    this.#setSession(session)
  }

  /** Shows another chat, or a new one, with an empty list. */
  switchTo(session: SessionRef | undefined) {
    this.#leave()
    this.opening = session !== undefined
    this.messagesLoaded = false
    this.reverting = false
    this.revertedMessageID = ""
    this.#setSession(session)
    this.messages = []
  }

  destroy() {
    this.destroyed = true
    this.#leave()
  }

  onError: ErrorReporter = (error) => {
    if (!this.destroyed) this.options.onError(error)
  }

  refreshChats() {
    Promise.resolve()
      .then(() => this.destroyed || this.options.onChatsChanged())
      .catch(this.onError)
  }

  reportStatus(status: RunStatus, chat = this.ref, directory = this.directory) {
    if (chat.sessionID) this.options.onRunStatusChange?.({ ...chat, directory, status })
  }

  #leave() {
    this.visit.invalidate()
    // Opening the chat again loads it afresh, so its list would only take memory.
    if (this.session) this.messages = []
    if (!this.options.presentation) this.presentation.clear()
  }

  #setSession(session: SessionRef | undefined) {
    this.session = session
    this.options.onSessionChanged?.(this.sessionID)
  }
}

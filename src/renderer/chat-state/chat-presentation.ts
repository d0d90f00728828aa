// The presented message list of every chat, and the one place where its three sources meet: live events, history
// snapshots and the page's own messages. A chat without a session yet has its list under the empty session id.
import { SvelteMap } from "svelte/reactivity"
import { chatKey, type SessionRef } from "../../bridge/records/workspace.ts"
import { Frame } from "./frame.ts"
import type { OverlayMergeOptions } from "./live/live-message-entry.ts"
import { LiveMessageOverlay } from "./live/live-message-overlay.ts"
import { reuseUnchanged } from "./messages/identity.ts"
import { keepLocalMessages, reconcileLocalMessages } from "./messages/reconcile.ts"
import type { PresentedMessage } from "./presented-message.ts"
import type { MessageRunEvent } from "./run-events.ts"

export interface HistoryMergeOptions extends OverlayMergeOptions {
  /** Messages that only the overlay knows go, unless they had an event after `since`. */
  discardAbsent?: boolean
  /** The snapshot is final: the chat's live state is forgotten first. */
  authoritative?: boolean
  pendingAssistantMessageID?: string
  pendingUserMessageID?: string
}

type Messages = PresentedMessage[]
type Decorate = (messages: Messages) => Messages

const noMessages: Messages = []

export class ChatPresentation {
  readonly #overlay = new LiveMessageOverlay()
  readonly #lists = new SvelteMap<string, Messages>()
  /** Lists newer than those of `#lists`, of which the screens have not been told yet. */
  readonly #untold = new Map<string, Messages>()
  readonly #frame = new Frame(() => {
    for (const [key, messages] of this.#untold) this.#lists.set(key, messages)
    this.#untold.clear()
  })

  messages(chat: SessionRef) {
    const key = chatKey(chat)
    // Read in any case: it is what a screen subscribes to.
    const told = this.#lists.get(key)
    return this.#untold.get(key) ?? told ?? noMessages
  }

  /** The list changes at once, but is drawn in the next frame: a fast model sends many words for each frame. */
  replaceQuietly(chat: SessionRef, messages: Messages) {
    this.#untold.set(chatKey(chat), messages)
    this.#frame.request()
  }

  replace(chat: SessionRef, messages: Messages) {
    this.#untold.delete(chatKey(chat))
    this.#lists.set(chatKey(chat), messages)
    return messages
  }

  /** A new chat has got its session: its list follows it. */
  adoptDraft(chat: SessionRef) {
    const draft = { workspace: chat.workspace, sessionID: "" }
    if (this.#lists.has(chatKey(chat)) || this.messages(draft).length === 0) return
    this.replace(chat, this.messages(draft))
    this.#lists.delete(chatKey(draft))
  }

  /** Forgets one chat, or all. */
  clear(chat?: SessionRef) {
    this.#overlay.clear(chat && chatKey(chat))
    for (const lists of [this.#lists, this.#untold]) {
      if (chat) lists.delete(chatKey(chat))
      else lists.clear()
    }
  }

  begin(chat: SessionRef) {
    this.#overlay.begin(chatKey(chat))
  }

  complete(chat: SessionRef) {
    this.#overlay.complete(chatKey(chat))
  }

  checkpoint() {
    return this.#overlay.checkpoint()
  }

  /** Records the event without drawing it. False for one that must be dropped. */
  apply(event: MessageRunEvent) {
    return this.#overlay.apply(event, chatKey(event))
  }

  entry(chat: SessionRef, messageID: string) {
    return this.#overlay.entry(chatKey(chat), messageID)
  }

  /** The snapshot replaces the list. Only the page's own messages stay: no history would bring them back. */
  applyHistorySnapshot(chat: SessionRef, history: Messages, options: HistoryMergeOptions, decorate: Decorate) {
    const projection = this.#project(chat, history, options)
    return this.#store(chat, decorate(keepLocalMessages(this.messages(chat), projection)))
  }

  /** The snapshot is merged into the list, which keeps its older pages. */
  reconcileHistorySnapshot(chat: SessionRef, history: Messages, options: HistoryMergeOptions, decorate: Decorate) {
    const merged = reconcileLocalMessages(
      this.messages(chat),
      this.#project(chat, history, options),
      options.pendingAssistantMessageID,
      options.pendingUserMessageID,
    )
    return this.#store(chat, decorate(merged))
  }

  prependPage(chat: SessionRef, older: Messages) {
    const current = this.messages(chat)
    const ids = new Set(current.map(({ id }) => id))
    return this.replace(chat, [...older.filter(({ id }) => !ids.has(id)), ...current])
  }

  #project(chat: SessionRef, history: Messages, options: HistoryMergeOptions) {
    const key = chatKey(chat)
    if (options.authoritative) this.#overlay.clear(key)
    const projection = this.#overlay.hydrate(key, history, options)
    if (!options.discardAbsent || options.since === undefined) return projection
    return this.#overlay.discardMessagesAbsentFromHistory(key, history, options.since)
  }

  #store(chat: SessionRef, messages: Messages) {
    return this.replace(chat, reuseUnchanged(this.messages(chat), messages))
  }
}

// The two operations that take messages out of the open chat: reverting a turn with its file changes, and deleting
// messages without touching files. One at a time, and never during a run.
import { desktopApi } from "../../state/desktop-api.ts"
import type { IsCurrent } from "../../state/latest.ts"
import { projectOnDisk } from "../../state/project/project-on-disk.ts"
import { truncateAtRevert } from "../messages/turn.ts"
import type { OpenChat } from "../open-chat.svelte.ts"
import type { PendingInteractions } from "../pending-interactions.svelte.ts"
import type { PresentedMessage } from "../presented-message.ts"
import { revertDescendants } from "../subtasks/revert-descendants.ts"
import type { ChatHistory } from "./chat-history.svelte.ts"
import type { ContextUsageStore } from "./context-usage.svelte.ts"

/**
 * What the two operations work on. Both check their conditions first, then run inside
 * `#exclusively`, which sets `chat.reverting` and hands them `stillOpen`. They ask it after their
 * server calls, because the user may have switched chats meanwhile and the list would then be
 * another chat's. Afterwards the context usage and the chat list are refreshed.
 */
interface HistoryOpsParts {
  chat: OpenChat
  run: { readonly running: boolean }
  history: ChatHistory
  contextUsage: ContextUsageStore
  interactions: PendingInteractions
}

export class MessageHistoryOps {
  readonly #parts: HistoryOpsParts

  constructor(parts: HistoryOpsParts) {
    this.#parts = parts
  }

  /** True when the chat now ends before that message. */
  async revertLastTurn(messageID: string) {
    const { chat, contextUsage, history, interactions } = this.#parts
    const { ref, messages } = chat
    const message = messages.find(({ id }) => id === messageID)
    // A message with a `source` is not the server's own record, so the server could not revert to
    // it.
    if (!this.#canStart() || !this.#canReachServer() || !message || message.source) return false

    return this.#exclusively(async (stillOpen) => {
      const warnings = await revertDescendants(ref, messageID, messages, stillOpen)
      if (!stillOpen()) return false
      const { revertMessageID, warning } = await desktopApi.revertChatMessage(ref, messageID, message.partID)
      // Files may have changed on disk even if the chat was left meanwhile, so this comes before
      // the check.
      void projectOnDisk(ref.workspace).lookAgain()
      if (!stillOpen()) return false
      // Forgets the live state, which could bring reverted messages back. It drops the list too,
      // so the shortened one is set afterwards, from the copy taken at the start.
      chat.presentation.clear(ref)
      chat.revertedMessageID = revertMessageID
      chat.messages = truncateAtRevert(messages, revertMessageID)
      await history.leaveHidden()
      if (!stillOpen()) return false
      contextUsage.clear()
      interactions.reset()
      this.#historyChanged()
      for (const text of new Set([...warnings, ...(warning ? [warning] : [])])) chat.onError(new Error(text))
      return true
    })
  }

  /** True when that message, which the server has, and all later ones are gone. */
  async deleteMessagesFrom(messageID: string) {
    const { chat, contextUsage } = this.#parts
    const { ref, messages } = chat
    const index = messages.findIndex(({ id }) => id === messageID)
    const tail = messages.slice(index)
    const stored = tail.filter(({ source }) => !source)
    if (!this.#canStart() || !this.#canReachServer()) return false
    // With an index of -1 `tail` would be the last message, so this check must come before
    // anything is deleted.
    if (index < 0 || tail.some(({ source }) => source === "admitted")) return false

    // The messages disappear at once, before the server has agreed. `#restoreList` brings back
    // what is left if it refuses.
    chat.messages = truncateAtRevert(messages, messageID)
    chat.revertedMessageID = ""
    contextUsage.clear()
    return this.#exclusively(async (stillOpen) => {
      try {
        // Newest first, so that a failure half-way leaves a history without gaps: of u0, a0, u1,
        // a1 it may leave the first three.
        for (const { id } of stored.toReversed()) {
          if (!(await desktopApi.deleteChatMessage(ref, id))) throw new Error("Сервер не подтвердил удаление сообщения")
          if (!stillOpen()) return false
        }
        return true
      } catch (error) {
        if (stillOpen()) await this.#restoreList(messages, stillOpen)
        // The list is repaired first; `#exclusively` then reports the error and turns it into
        // false.
        throw error
      } finally {
        if (stillOpen()) {
          chat.presentation.complete(ref)
          this.#historyChanged()
        }
      }
    })
  }

  /** Some of the messages may be gone by now, so the server's list is better than the old one. */
  async #restoreList(before: PresentedMessage[], stillOpen: IsCurrent) {
    const { chat, history, run } = this.#parts
    chat.presentation.begin(chat.ref)
    const page = await history.fetchNewest().catch(() => undefined)
    if (!stillOpen()) return
    // The old list goes back before the page is applied, since the page keeps the local messages
    // it finds there. If the fetch failed, the old list simply stays.
    chat.messages = before
    if (page) history.applyNewest(page, run.running)
  }

  async #exclusively(operation: (stillOpen: IsCurrent) => Promise<boolean>) {
    const { chat } = this.#parts
    const stillOpen = chat.visit.watch()
    // Set before the first await, so a second operation already finds it in `#canStart`. After a
    // switch of chats neither the flag nor the error is touched here.
    chat.reverting = true
    try {
      return await operation(stillOpen)
    } catch (error) {
      if (stillOpen()) chat.onError(error)
      return false
    } finally {
      if (stillOpen()) chat.reverting = false
    }
  }

  #historyChanged() {
    this.#parts.contextUsage.refreshInBackground()
    this.#parts.chat.refreshChats()
  }

  #canStart() {
    const { chat, run } = this.#parts
    return !chat.destroyed && !run.running && !chat.reverting && chat.session !== undefined
  }

  #canReachServer() {
    return this.#parts.chat.messagesLoaded && this.#parts.chat.directory !== ""
  }
}

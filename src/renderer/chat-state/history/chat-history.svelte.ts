// History pages into the open chat's list: the newest page in place of the list or merged into it, and older pages in
// front of it.
import type { MessagePage } from "../../../bridge/records/chat.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { Latest } from "../../state/latest.ts"
import type { HistoryMergeOptions } from "../chat-presentation.ts"
import { truncateAtRevert } from "../messages/turn.ts"
import type { OpenChat } from "../open-chat.svelte.ts"
import type { PresentedMessage } from "../presented-message.ts"
import { readBack } from "./read-back.ts"

type Messages = PresentedMessage[]
type PendingIDs = Pick<HistoryMergeOptions, "pendingAssistantMessageID" | "pendingUserMessageID">

/** The newest messages with the overlay's checkpoint from before they were requested. */
export interface NewestPage extends MessagePage {
  since: number
}

/** A turn that was taken back may fill whole pages. */
const showsSome = ({ messages, revertMessageID }: MessagePage) =>
  !revertMessageID || messages.findIndex(({ id }) => id === revertMessageID) > 0

const mergeSince = (since: number, live: boolean): HistoryMergeOptions => ({
  replace: true,
  since,
  appendDeltas: true,
  preserveLiveParts: live,
  discardAbsent: true,
})

export class ChatHistory {
  olderCursor = $state<string>()
  loadingOlder = $state(false)
  readonly #chat: OpenChat
  readonly #decorate: (messages: Messages) => Messages
  readonly #paging = new Latest()
  readonly #requestedCursors = new Set<string>()

  constructor(chat: OpenChat, decorate: (messages: Messages) => Messages) {
    this.#chat = chat
    this.#decorate = decorate
  }

  /** One page, or as many as a reverted turn hides and one more. */
  async fetchNewest(): Promise<NewestPage> {
    const { ref, presentation } = this.#chat
    const since = presentation.checkpoint()
    return { ...(await readBack(ref, showsSome)), since }
  }

  /** Where the chat was taken back to is the server's to say, whichever view did it. */
  followRevert({ revertMessageID = "" }: NewestPage) {
    this.#chat.revertedMessageID = revertMessageID
  }

  /** Whether the page ends before it comes back to the revert point, so that nothing of it is shown. */
  isHidden({ messages, nextCursor }: MessagePage) {
    const { revertedMessageID } = this.#chat
    return revertedMessageID !== "" && nextCursor !== undefined && !messages.some(({ id }) => id === revertedMessageID)
  }

  /** The page replaces the list, and paging starts from it. `live`: a run goes on. `tail` stays at the end. */
  applyNewest(page: NewestPage, live: boolean, tail: Messages = []) {
    const chat = this.#chat
    this.followRevert(page)
    chat.presentation.applyHistorySnapshot(chat.ref, this.#cut(page.messages), mergeSince(page.since, live), (merged) =>
      this.#decorate([...this.#cut(merged), ...tail.filter(({ id }) => !merged.some((other) => other.id === id))]),
    )
    this.restartPaging(page.nextCursor)
    chat.messagesLoaded = true
  }

  /** The final history of a run. It ends the chat's live state. */
  reconcileSettled(page: MessagePage, pending: PendingIDs) {
    this.#reconcile(page, { replace: true, authoritative: true, ...pending })
    this.#chat.presentation.complete(this.#chat.ref)
  }

  reconcileNewest(page: NewestPage, pending: PendingIDs) {
    this.followRevert(page)
    this.#reconcile(page, { ...mergeSince(page.since, true), ...pending })
  }

  /** The cursor may stand among the messages that a revert has just hidden. */
  async leaveHidden() {
    if (!this.olderCursor) return
    this.restartPaging()
    const isCurrent = this.#paging.watch()
    const page = await this.fetchNewest().catch(this.#chat.onError)
    if (!page || !isCurrent()) return
    this.#chat.presentation.prependPage(this.#chat.ref, this.#decorate(this.#cut(page.messages)))
    this.restartPaging(page.nextCursor)
  }

  restartPaging(cursor?: string) {
    this.#paging.invalidate()
    this.#requestedCursors.clear()
    this.loadingOlder = false
    this.olderCursor = cursor
  }

  async loadOlder() {
    const chat = this.#chat
    const cursor = this.olderCursor
    if (chat.destroyed || !cursor || !chat.session || this.loadingOlder) return
    if (this.#requestedCursors.has(cursor)) return this.#stopPaging(cursor)

    const isCurrent = this.#paging.watch()
    this.#requestedCursors.add(cursor)
    this.loadingOlder = true
    try {
      const { messages, nextCursor } = await desktopApi.listMessages(chat.session, cursor)
      if (!isCurrent()) return
      chat.presentation.prependPage(chat.ref, this.#decorate(messages))
      if (nextCursor && this.#requestedCursors.has(nextCursor)) this.#stopPaging(nextCursor)
      else this.olderCursor = nextCursor
    } catch (error) {
      if (isCurrent()) this.#requestedCursors.delete(cursor)
      chat.onError(error)
    } finally {
      if (isCurrent()) this.loadingOlder = false
    }
  }

  #reconcile(page: MessagePage, options: HistoryMergeOptions) {
    this.#chat.presentation.reconcileHistorySnapshot(this.#chat.ref, this.#cut(page.messages), options, this.#decorate)
    this.olderCursor ??= page.nextCursor
    this.#chat.messagesLoaded = true
  }

  #cut(messages: Messages) {
    return truncateAtRevert(messages, this.#chat.revertedMessageID)
  }

  #stopPaging(cursor: string) {
    this.olderCursor = undefined
    this.#chat.onError(new Error(`Обнаружен повторяющийся курсор старой истории (${cursor}); пагинация остановлена.`))
  }
}

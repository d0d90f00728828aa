// Prompts that wait for their chat's run to end. Each chat has one queue in the window: whichever view shows the chat
// shows that too, and sends it on. A new chat has no id yet, so until then its view keeps what is queued there.
import {
  isUsableWorkspace,
  type SessionRef,
  sameWorkspace,
  sessionRefsEqual,
} from "../../../bridge/records/workspace.ts"
import { hasModel, type ModelSelection } from "../open-chat.svelte.ts"
import { isEmptyPrompt, type PromptContent } from "./prompt.ts"

export interface QueuedMessage extends PromptContent {
  id: string
}

export interface QueuedPrompt extends QueuedMessage {
  selection: ModelSelection
  /** With the empty id while the chat does not exist yet. */
  session: SessionRef
}

class Prompts {
  all = $state.raw<QueuedPrompt[]>([])
}

const ofChats = new Prompts()
/** Prompts whose send is not answered yet; they leave the queue only when it succeeds. */
const sending = new Set<string>()

/** The chats for which a prompt waits. */
export const chatsWithQueue = (): SessionRef[] => ofChats.all.map(({ session }) => session)

export function forgetQueue(chat: SessionRef) {
  ofChats.all = ofChats.all.filter(({ session }) => !sessionRefsEqual(session, chat))
}

/** The queues end with the sign-in. */
export function forgetQueues() {
  ofChats.all = []
}

export const toQueuedPrompt = (
  content: PromptContent,
  selection: ModelSelection,
  session: SessionRef,
): QueuedPrompt => ({
  ...content,
  id: crypto.randomUUID(),
  prompt: content.prompt.trim(),
  selection,
  session,
})

export class PromptQueue {
  readonly #openChat: () => SessionRef
  readonly #ofNewChat = new Prompts()
  /** Those of the open chat. */
  readonly currentMessages = $derived.by(() =>
    this.#listOf(this.#openChat()).all.filter(({ session }) => sessionRefsEqual(session, this.#openChat())),
  )

  constructor(openChat: () => SessionRef) {
    this.#openChat = openChat
  }

  /** Nothing waits here for a new chat, which would go with this view. */
  get isEmptyForNewChat() {
    return this.#ofNewChat.all.length === 0
  }

  find(id: string) {
    return this.currentMessages.find((queued) => queued.id === id)
  }

  /** Nothing for a prompt that could never be sent. */
  enqueue(content: PromptContent, selection: ModelSelection) {
    const session = this.#openChat()
    if (isEmptyPrompt(content) || !isUsableWorkspace(session.workspace) || !hasModel(selection)) return undefined
    const list = this.#listOf(session)
    const queued = toQueuedPrompt(content, selection, session)
    list.all = [...list.all, queued]
    return queued
  }

  putFirst(queued: QueuedPrompt) {
    const list = this.#listOf(queued.session)
    list.all = [queued, ...list.all.filter(({ id }) => id !== queued.id)]
  }

  moveFirst(id: string) {
    const queued = this.find(id)
    if (queued) this.putFirst(queued)
  }

  /** One that is being sent stays until that has ended: it may have arrived already. */
  remove(id: string) {
    if (!sending.has(id)) this.#drop(id)
  }

  #drop(id: string) {
    for (const list of [ofChats, this.#ofNewChat]) list.all = list.all.filter((queued) => queued.id !== id)
  }

  /** The prompt is sent by one view, once, and leaves the queue when `send` answers that it has arrived. */
  async send({ id }: QueuedPrompt, send: () => Promise<boolean>) {
    if (sending.has(id)) return false
    sending.add(id)
    try {
      const sent = await send()
      if (sent) this.#drop(id)
      return sent
    } finally {
      sending.delete(id)
    }
  }

  isSending = ({ id }: QueuedPrompt) => sending.has(id)

  /** `index` counts the open chat's prompts. */
  move(id: string, index: number) {
    const moved = this.find(id)
    if (!moved) return
    const current = this.currentMessages
    const reordered = current.filter((queued) => queued !== moved).toSpliced(Math.max(0, index), 0, moved)
    const list = this.#listOf(moved.session)
    list.all = list.all.map((queued) => reordered[current.indexOf(queued)] ?? queued)
  }

  /** The new chat has become that chat. */
  adoptSession(session: SessionRef) {
    const adopted = this.#ofNewChat.all.filter((queued) => sameWorkspace(queued.session.workspace, session.workspace))
    this.#ofNewChat.all = this.#ofNewChat.all.filter((queued) => !adopted.includes(queued))
    ofChats.all = [...ofChats.all, ...adopted.map((queued) => ({ ...queued, session }))]
  }

  /** Removes and answers the prompts of chats that do not exist yet, but for one that is being sent. */
  takeSessionless() {
    const taken = this.#ofNewChat.all.filter((queued) => !this.isSending(queued))
    this.#ofNewChat.all = this.#ofNewChat.all.filter(this.isSending)
    return taken
  }

  #listOf({ sessionID }: SessionRef) {
    return sessionID ? ofChats : this.#ofNewChat
  }
}

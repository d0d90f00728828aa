// Prompts that wait for their chat's run to end. One list holds those of all chats; each shows with its own.
import { type SessionRef, sessionRefsEqual, type WorkspaceTarget } from "../../../bridge/records/workspace.ts"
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

export const isUsableWorkspace = (workspace: WorkspaceTarget) => workspace.kind === "ssh" || workspace.directory !== ""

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
  #all = $state.raw<QueuedPrompt[]>([])
  /** Those of the open chat. */
  readonly currentMessages = $derived.by(() =>
    this.#all.filter(({ session }) => sessionRefsEqual(session, this.#openChat())),
  )

  constructor(openChat: () => SessionRef) {
    this.#openChat = openChat
  }

  /** Of all chats. */
  get isEmpty() {
    return this.#all.length === 0
  }

  find(id: string) {
    return this.currentMessages.find((queued) => queued.id === id)
  }

  /** False for a prompt that could never be sent. */
  enqueue(content: PromptContent, selection: ModelSelection) {
    const session = this.#openChat()
    if (isEmptyPrompt(content) || !isUsableWorkspace(session.workspace) || !hasModel(selection)) return false
    this.#all = [...this.#all, toQueuedPrompt(content, selection, session)]
    return true
  }

  putFirst(queued: QueuedPrompt) {
    this.#all = [queued, ...this.#all.filter(({ id }) => id !== queued.id)]
  }

  moveFirst(id: string) {
    const queued = this.#all.find((each) => each.id === id)
    if (queued) this.putFirst(queued)
  }

  remove(id: string) {
    this.#all = this.#all.filter((queued) => queued.id !== id)
  }

  /** For a chat that is gone. */
  removeAll(chat: SessionRef) {
    this.#all = this.#all.filter(({ session }) => !sessionRefsEqual(session, chat))
  }

  /** `index` counts the open chat's prompts. */
  move(id: string, index: number) {
    const moved = this.find(id)
    if (!moved) return
    const current = this.currentMessages
    const reordered = current.filter((queued) => queued !== moved).toSpliced(Math.max(0, index), 0, moved)
    this.#all = this.#all.map((queued) => reordered[current.indexOf(queued)] ?? queued)
  }

  /** The project's draft chat has become that chat. */
  adoptSession(session: SessionRef) {
    const draft = { ...session, sessionID: "" }
    this.#all = this.#all.map((queued) => (sessionRefsEqual(queued.session, draft) ? { ...queued, session } : queued))
  }

  /** Removes and answers the prompts of chats that do not exist yet. */
  takeSessionless() {
    const taken = this.#all.filter(({ session }) => !session.sessionID)
    this.#all = this.#all.filter(({ session }) => session.sessionID)
    return taken
  }
}

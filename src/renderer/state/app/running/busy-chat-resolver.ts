// A busy chat that the overview does not list is either new or a sub-agent's. This asks which, and passes on only
// the new ones: sub-agents show inside their parent chat.
import { chatKey, type SessionRef } from "../../../../bridge/records/workspace.ts"
import { isBusy } from "../../../chat-state/run-events.ts"
import { desktopApi } from "../../desktop-api.ts"
import type { RunningChat } from "./running-session-registry.ts"

const recheckDelayMs = 1000

export class BusyChatResolver {
  readonly #onRootChat: (chat: RunningChat) => void
  /** Whether a chat has no parent: lookups in flight and their answers. */
  readonly #isRoot = new Map<string, Promise<boolean>>()
  /** The newest report of each chat being resolved; an answer counts only for that one. */
  readonly #pending = new Map<string, RunningChat>()
  readonly #timers = new Map<string, ReturnType<typeof setTimeout>>()

  constructor(onRootChat: (chat: RunningChat) => void) {
    this.#onRootChat = onRootChat
  }

  async resolve(chat: RunningChat) {
    const key = chatKey(chat)
    this.cancel(chat)
    this.#pending.set(key, chat)
    const lookup = this.#isRoot.get(key) ?? desktopApi.getChatParentID(chat).then((parentID) => !parentID)
    this.#isRoot.set(key, lookup)
    const isRoot = await lookup.catch(() => void this.#isRoot.delete(key))
    if (!this.#isPending(chat)) return
    if (isRoot === undefined) return this.#recheckLater(chat)
    this.cancel(chat)
    if (isRoot) this.#onRootChat(chat)
  }

  cancel(chat: SessionRef) {
    const key = chatKey(chat)
    clearTimeout(this.#timers.get(key))
    this.#timers.delete(key)
    this.#pending.delete(key)
  }

  destroy() {
    for (const chat of [...this.#pending.values()]) this.cancel(chat)
    this.#isRoot.clear()
  }

  #recheckLater(chat: RunningChat) {
    const recheck = async () => {
      const status = await desktopApi.getRunStatus(chat).catch(() => "failed" as const)
      if (!this.#isPending(chat)) return
      if (status === "failed") this.#recheckLater(chat)
      else if (isBusy(status)) await this.resolve({ ...chat, status })
      else this.cancel(chat)
    }
    this.#timers.set(chatKey(chat), setTimeout(recheck, recheckDelayMs))
  }

  #isPending(chat: RunningChat) {
    return this.#pending.get(chatKey(chat)) === chat
  }
}

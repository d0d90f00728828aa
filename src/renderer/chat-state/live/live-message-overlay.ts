// The memory of live message events, for each chat and message. A history load takes a `checkpoint` before it asks
// and merges its answer here, so that nothing streamed meanwhile is lost and nothing older overrides the snapshot.
import type { PresentedMessage } from "../presented-message.ts"
import type { MessageRunEvent } from "../run-events.ts"
import { LiveMessageEntry, type OverlayMergeOptions } from "./live-message-entry.ts"

type Messages = readonly PresentedMessage[]

export class LiveMessageOverlay {
  readonly #sessions = new Map<string, Map<string, LiveMessageEntry>>()
  readonly #completedSessions = new Set<string>()
  #revision = 0

  /** Forgets one key, or all. */
  clear(key?: string) {
    if (key === undefined) {
      this.#sessions.clear()
      this.#completedSessions.clear()
    } else {
      this.#sessions.delete(key)
      this.#completedSessions.delete(key)
    }
  }

  begin(key: string) {
    this.#completedSessions.delete(key)
  }

  /** Until the next `begin`, events of the key pass unrecorded. */
  complete(key: string) {
    this.#sessions.delete(key)
    this.#completedSessions.add(key)
  }

  checkpoint() {
    return this.#revision
  }

  /** False for an event that must be dropped altogether. */
  apply(event: MessageRunEvent, key = event.sessionID) {
    if (!event.messageID || this.#completedSessions.has(key)) return true
    const entry = this.#ensureEntry(key, event.messageID)
    if (entry.refuses(event)) return false
    entry.record(event, ++this.#revision)
    return true
  }

  /** The role, parts and removals of one message. */
  entry(key: string, messageID: string) {
    return this.#sessions.get(key)?.get(messageID)
  }

  hydrate(key: string, history: Messages, options: OverlayMergeOptions) {
    for (const message of history) this.#ensureEntry(key, message.id).mergeHistory(message, options)
    return this.project(key, history)
  }

  discardMessagesAbsentFromHistory(key: string, history: Messages, since: number) {
    const ids = new Set(history.map(({ id }) => id))
    const entries = this.#sessions.get(key)
    for (const [id, entry] of entries ?? []) if (!ids.has(id) && !entry.changedAfter(since)) entries?.delete(id)
    return this.project(key, history)
  }

  /** The history with the live state laid over it, then the messages that only the live events know. */
  project(key: string, history: Messages): PresentedMessage[] {
    const ids = new Set(history.map(({ id }) => id))
    const liveOnly = [...(this.#sessions.get(key) ?? [])].filter(([id]) => !ids.has(id))
    return [
      ...history.map((message) => this.entry(key, message.id)?.project(message) ?? message),
      ...liveOnly.flatMap(([id, entry]) => entry.projectAlone(id) ?? []),
    ]
  }

  #ensureEntry(key: string, messageID: string) {
    const entries = this.#sessions.get(key) ?? new Map<string, LiveMessageEntry>()
    const entry = entries.get(messageID) ?? new LiveMessageEntry()
    this.#sessions.set(key, entries.set(messageID, entry))
    return entry
  }
}

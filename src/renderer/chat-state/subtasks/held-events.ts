// Events that cannot be applied yet: a sub-agent starts to speak before the task block that names it arrives. Most
// belong to other chats and are never claimed, so the store is bounded.

const subtaskQueueSessionLimit = 16
const subtaskQueueEventLimit = 100
const subtaskQueueMaxAgeMs = 30_000

export class HeldEvents<Event> {
  /** The session with the oldest latest event comes first. */
  readonly #sessions = new Map<string, { events: Event[]; lastActivityAt: number }>()

  hold(sessionID: string, event: Event) {
    const now = Date.now()
    for (const [id, held] of this.#sessions) {
      if (now - held.lastActivityAt > subtaskQueueMaxAgeMs) this.#sessions.delete(id)
    }
    const events = [...(this.#sessions.get(sessionID)?.events ?? []), event].slice(-subtaskQueueEventLimit)
    this.#sessions.delete(sessionID)
    const [oldest] = this.#sessions.keys()
    if (oldest !== undefined && this.#sessions.size >= subtaskQueueSessionLimit) this.#sessions.delete(oldest)
    this.#sessions.set(sessionID, { events, lastActivityAt: now })
  }

  /** Hands the session's events to `replay` and goes on holding those that it gives back. */
  replay(sessionID: string, replay: (events: Event[]) => Event[]) {
    const held = this.#sessions.get(sessionID)
    if (!held) return
    held.events = replay(held.events.splice(0))
    if (held.events.length === 0) this.#sessions.delete(sessionID)
  }

  clear() {
    this.#sessions.clear()
  }
}

// A run that a page has asked for, until the agent hears of it. A stop can come before: while the agent's server is being
// started, or the chat made.
import type { SessionRef } from "../../bridge/records/workspace.ts"

export class RunStart {
  /** The page's name for the run, which may be empty. */
  readonly name: string
  /** Set when the agent hears of the run. From then on a stop is the agent's to carry out. */
  chat: SessionRef | undefined
  /** The agent must not begin. */
  isStopped = false
  readonly #stopped = Promise.withResolvers<never>()

  constructor(name: string) {
    this.name = name
    // Mostly nobody waits any more.
    this.#stopped.promise.catch(() => {})
  }

  /** For waits that leave nothing behind: a stop ends them, and with them the start. */
  unlessStopped<Value>(wait: Promise<Value>): Promise<Value> {
    return Promise.race([this.#stopped.promise, wait])
  }

  stop() {
    if (this.chat) return
    this.isStopped = true
    this.#stopped.reject(new DOMException("Aborted", "AbortError"))
  }
}

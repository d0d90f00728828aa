// The chats whose agent is working, in any project.
import { chatKey, type SessionRef, sameWorkspace, type WorkspaceTarget } from "../../../../bridge/records/workspace.ts"
import type { RunStatusChange } from "../../../chat-state/open-chat.svelte.ts"

export interface RunningChat extends RunStatusChange {
  /**
   * Idle is missing here because an idle chat has no entry.
   */
  status: "busy" | "retry"
}

export class RunningSessionRegistry {
  #entries = new Map<string, RunningChat>()

  /** Answers whether anything changed. */
  update({ workspace, sessionID, directory, status }: RunStatusChange) {
    if (!sessionID || !directory) return false
    const key = chatKey({ workspace, sessionID })
    // Going idle counts as a change only when the chat was held, which is what delete answers.
    if (status === "idle") return this.#entries.delete(key)
    const entry = { workspace, sessionID, directory, status }
    if (this.#holds(entry)) return false
    this.#entries.set(key, entry)
    return true
  }

  /** Answers whether anything changed. */
  replace(entries: readonly RunningChat[]) {
    // The sizes must match too: with a and b held, an answer of just a passes the every test, yet
    // b has to go.
    if (entries.length === this.#entries.size && entries.every((entry) => this.#holds(entry))) return false
    this.#entries = new Map(entries.map((entry) => [chatKey(entry), entry]))
    return true
  }

  get(chat: SessionRef) {
    return this.#entries.get(chatKey(chat))
  }

  hasWorkspace(workspace: WorkspaceTarget) {
    return this.values().some((entry) => sameWorkspace(entry.workspace, workspace))
  }

  values() {
    return [...this.#entries.values()]
  }

  #holds(entry: RunningChat) {
    const held = this.get(entry)
    // With nothing held, undefined is compared with the directory and fails, so held.status is not
    // read.
    return held?.directory === entry.directory && held.status === entry.status
  }
}

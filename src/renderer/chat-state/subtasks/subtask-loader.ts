// Loads the history of each sub-task that the chat names, once, by walking the tree of child sessions.
import type { SessionRef } from "../../../bridge/records/workspace.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { type IsCurrent, Latest } from "../../state/latest.ts"
import type { SubtaskTracker } from "./subtask-tracker.ts"

/** A streaming sub-agent asks for a load at every event; one that could not be loaded rests for this long. */
const retryDelayMs = 5000

export class SubtaskLoader {
  readonly #tracker: SubtaskTracker
  readonly #onLoaded: () => void
  readonly #loaded = new Set<string>()
  readonly #retryAt = new Map<string, number>()
  readonly #walks = new Latest()
  #walking = false

  constructor(tracker: SubtaskTracker, onLoaded: () => void) {
    this.#tracker = tracker
    this.#onLoaded = onLoaded
  }

  /** Makes no request unless a known child is due. Never fails: a child that is not loaded is tried again later. */
  async loadMissing(root: SessionRef) {
    if (this.#walking) return
    const isCurrent = this.#walks.watch()
    this.#walking = true
    for (let due = this.#due(); due.length > 0; due = this.#due()) {
      await this.#walk(root, isCurrent)
      if (!isCurrent()) return
      for (const sessionID of due) this.#retryAt.set(sessionID, Date.now() + retryDelayMs)
    }
    this.#walking = false
  }

  /** Ends the rest of the children that failed. */
  retryNow() {
    this.#retryAt.clear()
  }

  reset() {
    this.#walks.invalidate()
    this.#walking = false
    this.#loaded.clear()
    this.#retryAt.clear()
  }

  #due() {
    const now = Date.now()
    return this.#tracker.sessionIDs().filter((id) => !this.#loaded.has(id) && (this.#retryAt.get(id) ?? 0) <= now)
  }

  async #walk({ workspace, sessionID: root }: SessionRef, isCurrent: IsCurrent) {
    // A set visits what is added while it is iterated, and each session once: breadth first.
    const tree = new Set([root])
    for (const sessionID of tree) {
      const children = await desktopApi.listChildSessions({ workspace, sessionID }).catch((): string[] => [])
      if (!isCurrent()) return
      for (const child of children) tree.add(child)
      const wanted = this.#due().filter((id) => children.includes(id))
      await Promise.all(wanted.map((id) => this.#load({ workspace, sessionID: id }, isCurrent)))
      if (!isCurrent() || this.#due().length === 0) return
    }
  }

  async #load(child: SessionRef, isCurrent: IsCurrent) {
    const finish = this.#tracker.beginLoad(child.sessionID)
    const [page, status] = await Promise.all([
      desktopApi.listMessages(child).catch(() => undefined),
      desktopApi.getRunStatus(child).catch(() => undefined),
    ])
    if (!page || !isCurrent()) return
    this.#loaded.add(child.sessionID)
    finish(page.messages, status)
    this.#onLoaded()
  }
}

/**
 * Decides when a chat's plan shows. A plan written during a live turn is announced by a placeholder first; one that is
 * restored with its chat is simply there.
 */
import { untrack } from "svelte"
import type { PresentedMessage } from "../../../chat-state/presented-message.ts"
import {
  findLatestTodoCall,
  isTodoCallActive,
  summarizeTodoProgress,
  type TodoProgress,
  todoProgressKey,
} from "./todo-progress.ts"

const PLACEHOLDER_MS = 280

export class PlanProgressTracker {
  #progress = $state.raw<TodoProgress>()
  #creating = $state(false)
  #entryAnimated = $state(false)
  #scope: string | undefined
  #key = ""
  #restoring = false
  /** Waits for the placeholder's time to pass. */
  #pending: TodoProgress | undefined
  #timer: ReturnType<typeof setTimeout> | undefined

  get progress() {
    return this.#progress
  }
  get creating() {
    return this.#creating
  }
  get entryAnimated() {
    return this.#entryAnimated
  }

  /** `scope` names the open chat. An effect that calls this depends on its arguments alone. */
  update(scope: string, messages: readonly PresentedMessage[], busy: boolean, opening = false) {
    if (scope !== this.#scope) {
      this.#scope = scope
      this.#reset()
      this.#restoring = true
    }
    if (opening) this.#restoring = true
    const call = findLatestTodoCall(messages)
    if (!call) {
      this.#reset()
      this.#restoring = opening
      return
    }
    const summary = summarizeTodoProgress(call)
    untrack(() => (summary ? this.#take(summary) : this.#awaitItems(busy && isTodoCallActive(call))))
  }

  destroy() {
    this.#reset()
  }

  #awaitItems(beingWritten: boolean) {
    this.#key = ""
    if (!beingWritten) {
      this.#reset()
      this.#restoring = false
    } else if (!this.#restoring && !this.#progress && !this.#creating) this.#startPlaceholder()
  }

  #take(summary: TodoProgress) {
    const key = todoProgressKey(summary)
    if (key === this.#key) return
    this.#key = key
    this.#pending = summary
    if (!this.#progress && !this.#creating && !this.#restoring) this.#startPlaceholder()
    this.#restoring = false
    if (this.#timer === undefined) this.#commit()
  }

  #startPlaceholder() {
    this.#creating = true
    this.#entryAnimated = true
    this.#timer = setTimeout(() => {
      this.#timer = undefined
      if (this.#pending) this.#commit()
    }, PLACEHOLDER_MS)
  }

  #commit() {
    this.#creating = false
    this.#progress = this.#pending
    this.#pending = undefined
  }

  #reset() {
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#progress = undefined
    this.#creating = false
    this.#entryAnimated = false
    this.#pending = undefined
    this.#key = ""
  }
}

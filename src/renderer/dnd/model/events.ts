/** The events of one controller. Listeners are called in the order in which they subscribed. */
import type { DragEndEvent, DragOverEvent, DragStartEvent, DropEvent } from "../records.ts"

class Topic<Event> {
  /**
   * A set, so a function subscribed twice is called once, and either unsubscribe removes it.
   */
  readonly #listeners = new Set<(event: Event) => void>()

  subscribe = (listener: (event: Event) => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  notify(event: Event): void {
    // A listener that throws keeps the later ones from being called.
    for (const listener of this.#listeners) listener(event)
  }

  clear(): void {
    this.#listeners.clear()
  }
}

export class DndEventEmitter {
  readonly dragStart = new Topic<DragStartEvent>()
  readonly dragOver = new Topic<DragOverEvent>()
  readonly drop = new Topic<DropEvent>()
  readonly dropCancelled = new Topic<DragStartEvent>()
  readonly dragEnd = new Topic<DragEndEvent>()
  readonly zonesInvalidated = new Topic<void>()

  destroy(): void {
    // Relies on every field being a Topic; any other kind of field would break this loop.
    for (const topic of Object.values(this)) topic.clear()
  }
}

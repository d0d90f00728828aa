/** Keeps the drop zones of the containers current during a drag, and finds the one under the ghost. */
import { type Collision, centerPointCollision } from "../collisions.ts"
import type { Point } from "../geometry.ts"
import { dndSelectors } from "../markers.ts"
import type { DragState } from "../model/drag-state.svelte.ts"
import type { DroppableState } from "../model/droppable-state.svelte.ts"
import type { DropZone } from "../records.ts"
import { ancestorsOf, mayScroll } from "../scroll/scrollers.ts"

/**
 * A scroll counts as finished after this long without another event. Events at 0, 8 and 16 ms lead
 * to one refresh, at 26 ms.
 */
const SCROLL_REST_MS = 10

export class DropResolver {
  readonly #state: DragState
  readonly #collision: Collision

  constructor(state: DragState, collision = centerPointCollision) {
    this.#state = state
    this.#collision = collision
  }

  /** Measures nothing: it runs at every move of the pointer. */
  findZoneAt(pointer: Point): DropZone | null {
    const { session, containers, filteredZones } = this.#state
    if (!session) return null
    const ghost = { ...session.transform, ...session.ghostSize }
    // Grouped so that each container can judge its zones by its own collision. The first group
    // with a hit wins, and later ones are not asked.
    for (const [id, zones] of Map.groupBy(filteredZones, (zone) => zone.containerId)) {
      const zone = (containers.get(id)?.options.collision ?? this.#collision)({ zones, pointer, ghost })
      if (zone) return zone
    }
    return null
  }

  refreshZones(container: DroppableState): void {
    const { session } = this.#state
    // A container inside the dragged item gets no zones, or the item could be dropped into itself.
    if (!session || container.options.disabled || session.item.element.contains(container.element)) return
    this.#replaceZones(container, container.strategy.calculateDropZones(container, session))
  }

  /** Refreshes the container's zones whenever a drag starts or something scrolls during one. Returns the way to stop. */
  watch(container: DroppableState, onScrolled: () => void): () => void {
    const { dragStart, dragEnd, zonesInvalidated } = this.#state.events
    let listening: AbortController | undefined
    let timer: ReturnType<typeof setTimeout> | undefined

    const onScroll = () => {
      clearTimeout(timer)
      // The zones are measured before the callback, which looks for the pointer among them.
      timer = setTimeout(() => {
        this.refreshZones(container)
        onScrolled()
      }, SCROLL_REST_MS)
    }
    const stopListening = () => {
      listening?.abort()
      clearTimeout(timer)
    }
    const listen = () => {
      // Stops first, so that two drag starts without a dragEnd between them leave no second set of
      // listeners.
      stopListening()
      listening = new AbortController()
      const { element } = container
      const around = [element, ...ancestorsOf(element)].filter(mayScroll)
      // Scroll events of elements do not bubble, so each scroller around and inside the container
      // needs a listener of its own. They are collected at the start of the drag.
      for (const scroller of [...around, ...element.querySelectorAll(dndSelectors.scroller), window]) {
        scroller.addEventListener("scroll", onScroll, { passive: true, signal: listening.signal })
      }
    }

    const subscriptions = [
      dragStart.subscribe(() => {
        this.refreshZones(container)
        listen()
      }),
      zonesInvalidated.subscribe(() => this.refreshZones(container)),
      dragEnd.subscribe(stopListening),
    ]
    return () => {
      stopListening()
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }

  #replaceZones(container: DroppableState, zones: DropZone[]): void {
    // Assigns a new array instead of changing the old one; the other containers' zones are kept,
    // and this container's move to the end.
    this.#state.dropZones = [...this.#state.dropZones.filter((zone) => zone.containerId !== container.id), ...zones]
  }
}

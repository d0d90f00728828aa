/** What follows from the drop preview: how far each item steps aside, and how large the gap is. */
import { along, type Point, rectOf, type Size } from "../geometry.ts"
import type { DragState } from "../model/drag-state.svelte.ts"

export class TranslationEngine {
  readonly #state: DragState
  /** Emptied when a drag starts, so that an item is measured once a drag. */
  #measured = new WeakMap<HTMLElement, Size>()

  constructor(state: DragState) {
    this.#state = state
    state.events.dragStart.subscribe(() => {
      this.#measured = new WeakMap()
    })
  }

  readonly translations: ReadonlyMap<string, Point> = $derived.by(() => {
    const { session, containers } = this.#state
    if (!session) return new Map()
    return new Map([...containers.values()].flatMap((each) => [...each.strategy.getTranslations(each, session)]))
  })

  /** How much a container must grow to take an item from elsewhere. */
  readonly dropTargetPadding = $derived.by(() => {
    const { session } = this.#state
    const container = this.#previewContainer()
    if (!session || !container || container === session.origin) return null
    const extent = session.slotSize[container.axis.size] || session.ghostSize[container.axis.size]
    return extent ? { containerId: container.id, ...along(container.axis, extent) } : null
  })

  /** The gap is as long as the ghost and as broad as the container's other items. */
  readonly dropPreviewSize: Size | null = $derived.by(() => {
    const { session } = this.#state
    const container = this.#previewContainer()
    if (!session || !container?.isSortable) return null
    const element = container.getSortedSlots().find((slot) => slot.item.id !== session.itemId)?.item.element
    if (!element) return null
    const { width, height } = this.#measured.get(element) ?? rectOf(element)
    this.#measured.set(element, { width, height })
    const { size } = container.axis
    return container.layout === "grid" ? { width, height } : { width, height, [size]: session.ghostSize[size] }
  })

  #previewContainer() {
    const preview = this.#state.session?.dropPreview
    return preview && this.#state.containers.get(preview.containerId)
  }
}

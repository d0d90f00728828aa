/** One drag: what is dragged and from where, where its ghost is, and where it would land. */
import { cornerOf, layoutSizeOf, type Point, rectOf, type Size } from "../geometry.ts"
import type { DndItem, DragStartEvent, DropTarget } from "../records.ts"
import type { DroppableState } from "./droppable-state.svelte.ts"
import type { SlotState } from "./slot.ts"

export class DragSession {
  readonly dragSource: "user" | "programmatic"
  readonly origin: DroppableState
  readonly slot: SlotState
  readonly item: DndItem
  readonly itemId: string
  readonly originContainerId: string
  readonly originPosition: number
  readonly startPoint: Point
  readonly ghostSize: Size
  readonly sources = new Map<string, unknown>()
  slotSize: Size
  /** The ghost's top-left corner. */
  transform: Point
  dropPreview = $state.raw<DropTarget>()
  /** A flight moves the ghost. */
  animating = $state(false)
  /** The drop or the return has begun: input no longer counts. */
  ending = false

  constructor(origin: DroppableState, slot: SlotState, dragSource: "user" | "programmatic") {
    this.dragSource = dragSource
    this.origin = origin
    this.slot = slot
    this.item = slot.item
    this.itemId = slot.item.id
    this.originContainerId = origin.id
    this.originPosition = slot.position
    this.startPoint = cornerOf(rectOf(slot.item.element))
    this.ghostSize = layoutSizeOf(slot.item.element)
    this.slotSize = origin.getSlotSize(slot)
    this.transform = $state.raw(this.startPoint)
  }

  /** The part that all events of this drag share. */
  get record(): DragStartEvent {
    return { item: this.item, source: this.origin.toContainerInfo(Math.max(0, this.originPosition)) }
  }
}

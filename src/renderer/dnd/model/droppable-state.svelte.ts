/** One container with its slots. */
import { SvelteSet } from "svelte/reactivity"
import type { Collision } from "../collisions.ts"
import { type Axis, layoutSizeOf, type Point, rectOf, type Size, scrollAxis } from "../geometry.ts"
import type { ContainerInfo, DndData, Layout } from "../records.ts"
import type { PreviewAnchor, SlotState } from "./slot.ts"
import type { Strategy } from "./strategy.ts"

export interface DroppableOptions {
  id: string
  strategy: Strategy
  data?: DndData
  disabled?: boolean
  collision?: Collision
  accepts?: string | readonly string[]
  /** Pixels between two items. */
  spacing?: number
}

export class DroppableState {
  readonly id: string
  /** The component's own properties, so always current. */
  readonly options: DroppableOptions
  /**
   * Kept in the order of registration, which need not be that of the positions; use getSortedSlots
   * where order matters.
   */
  readonly slots = new SvelteSet<SlotState>()
  /** Set before the container is registered. */
  element!: HTMLElement
  /** The place after the last item. */
  tail: PreviewAnchor | undefined

  constructor(options: DroppableOptions) {
    // Copied once, so the id stays fixed while the other options are read live.
    this.id = options.id
    this.options = options
  }

  get strategy(): Strategy {
    return this.options.strategy
  }

  get layout(): Layout {
    return this.strategy.layout ?? "vertical"
  }

  get axis(): Axis {
    return scrollAxis(this.layout)
  }

  get isSortable(): boolean {
    return this.strategy.mode === "sortable"
  }

  get spacing(): number {
    return this.options.spacing ?? 0
  }

  get itemCount(): number {
    // A virtual list may render only some of its items, so its own count wins. A negative count
    // falls back to the slots; 0 is a valid count.
    const count = this.strategy.virtual?.itemCount() ?? -1
    return count >= 0 ? count : this.slots.size
  }

  toContainerInfo(position: number): ContainerInfo {
    const { data = {}, disabled = false, accepts } = this.options
    return { id: this.id, data, layout: this.layout, mode: this.strategy.mode, disabled, accepts, position }
  }

  acceptsType(type: string | undefined): boolean {
    const { accepts } = this.options
    // A container without `accepts` takes everything, and an item without a type fits everywhere.
    // `flat` lets a single string and a list share the test.
    return !accepts || !type || [accepts].flat().includes(type)
  }

  getSlotAt(position: number): SlotState | undefined {
    return [...this.slots].find((slot) => slot.position === position)
  }

  getSlotOf(itemId: string): SlotState | undefined {
    return [...this.slots].find((slot) => slot.item.id === itemId)
  }

  getSortedSlots(): SlotState[] {
    // Sorts a copy, since sorting in place would need an array and must not touch the set.
    return [...this.slots].sort((a, b) => a.position - b.position)
  }

  /** The room that a slot's item takes, with its gap. */
  getSlotSize(slot: SlotState): Size {
    const own = rectOf(slot.wrapper)
    const next = this.getSlotAt(slot.position + 1)
    if (next) {
      const { x, y } = rectOf(next.wrapper)
      // From corner to corner, so the gap is included: slots at 0 and 44 give a height of 44. In a
      // single column the width comes out as 0.
      return { width: x - own.x, height: y - own.y }
    }
    const size = layoutSizeOf(slot.item.element)
    const previous = this.getSlotAt(slot.position - 1)
    // A lone item has no neighbour to measure a gap against, so the configured spacing stands in.
    if (!previous) return { ...size, [this.axis.size]: size[this.axis.size] + this.spacing }
    // The layout size overrides the measured one, so a transform that scales the item does not
    // distort the gap.
    const before = { ...rectOf(previous.wrapper), ...layoutSizeOf(previous.item.element) }
    // For the last slot the gap before it is used: at 88, after an item at 44 that is 40 high, it
    // is 88 - 44 - 40 = 4. Across the list the difference is negative and counts as 0.
    return {
      width: size.width + Math.max(0, own.x - before.x - before.width),
      height: size.height + Math.max(0, own.y - before.y - before.height),
    }
  }

  /** The element that a flight to this position aims at. */
  previewTargetElement(position: number): HTMLElement | undefined {
    return this.#anchorAt(position)?.wrapper
  }

  /** The ghost's top-left corner when it lines up with the preview at this position. */
  slotTargetPosition(position: number, ghost: Size): Point | undefined {
    const anchor = this.#anchorAt(position)
    if (!anchor) return undefined
    const rect = rectOf(anchor.wrapper)
    const corner = { x: rect.x, y: rect.y }
    // Lines up the far edges: a ghost 60 high at a wrapper 40 high starts 20 above it.
    if (anchor.align === "end") corner[this.axis.start] += rect[this.axis.size] - ghost[this.axis.size]
    return corner
  }

  #anchorAt(position: number): PreviewAnchor | undefined {
    // A "target" container has no places between items. Elsewhere a position without a slot falls
    // to the tail, if there is one.
    return this.strategy.mode === "target" ? undefined : (this.getSlotAt(position) ?? this.tail)
  }
}

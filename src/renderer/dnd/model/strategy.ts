/** The contract by which a container lays its drop zones and shifts its items. */
import type { Behavior } from "../animation/behaviors.ts"
import type { Point, Size } from "../geometry.ts"
import type { DropTarget, DropZone, Layout } from "../records.ts"
import type { SlotState } from "./slot.ts"

export interface StrategyContainer {
  readonly id: string
  readonly element: HTMLElement
  readonly itemCount: number
  getSortedSlots(): SlotState[]
}

export interface StrategySession {
  readonly itemId: string
  readonly originContainerId: string
  readonly originPosition: number
  readonly slotSize: Size
  readonly dropPreview: DropTarget | undefined
  /** What each container's strategy measured when the session started, by container id. */
  readonly sources: Map<string, unknown>
}

export interface Strategy {
  /** "sortable" has gaps between items; a "target" container takes a drop as a whole. */
  readonly mode: string
  readonly layout?: Layout
  readonly behaviors?: readonly Behavior[]
  readonly virtual?: { itemCount(): number }
  onSessionStart?(container: StrategyContainer, session: StrategySession): void
  calculateDropZones(container: StrategyContainer, session: StrategySession): DropZone[]
  getTranslations(container: StrategyContainer, session: StrategySession): Map<string, Point>
}

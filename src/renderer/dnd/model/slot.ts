/** One item in its place in a container, as the rest of the kit sees it. */
import type { DndItem } from "../records.ts"

/** A preview is aligned "end" when the item in its slot has moved backwards, so that the gap lies at the slot's end. */
export interface PreviewAnchor {
  readonly wrapper: HTMLElement
  readonly align: "start" | "end"
}

export interface SlotState extends PreviewAnchor {
  /** The index that the kit's user gave the item. */
  readonly position: number
  readonly item: DndItem
}

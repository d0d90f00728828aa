/**
 * What the kit reports. The position of a preview, a zone or a target counts the container's items without the dragged
 * one, so it is the index that the item has after the move.
 */
import type { Rect } from "./geometry.ts"

export type Layout = "vertical" | "horizontal" | "grid"
export type DndData = Record<string, unknown>

export interface DndItem {
  id: string
  data: DndData
  type: string | undefined
  element: HTMLElement
}

export interface ContainerInfo {
  id: string
  data: DndData
  layout: Layout
  mode: string
  disabled: boolean
  accepts: string | readonly string[] | undefined
  position: number
}

export interface DropTarget {
  containerId: string
  position: number
}

export interface DropZone extends DropTarget {
  layout: Layout
  rect: Rect
}

export interface DragStartEvent {
  item: DndItem
  source: ContainerInfo
}

export interface DragOverEvent extends DragStartEvent {
  current: ContainerInfo
  previous: ContainerInfo | null
}

export interface DropEvent extends DragStartEvent {
  target: ContainerInfo
}

export interface DragEndEvent extends DragStartEvent {
  target: ContainerInfo | null
  cancelled: boolean
}

export function isSameTarget(a: DropTarget | undefined, b: DropTarget): boolean {
  return a?.containerId === b.containerId && a.position === b.position
}

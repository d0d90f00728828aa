/** Where the items of a container lie during one drag: measured once, or anew each time for a virtualised list. */
import { minus, type Point, type Rect, rectOf } from "../geometry.ts"
import type { StrategyContainer, StrategySession } from "../model/strategy.ts"

/** In the coordinates of the container's content, which scrolling does not change. */
export interface MeasuredRect extends Rect {
  id: string
  position: number
}

export interface PositionSource {
  /** The dragged item's index in this container; −1 when it comes from elsewhere. */
  readonly draggedIndex: number
  /** In position order, with the dragged item. */
  rects(): readonly MeasuredRect[]
  mountedSlots(): readonly { id: string; position: number }[]
}

/** Where the content's top-left corner is in the viewport. */
export function contentOrigin(element: HTMLElement): Point {
  return minus(rectOf(element), { x: element.scrollLeft, y: element.scrollTop })
}

function measure(container: StrategyContainer): MeasuredRect[] {
  const origin = contentOrigin(container.element)
  return container.getSortedSlots().map(({ item, position, wrapper }) => {
    const rect = rectOf(wrapper)
    return { ...rect, ...minus(rect, origin), id: item.id, position }
  })
}

export function snapshotSource(container: StrategyContainer, session: StrategySession): PositionSource {
  const rects = measure(container)
  return {
    draggedIndex: rects.findIndex(({ id }) => id === session.itemId),
    rects: () => rects,
    mountedSlots: () => rects,
  }
}

export function virtualSource(container: StrategyContainer, session: StrategySession): PositionSource {
  return {
    draggedIndex: container.id === session.originContainerId ? session.originPosition : -1,
    rects: () => measure(container).filter(({ position }) => position >= 0 && position < container.itemCount),
    mountedSlots: () => container.getSortedSlots().map(({ item, position }) => ({ id: item.id, position })),
  }
}

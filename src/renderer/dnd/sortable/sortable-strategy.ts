/** The strategy of a list, a row or a grid whose items make room where the dragged one would land. */
import type { Behavior } from "../animation/behaviors.ts"
import { along, minus, ORIGIN, type Point, rectOf, scrollAxis, sharedArea } from "../geometry.ts"
import type { Strategy, StrategyContainer, StrategySession } from "../model/strategy.ts"
import type { DropZone, Layout } from "../records.ts"
import { contentOrigin, type PositionSource, snapshotSource, virtualSource } from "./position-source.ts"
import { placesToShift } from "./shifts.ts"
import { buildZones, type Flow } from "./zones.ts"

export interface SortableOptions {
  layout?: Layout
  /** Matters for grids only. */
  flow?: Flow
  behaviors?: readonly Behavior[]
  virtual?: { itemCount(): number }
}

export function sortableStrategy(options: SortableOptions = {}): Strategy {
  const { layout = "vertical", flow = "row", behaviors = [], virtual } = options
  const sourceOf = (container: StrategyContainer, session: StrategySession) =>
    session.sources.get(container.id) as PositionSource | undefined

  return {
    mode: "sortable",
    layout,
    behaviors,
    virtual,

    onSessionStart(container, session) {
      // A grid gets a snapshot even when virtual, because gridShifts finds neighbours by array
      // index, and a list of mounted items alone need not start at position 0.
      const makeSource = virtual && layout !== "grid" ? virtualSource : snapshotSource
      session.sources.set(container.id, makeSource(container, session))
    },

    // Turns the stored content coordinates back into viewport ones with the present origin, so the
    // zones follow any scrolling since the measurement.
    calculateDropZones(container, session): DropZone[] {
      const source = sourceOf(container, session)
      const view = rectOf(container.element)
      const origin = contentOrigin(container.element)
      // Positions are renumbered as if the dragged item were gone: with index 1 dragged, items 0,
      // 2 and 3 become 0, 1 and 2. Items outside the container's view get no zone of their own.
      const visible = (source?.rects() ?? [])
        .filter(({ id }) => id !== session.itemId)
        .map((rect) => ({
          ...rect,
          x: rect.x + origin.x,
          y: rect.y + origin.y,
          position: rect.position + placesToShift(rect.position, source?.draggedIndex ?? -1, undefined),
        }))
        .filter((rect) => sharedArea(rect, view) > 0)
      // The view's corner minus the content's corner is the scroll offset.
      const zones = buildZones(visible, { layout, flow, container: view, scroll: minus(view, origin) })
      return zones.map((zone) => ({ ...zone, containerId: container.id, layout }))
    },

    getTranslations(container, session) {
      const source = sourceOf(container, session)
      if (!source) return new Map()
      // Without a preview here the items just close the dragged item's place.
      const preview = session.dropPreview?.containerId === container.id ? session.dropPreview.position : undefined
      const places = (index: number) => placesToShift(index, source.draggedIndex, preview)
      const axis = scrollAxis(layout)
      // In a list or row, a shift is whole slots along the axis: dragging index 0 to preview 2
      // with slots of 44 px moves items 1 and 2 by −44.
      const shifts =
        layout === "grid"
          ? gridShifts(source, places, session.slotSize.width)
          : source
              .mountedSlots()
              .map(({ id, position }) => [id, along(axis, places(position) * session.slotSize[axis.size])] as const)
      // Items that stay put are left out of the map.
      return new Map(shifts.filter(([, shift]) => shift.x !== 0 || shift.y !== 0))
    },
  }
}

/** In a grid an item takes its neighbour's place, which may be on another line. */
function gridShifts(source: PositionSource, places: (index: number) => number, slotWidth: number) {
  // Measured rects include the dragged item, so its own place can be taken by a neighbour.
  const rects = source.rects()
  return rects.map((rect, index): readonly [string, Point] => {
    const place = rects[index + places(index)]
    // The last item has no successor to replace when an item arrives from elsewhere, so it moves
    // one slot width to the right of where it lies.
    return [rect.id, place ? minus(place, rect) : { ...ORIGIN, x: slotWidth }]
  })
}

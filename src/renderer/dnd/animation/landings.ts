/** The motions that end a drag: into the gap, back to the origin, and the closing of a slot that its item has left. */
import { along, centerOf, cornerOf, type Point, type Rect, rectOf, type Size } from "../geometry.ts"
import { findPreviewSlot } from "../markers.ts"
import type { DragSession } from "../model/drag-session.svelte.ts"
import type { DroppableState } from "../model/droppable-state.svelte.ts"
import type { DropTarget, DropZone } from "../records.ts"
import { type Flight, flagged, ghostFlight, plannedFlight } from "./flight.ts"
import type { Timing } from "./timings.ts"

type Containers = ReadonlyMap<string, DroppableState>

export function centeredIn(rect: Rect, ghost: Size): Point {
  const { x, y } = centerOf(rect)
  return { x: x - ghost.width / 2, y: y - ghost.height / 2 }
}

export function dropAnimation(session: DragSession, zone: DropZone, containers: Containers, timing: Timing): Flight {
  const target = () => {
    const container = containers.get(zone.containerId)
    if (!container) return centeredIn(zone.rect, session.ghostSize)
    if (container.strategy.mode === "target") return centeredIn(rectOf(container.element), session.ghostSize)
    const inSlot = container.slotTargetPosition(zone.position, session.ghostSize)
    return inSlot ?? { x: rectOf(container.element).x, y: zone.rect.y }
  }
  return flagged(session, ghostFlight(session, target, timing))
}

export function returnAnimation(session: DragSession, to: DropTarget, containers: Containers, timing: Timing): Flight {
  const target = () => {
    const container = containers.get(to.containerId)
    const wrapper =
      container && (container.getSlotAt(to.position)?.wrapper ?? findPreviewSlot(container.element, to.position))
    return wrapper ? cornerOf(rectOf(wrapper)) : session.startPoint
  }
  return flagged(session, ghostFlight(session, target, timing))
}

/** The wrapper stays collapsed: the drop handler removes its item from the list. */
export function slotCollapse({ origin, slot, slotSize }: DragSession, { duration, easing }: Timing): Flight {
  const { wrapper } = slot
  const { size } = origin.axis
  const margin = size === "width" ? "marginRight" : "marginBottom"
  return plannedFlight(() => {
    const length = size === "width" ? wrapper.offsetWidth : wrapper.offsetHeight
    const gap = Number.parseFloat(getComputedStyle(wrapper)[margin]) || 0
    const followers = slotSize[size] > 0 ? [...origin.slots].filter((other) => other.position > slot.position) : []
    wrapper.style.flexShrink = "0"
    wrapper.style.overflow = "hidden"
    return {
      duration,
      update(progress) {
        wrapper.style[size] = `${length * (1 - progress)}px`
        wrapper.style[margin] = `${gap * (1 - progress)}px`
        // The followers moved back by a whole slot during the drag; they stay put while the wrapper shrinks under them.
        const { x, y } = along(origin.axis, (length + gap) * progress - slotSize[size])
        for (const { item } of followers) item.element.style.transform = `translate3d(${x}px, ${y}px, 0)`
      },
    }
  }, easing)
}

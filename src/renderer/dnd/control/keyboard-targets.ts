/** Where an arrow key takes the drop preview: along a container, inside a grid, or over to the next container. */
import { centerOf, crossAxis, lowest, type Rect, rectOf, scrollAxis } from "../geometry.ts"
import type { DragSession } from "../model/drag-session.svelte.ts"
import type { DroppableState } from "../model/droppable-state.svelte.ts"
import type { DropTarget, Layout } from "../records.ts"
import type { NavigationDirection } from "../sensors/sensor.ts"

const isSideways = (direction: NavigationDirection) => direction === "left" || direction === "right"
const axisOf = (direction: NavigationDirection) => scrollAxis(isSideways(direction) ? "horizontal" : "vertical")
/**
 * Home and End would come out as -1 here, but they are dealt with before any step is taken.
 */
const stepOf = (direction: NavigationDirection) => (direction === "down" || direction === "right" ? 1 : -1)

export function keyboardTarget(
  direction: NavigationDirection,
  session: DragSession,
  containers: ReadonlyMap<string, DroppableState>,
): DropTarget | undefined {
  // While the ghost is over no zone, the keys carry on from the item's original place.
  const current = session.dropPreview ?? { containerId: session.originContainerId, position: session.originPosition }
  const container = containers.get(current.containerId)
  if (!container) return undefined
  // In a grid all four arrows count as main axis, so no key leads out of it.
  if (!isMainAxisDirection(container.layout, direction)) {
    return navigateAcrossContainers(direction, container, current.position, session, [...containers.values()])
  }
  const position = navigateWithinContainer(direction, container, current.position, session)
  return position === undefined ? undefined : { containerId: container.id, position }
}

function isMainAxisDirection(layout: Layout, direction: NavigationDirection): boolean {
  if (direction === "home" || direction === "end" || layout === "grid") return true
  return isSideways(direction) === (layout === "horizontal")
}

/** The origin has one gap less, as the dragged item is one of its own. */
function validPositions(container: DroppableState, session: DragSession): number[] {
  // With three items the origin offers 0 to 2, while another container also offers 3, the place
  // behind its last item. An empty one offers just 0.
  return Array.from({ length: container.itemCount + (container === session.origin ? 0 : 1) }, (_, index) => index)
}

function slotOrTailRect(container: DroppableState, position: number): Rect | undefined {
  // No slot stands at the position behind the last item, so the tail is measured in its stead.
  const anchor = position === container.itemCount ? container.tail : container.getSlotAt(position)
  return anchor && rectOf(anchor.wrapper)
}

function centers(container: DroppableState, positions: number[]) {
  // Positions without an element to measure are left out and cannot be chosen.
  return positions.flatMap((position) => {
    const rect = slotOrTailRect(container, position)
    return rect ? [{ position, ...centerOf(rect) }] : []
  })
}

function navigateWithinContainer(
  direction: NavigationDirection,
  container: DroppableState,
  from: number,
  session: DragSession,
): number | undefined {
  const positions = validPositions(container, session)
  if (direction === "home") return positions[0]
  if (direction === "end") return positions.at(-1)
  const rect = container.layout === "grid" ? slotOrTailRect(container, from) : undefined
  // Lists go by index, as does a grid whose current place cannot be measured. There is no
  // wrapping: from 2 of 0 to 2, "down" reads index 3, gets undefined, and the preview stays. An
  // unknown position counts as the first.
  if (!rect) return positions[Math.max(0, positions.indexOf(from)) + stepOf(direction)]

  const here = centerOf(rect)
  const { start } = axisOf(direction)
  // Multiplying by the step turns "up" and "left" round, so one comparison serves all directions.
  // Cells level with the current one are not ahead.
  const ahead = centers(container, positions).filter((there) => (there[start] - here[start]) * stepOf(direction) > 0)
  const dx = ({ x }: { x: number }) => Math.abs(x - here.x)
  const dy = ({ y }: { y: number }) => Math.abs(y - here.y)
  // Distance in height counts double, which favours the next row. A cell 60 down and 110 aside
  // scores 230 and beats one straight below at 120, which scores 240.
  if (!isSideways(direction)) return lowest(ahead, (there) => 2 * dy(there) + dx(there))?.position
  // Sideways keys stay in the row: with a cell 80 high, only centres less than 40 higher or lower
  // qualify. At the row's end nothing is left and the preview stays.
  const inLine = ahead.filter((there) => dy(there) < rect.height / 2)
  return lowest(inLine, dx)?.position
}

function navigateAcrossContainers(
  direction: NavigationDirection,
  container: DroppableState,
  from: number,
  session: DragSession,
  all: DroppableState[],
): DropTarget | undefined {
  const axis = axisOf(direction)
  const isOpen = (other: DroppableState) =>
    !other.options.disabled && other.isSortable && other.acceptsType(session.item.type)
  // The current container is kept even if it is not open to the item, since its index is the
  // starting point for the step. The order is that on the screen, by leading edge.
  const ordered = all
    .filter((other) => other === container || isOpen(other))
    .sort((a, b) => rectOf(a.element)[axis.start] - rectOf(b.element)[axis.start])
  const next = ordered[ordered.indexOf(container) + stepOf(direction)]
  const positions = next ? validPositions(next, session) : []
  if (!next || positions.length === 0) return undefined

  const rect = slotOrTailRect(container, from)
  const { start } = crossAxis(axis)
  // Keeps the ghost roughly level on the way over. From a centre at y 140 to centres at 50, 120
  // and 190 the distances are 90, 20 and 50, so position 1 is taken.
  const nearest = rect && lowest(centers(next, positions), (there) => Math.abs(there[start] - centerOf(rect)[start]))
  // If nothing could be measured, the item goes to the front of the next container.
  return { containerId: next.id, position: nearest?.position ?? 0 }
}

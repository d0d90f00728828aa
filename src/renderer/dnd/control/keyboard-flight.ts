/** The ghost's hop to a target chosen by keyboard. A target out of view is scrolled in on the way. */
import { type Flight, ghostFlight, nextFrame, plannedFlight } from "../animation/flight.ts"
import { centeredIn } from "../animation/landings.ts"
import { createScrollSyncFlight, revealDelta } from "../animation/scroll-sync.ts"
import { rectOf } from "../geometry.ts"
import type { DragSession } from "../model/drag-session.svelte.ts"
import type { DragState } from "../model/drag-state.svelte.ts"
import { type DropTarget, isSameTarget } from "../records.ts"
import { AXES, ancestorsOf, canScroll } from "../scroll/scrollers.ts"

export class KeyboardFlight {
  readonly #state: DragState
  #running: Flight | undefined

  constructor(state: DragState) {
    this.#state = state
  }

  async flyTo(session: DragSession, target: DropTarget): Promise<void> {
    // The target is measured once the new preview has been drawn.
    await nextFrame()
    // During that frame the drag may have ended or another key may have picked a new target. Only
    // the flight to the latest target goes on.
    if (this.#state.steered !== session || !isSameTarget(session.dropPreview, target)) return
    this.cancel()
    this.#running = this.#plan(session, target)
    await this.#running?.execute()
  }

  cancel(): void {
    this.#running?.cancel()
  }

  /**
   * Chooses between three flights: to the zone alone when no element stands at the position,
   * straight to the slot when it is in view, or together with a scroll. With neither an element
   * nor a zone nothing flies, though the preview stays at the target.
   */
  #plan(session: DragSession, target: DropTarget): Flight | undefined {
    const timing = this.#state.animation.keyboardFlight
    const container = this.#state.containers.get(target.containerId)
    const element = container?.previewTargetElement(target.position)
    if (!container || !element) {
      const zone = this.#state.dropZones.find((candidate) => isSameTarget(candidate, target))
      // Only the horizontal place comes from centeredIn; the ghost's top is set to the zone's top.
      return (
        zone && ghostFlight(session, () => ({ ...centeredIn(zone.rect, session.ghostSize), y: zone.rect.y }), timing)
      )
    }

    // A function, so that the target can be measured again while a scroll moves it. If the slot
    // yields no position, the ghost's present place is the aim.
    const aim = () => container.slotTargetPosition(target.position, session.ghostSize) ?? session.transform
    const scroller = findRevealScroller(element, container.spacing)
    if (!scroller) return ghostFlight(session, aim, timing)
    const plan = createScrollSyncFlight({
      ...scroller,
      state: session,
      target: () => ({ ...aim(), ...session.ghostSize }),
      padding: container.spacing,
    })
    // The keyboard's duration takes the place of the plan's own.
    return plannedFlight(() => ({ ...plan, duration: timing.duration }), timing.easing)
  }
}

/** The nearest scrolling ancestor out of whose view, less the margin, the element pokes. */
function findRevealScroller(element: Element, margin: number) {
  const rect = rectOf(element)
  // Pairs each ancestor with each axis and takes the first pair that fits, so one hop scrolls one
  // element along one axis.
  return ancestorsOf(element)
    .flatMap((container) => AXES.map((axis) => ({ container, axis })))
    .find(
      ({ container, axis }) => canScroll(container, axis) && revealDelta(rect, rectOf(container), axis, margin) !== 0,
    )
}

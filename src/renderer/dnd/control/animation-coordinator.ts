/** Ends a user's drag, with a drop or without, and reports it once the flights are over. */
import { tick } from "svelte"
import { chain, type Flight, nextFrame } from "../animation/flight.ts"
import { dropAnimation, returnAnimation, slotCollapse } from "../animation/landings.ts"
import type { DragSession } from "../model/drag-session.svelte.ts"
import type { DragState } from "../model/drag-state.svelte.ts"
import type { DroppableState } from "../model/droppable-state.svelte.ts"
import { type DragEndEvent, type DropTarget, isSameTarget } from "../records.ts"

/**
 * Both ways of ending run in the same order: mark the session as ending, fly, then let #finish
 * close the session and report. The `finally` blocks see to that last step even when a flight or a
 * handler throws.
 */
export class AnimationCoordinator {
  readonly #state: DragState
  readonly #onFinish: () => void
  #running: Flight | undefined

  constructor(state: DragState, onFinish: () => void) {
    this.#state = state
    this.#onFinish = onFinish
  }

  async performDrop(session: DragSession, to: DropTarget): Promise<void> {
    const state = this.#state
    // No match leaves this undefined: the ghost's flight is then left out, but the drop itself
    // still goes through.
    const zone = state.dropZones.find((candidate) => isSameTarget(candidate, to))
    const { drop: timing, slotCollapse: collapseTiming } = state.animation
    session.ending = true
    state.performingDrop = true
    state.skipPreviewAnimation = true

    let end: DragEndEvent | undefined
    try {
      // The slot closes up only when the item leaves its container. A `false` or undefined entry
      // counts as settled for Promise.all, so it delays nothing.
      await Promise.all([
        to.containerId !== session.originContainerId && slotCollapse(session, collapseTiming).execute(),
        zone &&
          this.#run(state.wrapFlight(dropAnimation(session, zone, state.containers, timing), session, to, timing)),
      ])
      const target = state.containers.get(to.containerId)
      // The target or the dragged slot can be unmounted during the flights. Then neither a drop
      // nor a dragEnd is reported, as `end` is still undefined.
      if (!target || !session.origin.slots.has(session.slot)) return
      const drop = { ...session.record, target: target.toContainerInfo(to.position) }
      end = { ...drop, cancelled: false }
      // Called before the drop handlers, because the offsets must be read while the lists are
      // still in their old order.
      void keepScrollOffsets([session.origin, target])
      if (document.activeElement === session.item.element) void keepFocus(target, session.itemId)
      state.events.drop.notify(drop)
    } finally {
      // Also after a drop handler that throws: the page must not be left in the middle of a drag.
      this.#finish(session, end)
    }
  }

  async endDrag(session: DragSession, animate: boolean): Promise<void> {
    const state = this.#state
    // If the origin container has gone, there is no record, and so neither dropCancelled nor
    // dragEnd is reported.
    const record = state.containers.has(session.originContainerId) ? session.record : undefined
    session.ending = true
    try {
      if (record) state.events.dropCancelled.notify(record)
      if (!animate) return
      const home = { containerId: session.originContainerId, position: session.originPosition }
      const timing = state.animation.return
      session.dropPreview = home
      // The preview has just been set to the item's old place; it gets a frame to be drawn before
      // the flight towards it starts.
      await nextFrame()
      await this.#run(state.wrapFlight(returnAnimation(session, home, state.containers, timing), session, home, timing))
    } finally {
      this.#finish(session, record && { ...record, target: null, cancelled: true })
    }
  }

  cancel(): void {
    this.#running?.cancel()
  }

  #run(flight: Flight): Promise<void> {
    this.cancel()
    this.#running = chain(flight)
    return this.#running.execute()
  }

  #finish(session: DragSession, end: DragEndEvent | undefined): void {
    // Guards against closing a session that has been finished or replaced in the meantime, as when
    // the driver is destroyed during a flight.
    if (this.#state.session !== session) return
    this.#onFinish()
    this.#state.finishSession()
    if (end) this.#state.events.dragEnd.notify(end)
  }
}

/** The re-render after the drop handler would otherwise let the browser's scroll anchoring move the lists. */
async function keepScrollOffsets(containers: DroppableState[]): Promise<void> {
  const offsets = containers
    .filter((container) => !container.strategy.virtual)
    .map(({ element }) => ({ element, top: element.scrollTop }))
  // Two microtask turns let the update go first, yet still come before the browser's next paint,
  // so no jump is seen.
  await Promise.resolve()
  await Promise.resolve()
  for (const { element, top } of offsets) element.scrollTop = top
}

/** An element that is moved in the document loses the focus, and the keyboard's user would lose their place. */
async function keepFocus(container: DroppableState, itemId: string): Promise<void> {
  await tick()
  // Focus on the body means it was lost; if a handler has put it elsewhere, it stays there. The
  // slot is looked up anew, since the target may have rendered the item in another element.
  if (document.activeElement === document.body) container.getSlotOf(itemId)?.item.element.focus({ preventScroll: true })
}

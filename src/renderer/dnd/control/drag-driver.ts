/** Carries a user's drag from its start to its end: moves the ghost, keeps the drop preview, scrolls at the edges. */
import { autoScrollConfigOf, behaviorsFor } from "../animation/behaviors.ts"
import type { Collision } from "../collisions.ts"
import { ORIGIN, type Point } from "../geometry.ts"
import { DragSession } from "../model/drag-session.svelte.ts"
import type { DragState } from "../model/drag-state.svelte.ts"
import type { DroppableState } from "../model/droppable-state.svelte.ts"
import type { SlotState } from "../model/slot.ts"
import type { Modifier } from "../modifiers.ts"
import { type DropTarget, isSameTarget } from "../records.ts"
import { AutoScrollController } from "../scroll/auto-scroll.ts"
import type { NavigationDirection } from "../sensors/sensor.ts"
import { AnimationCoordinator } from "./animation-coordinator.ts"
import { DropResolver } from "./drop-resolver.ts"
import { KeyboardFlight } from "./keyboard-flight.ts"
import { keyboardTarget } from "./keyboard-targets.ts"

/**
 * Moves, keys, drops and cancellations first ask the state for its `steered` session and do
 * nothing without one. Late reports from a sensor or a scroll therefore need no check at the
 * caller. The resolver finds targets, the two flight classes move the ghost towards them, and this
 * class decides when each may run.
 */
export class DragDriver {
  modifiers: readonly Modifier[] = []
  readonly #state: DragState
  readonly #resolver: DropResolver
  readonly #autoScroll: AutoScrollController
  readonly #coordinator: AnimationCoordinator
  readonly #keyboardFlight: KeyboardFlight
  /** Absent once the keys have chosen a target: a scroll must not replace it with what lies under the flying ghost. */
  #pointer: Point | undefined = ORIGIN

  constructor(state: DragState, collision: Collision | undefined) {
    this.#state = state
    this.#resolver = new DropResolver(state, collision)
    this.#keyboardFlight = new KeyboardFlight(state)
    // The callback names a field that is assigned only in the next statement. That works because
    // it is read when a drag finishes, not here.
    this.#coordinator = new AnimationCoordinator(state, () => this.#autoScroll.clearAll())
    this.#autoScroll = new AutoScrollController({
      resolveAutoScrollConfig: (element) => {
        const container = state.containers.get(element.getAttribute("data-dnd-drop-id") ?? "")
        return autoScrollConfigOf(behaviorsFor(container, state.behaviors))
      },
      onScrolled: () => {
        // Zones first, preview second: scrolling has moved the zones, so the containers must
        // measure them again before the pointer is looked up among them.
        state.events.zonesInvalidated.notify()
        this.recomputeDropPreview()
      },
    })
  }

  attachDroppable(container: DroppableState): () => void {
    const { containers } = this.#state
    containers.set(container.id, container)
    const unwatch = this.#resolver.watch(container, () => this.recomputeDropPreview())
    return () => {
      unwatch()
      // A new container with the same id may have been attached before the old one is detached;
      // the check keeps its entry.
      if (containers.get(container.id) === container) containers.delete(container.id)
    }
  }

  attachSlot(container: DroppableState, slot: SlotState): () => void {
    container.slots.add(slot)
    return () => {
      container.slots.delete(slot)
      // During its teardown Svelte shows the state of before the change, in which a finished drag is still running.
      queueMicrotask(() => {
        if (this.#state.session?.slot === slot) this.cancelSession()
      })
    }
  }

  startSession(container: DroppableState, slot: SlotState, transform: Point): DragSession {
    const session = new DragSession(container, slot, "user")
    // The transform is set before the session becomes visible in the state, so nobody sees the
    // ghost at a wrong place. The dragStart event then makes the attached containers measure their
    // zones, which the caller's first updateMousePosition needs.
    session.transform = transform
    this.#state.startSession(session)
    // Lets the first preview appear without its transition; #setPreview lifts this a frame later.
    this.#state.skipPreviewAnimation = true
    this.#state.events.dragStart.notify(session.record)
    return session
  }

  updateTransform(wanted: Point): void {
    const session = this.#state.steered
    if (!session) return
    // Read before the new value is written, so it is where the ghost stood until now. With the
    // ghost at x 40 and 55 wanted, the first modifier gets 55 as `transform` and 40 as
    // `initialTransform`; the next gets the first one's result and the same 40.
    const { transform: initialTransform, ghostSize, originContainerId } = session
    session.transform = this.modifiers.reduce(
      (transform, modify) => modify({ transform, initialTransform, ghostSize, originContainerId }),
      wanted,
    )
  }

  updateMousePosition(x: number, y: number): void {
    // Storing a point also hands the choice of target back to the pointer after keys were used.
    this.#pointer = { x, y }
    this.recomputeDropPreview()
  }

  recomputeDropPreview(): void {
    const session = this.#state.steered
    if (!session || !this.#pointer) return
    const zone = this.#resolver.findZoneAt(this.#pointer)
    // Over no zone the preview is cleared, and a release then sends the ghost home instead of
    // dropping at the last target.
    if (zone) this.#setPreview(session, zone)
    else session.dropPreview = undefined
  }

  handleAutoScroll(x: number, y: number): void {
    if (this.#state.steered) this.#autoScroll.handleAutoScroll({ x, y })
  }

  navigate(direction: NavigationDirection): void {
    const session = this.#state.steered
    const target = session && keyboardTarget(direction, session, this.#state.containers)
    if (!session || !target) return
    // Given up only once a target is found, so a key that leads nowhere leaves the pointer in
    // charge.
    this.#pointer = undefined
    this.#setPreview(session, target)
    void this.#keyboardFlight.flyTo(session, target)
  }

  performDrop(target: DropTarget): void {
    const session = this.#state.steered
    if (!session) return
    // A hop still under way would pull at the ghost together with the landing flight.
    this.#keyboardFlight.cancel()
    // Without `stopOnDrop` the lists may go on scrolling during the landing; the coordinator's
    // callback stops them at its end.
    if (autoScrollConfigOf(this.#state.behaviors)?.stopOnDrop) this.#autoScroll.clearAll()
    void this.#coordinator.performDrop(session, target)
  }

  endDrag(animate = true): void {
    const session = this.#state.steered
    if (!session) return
    this.#keyboardFlight.cancel()
    void this.#coordinator.endDrag(session, animate)
  }

  /** Drops at the preview; without one the ghost flies home. */
  commitSession(): void {
    const preview = this.#state.session?.dropPreview
    if (preview) this.performDrop(preview)
    else this.endDrag()
  }

  cancelSession(): void {
    this.endDrag(false)
  }

  destroy(): void {
    this.#keyboardFlight.cancel()
    this.#coordinator.cancel()
    this.#autoScroll.destroy()
    this.#state.events.destroy()
    this.#state.finishSession()
  }

  #setPreview(session: DragSession, { containerId, position }: DropTarget): void {
    const state = this.#state
    const previous = session.dropPreview
    // Moves within one zone end here, so dragOver is reported only when the target changes.
    if (isSameTarget(previous, { containerId, position })) return
    session.dropPreview = { containerId, position }
    if (state.skipPreviewAnimation) {
      // Waits a frame so that this preview is still drawn without a transition. If the drag is no
      // longer steered by then, the flag is left as it is.
      requestAnimationFrame(() => {
        if (state.steered) state.skipPreviewAnimation = false
      })
    }
    // Undefined when the container has been detached. For the new target that means no dragOver at
    // all, for the previous one a null.
    const infoOf = (target: DropTarget) => state.containers.get(target.containerId)?.toContainerInfo(target.position)
    const current = infoOf(session.dropPreview)
    if (current)
      state.events.dragOver.notify({ ...session.record, current, previous: (previous && infoOf(previous)) ?? null })
  }
}

/** What the parts of one controller share: its containers, its settings, its events and the drag under way. */
import { prefersReducedMotion } from "svelte/motion"
import { SvelteMap } from "svelte/reactivity"
import { type Behavior, behaviorsFor, wrapAnimation } from "../animation/behaviors.ts"
import type { Flight } from "../animation/flight.ts"
import { defaultDndAnimation, type Timing, withoutMotion } from "../animation/timings.ts"
import type { DropTarget, DropZone } from "../records.ts"
import type { DragSession } from "./drag-session.svelte.ts"
import type { DroppableState } from "./droppable-state.svelte.ts"
import { DndEventEmitter } from "./events.ts"

const SKIP_PREVIEW_MS = 100

export class DragState {
  readonly events = new DndEventEmitter()
  readonly containers = new SvelteMap<string, DroppableState>()
  behaviors: readonly Behavior[] = []
  animationConfig = $state.raw(defaultDndAnimation)
  readonly animation = $derived(
    prefersReducedMotion.current ? withoutMotion(this.animationConfig) : this.animationConfig,
  )

  session = $state.raw<DragSession>()
  /** The zones of all containers, in the order of their last refresh. */
  dropZones = $state.raw<readonly DropZone[]>([])
  performingDrop = $state(false)
  /** Previews appear and vanish without their delays at the start and the end of a drag. */
  skipPreviewAnimation = $state(false)

  readonly filteredZones = $derived(
    this.dropZones.filter((zone) => this.containers.get(zone.containerId)?.acceptsType(this.session?.item.type)),
  )

  /** The session while it still follows the user's input. */
  get steered(): DragSession | undefined {
    return this.session?.ending ? undefined : this.session
  }

  startSession(session: DragSession): void {
    for (const container of this.containers.values()) container.strategy.onSessionStart?.(container, session)
    this.session = session
    this.performingDrop = false
    this.skipPreviewAnimation = false
  }

  /** The flags fall a little later, so that the re-ordered list does not animate into its place. */
  finishSession(): void {
    this.skipPreviewAnimation = true
    this.session = undefined
    this.dropZones = []
    requestAnimationFrame(() => {
      if (!this.session) this.performingDrop = false
    })
    setTimeout(() => {
      if (!this.session) this.skipPreviewAnimation = false
    }, SKIP_PREVIEW_MS)
  }

  /** Lets the behaviours of the target's container wrap a flight to it. */
  wrapFlight(
    flight: Flight,
    session: DragSession,
    target: DropTarget,
    timing: Timing,
    own?: readonly Behavior[],
  ): Flight {
    const container = this.containers.get(target.containerId)
    return wrapAnimation(flight, own ?? behaviorsFor(container, this.behaviors), {
      state: session,
      direction: container?.layout === "horizontal" ? "horizontal" : "vertical",
      targetEl: container?.previewTargetElement(target.position),
      container: container?.element,
      padding: container?.spacing ?? 0,
      ...timing,
    })
  }
}

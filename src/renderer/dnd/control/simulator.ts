/** Moves items from code, with the look of a user's drag. */
import { playLayoutChange } from "../animation/animate-layout.ts"
import type { Behavior } from "../animation/behaviors.ts"
import { nextFrame } from "../animation/flight.ts"
import { dropAnimation, returnAnimation } from "../animation/landings.ts"
import { mergeTiming, type Timing } from "../animation/timings.ts"
import { layoutSizeOf, type Size } from "../geometry.ts"
import { DragSession } from "../model/drag-session.svelte.ts"
import type { DragState } from "../model/drag-state.svelte.ts"
import type { DroppableState } from "../model/droppable-state.svelte.ts"
import type { DropZone } from "../records.ts"

export interface AnimateItemOptions extends Partial<Timing> {
  to: { containerId: string; position?: number }
  from?: { containerId: string }
  style?: "drop" | "return"
  /** Reports a drop, or for a return a cancel, when the move is over. */
  emitEvents?: boolean
  behaviors?: readonly Behavior[]
}

export interface AnimateLayoutOptions extends Partial<Timing> {
  items?: readonly string[]
  morph?: boolean
}

export class DndSimulator {
  readonly #state: DragState
  #layoutRunning = false

  constructor(state: DragState) {
    this.#state = state
  }

  /**
   * Everything up to the first await runs synchronously, so the session is in place when the
   * caller gets the promise, and a second call made at once is refused by #makeSession.
   */
  async animateItem(itemId: string, options: AnimateItemOptions): Promise<void> {
    const state = this.#state
    const to = { containerId: options.to.containerId, position: options.to.position ?? 0 }
    // Comes before any change to the shared state: a refused call must leave a drag under way
    // untouched.
    const session = this.#makeSession(itemId, options.from?.containerId)
    const target = state.containers.get(to.containerId)
    // The session measured its slot in the origin; another container may keep a different gap.
    if (target && target !== session.origin) session.slotSize = slotSizeIn(target, session)
    session.dropPreview = to
    // Set before the session is published, so that `steered` does not hand it to user input.
    session.ending = true
    session.animating = true
    state.startSession(session)

    // A "return" to a container other than the origin flies as a drop.
    const returns = options.style === "return" && target === session.origin
    const timing = mergeTiming(state.animation[returns ? "return" : "drop"], options)
    const zone: DropZone = { ...to, layout: "vertical", rect: { x: 0, y: 0, width: 0, height: 0 } }
    const flight = returns
      ? returnAnimation(session, to, state.containers, timing)
      : dropAnimation(session, zone, state.containers, timing)
    try {
      await nextFrame()
      // wrapFlight looks up the target's preview element when it is called, hence after the frame
      // has passed.
      await state.wrapFlight(flight, session, to, timing, options.behaviors).execute()
      state.performingDrop = true
      if (!options.emitEvents) return
      if (options.style === "return") state.events.dropCancelled.notify(session.record)
      else if (target) state.events.drop.notify({ ...session.record, target: target.toContainerInfo(to.position) })
    } finally {
      // Runs after an early return or a failed flight too; a session left behind would block the
      // next move.
      state.finishSession()
    }
  }

  async animateLayout(change: () => unknown, options: AnimateLayoutOptions = {}): Promise<void> {
    if (this.#layoutRunning) throw new Error("DndSimulator.animateLayout: another layout animation is already running")
    const state = this.#state
    // Only a missing list falls through to the second rule: `??` keeps the false of `includes`.
    const isWanted = (id: string) => options.items?.includes(id) ?? id !== state.session?.itemId
    // A function and not a map, since `change` may add or remove slots: each call reads the
    // containers afresh.
    const elements = () => {
      const items = [...state.containers.values()].flatMap(({ slots }) => [...slots].map((slot) => slot.item))
      return new Map(items.filter(({ id }) => isWanted(id)).map(({ id, element }) => [id, element]))
    }
    // No await lies between the check and this line, so two calls cannot both pass.
    this.#layoutRunning = true
    try {
      await playLayoutChange(change, elements, options.morph ?? false, mergeTiming(state.animation.layout, options))
    } finally {
      this.#layoutRunning = false
    }
  }

  #makeSession(itemId: string, fromId: string | undefined): DragSession {
    const { containers, session } = this.#state
    const originId = fromId ?? [...containers.values()].find((container) => container.getSlotOf(itemId))?.id
    if (originId === undefined) throw new Error(`DndSimulator.animateItem: item "${itemId}" not found in any container`)
    if (session) throw new Error("DndSimulator: cannot animate while a drag is in progress")
    const origin = containers.get(originId)
    if (!origin) throw new Error(`DndSimulator: container "${originId}" not found`)
    const slot = origin.getSlotOf(itemId)
    if (!slot) throw new Error(`DndSimulator: item "${itemId}" not found in container "${originId}"`)
    // The constructor measures the element, which must still be in its old place.
    return new DragSession(origin, slot, "programmatic")
  }
}

/** The item's own size with the gaps of the container that it goes to. */
function slotSizeIn(target: DroppableState, session: DragSession): Size {
  const [first] = target.getSortedSlots()
  // An empty container has no gap to measure, so the origin's slot size stays.
  if (!first) return session.slotSize
  const room = target.getSlotSize(first)
  const item = layoutSizeOf(first.item.element)
  // With a first item 40 high in a slot of 44, a ghost 60 high gets 60 + 4 = 64. Across a vertical
  // list the room is 0, less than the item's width, and the clamp leaves the ghost's width as it
  // is.
  const withGap = (size: keyof Size) => session.ghostSize[size] + Math.max(0, room[size] - item[size])
  return { width: withGap("width"), height: withGap("height") }
}

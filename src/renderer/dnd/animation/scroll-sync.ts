/** Flights to a place that is scrolled out of view: the container scrolls while the ghost flies, and both arrive together. */
import {
  type Axis,
  along,
  between,
  cornerOf,
  endOf,
  minus,
  type Rect,
  rectOf,
  scrollAxis,
  sharedArea,
} from "../geometry.ts"
import type { Behavior } from "./behaviors.ts"
import { type FlightPlan, flagged, type Ghost, plannedFlight } from "./flight.ts"

const SCROLL_MIN = 400
const SCROLL_MAX = 1500
const PIXELS_PER_SECOND = 1800

export function calculateAdaptiveDuration(delta: number): number {
  return Math.min(SCROLL_MAX, Math.max(SCROLL_MIN, (Math.abs(delta) * 1000) / PIXELS_PER_SECOND))
}

/** How far to scroll so that the target lies in the view less the padding; negative is backwards. */
export function revealDelta(target: Rect, view: Rect, axis: Axis, padding: number): number {
  const shortfall = target[axis.start] - (view[axis.start] + padding)
  return shortfall < 0 ? shortfall : Math.max(0, endOf(target, axis) - (endOf(view, axis) - padding))
}

function computeVisibleFraction(element: Element, container: Element): number {
  const rect = rectOf(element)
  const area = rect.width * rect.height
  return area > 0 ? sharedArea(rect, rectOf(container)) / area : 0
}

export interface ScrollSyncOptions {
  state: Ghost
  container: HTMLElement
  axis: Axis
  /** Where the ghost belongs, as things stand when asked. */
  target: () => Rect
  padding: number
}

export function createScrollSyncFlight({ state, container, axis, target, padding }: ScrollSyncOptions): FlightPlan {
  const offset = container[axis.scroll]
  const from = state.transform
  const aim = target()
  const delta = Math.max(-offset, revealDelta(aim, rectOf(container), axis, padding))
  const to = minus(aim, along(axis, delta))
  return {
    duration: calculateAdaptiveDuration(delta),
    update(progress) {
      container[axis.scroll] = offset + delta * progress
      state.transform = between(from, to, progress)
    },
    finalize() {
      state.transform = cornerOf(target())
    },
  }
}

/** `threshold` is the share of the target that must be visible for the plain flight to do. */
export function scrollSyncBehavior({ threshold = 1 }: { threshold?: number } = {}): Behavior {
  return {
    name: "scrollSync",
    wrapDropAnimation(inner, { state, container, targetEl, direction, padding, easing }) {
      if (!container || !targetEl || threshold <= 0) return inner
      const axis = scrollAxis(direction)
      const target = () => {
        const rect = rectOf(targetEl)
        return { ...rect, [axis.size]: rect[axis.size] || state.ghostSize[axis.size] }
      }
      const plan = () => createScrollSyncFlight({ state, container, axis, target, padding })
      const synced = flagged(state, plannedFlight(plan, easing))
      return {
        execute: () => (computeVisibleFraction(targetEl, container) >= threshold ? inner : synced).execute(),
        cancel() {
          synced.cancel()
          inner.cancel()
        },
      }
    },
  }
}

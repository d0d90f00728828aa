/** The general pointer sensor: a mouse drags after a few pixels, a finger after a short hold; a swipe scrolls. */
import { contains, cornerOf, minus, type Point, rectOf } from "../geometry.ts"
import { dndSelectors } from "../markers.ts"
import { MomentumScroller } from "../scroll/momentum-scroller.ts"
import { followPointer, isPrimaryPress, pointOf } from "./follow-pointer.ts"
import type { Activation, Sensor, SensorCallbacks } from "./sensor.ts"
import { evaluateAll, resolveStartConditions, type StartCondition, type StartConditions } from "./start-conditions.ts"

export function pointerSensor({ startConditions }: { startConditions?: StartConditions } = {}): Sensor {
  return {
    activate(event, element, callbacks) {
      if (!isPrimaryPress(event) || !mayGrab(element, event.target) || !inContentBox(element, pointOf(event)))
        return null
      // Enclosing draggables must not start too.
      event.stopPropagation()
      return beginGesture(event, element, resolveStartConditions(event, startConditions), callbacks)
    },
  }
}

/**
 * Once the element contains a handle, only a press on a handle counts and the no-drag marker is
 * not consulted.
 */
function mayGrab(element: Element, target: Element): boolean {
  if (element.querySelector(dndSelectors.handle)) return target.closest(dndSelectors.handle) !== null
  return target.closest(dndSelectors.noDrag) === null
}

/**
 * A press on the padding is refused: in a rect 200 px wide with 10 px of padding on both sides,
 * the middle 180 px respond.
 */
function inContentBox(element: Element, point: Point): boolean {
  const style = getComputedStyle(element)
  const padding = (side: string) => Number.parseFloat(style.getPropertyValue(`padding-${side}`))
  const { x, y, width, height } = rectOf(element)
  const box = {
    x: x + padding("left"),
    y: y + padding("top"),
    width: width - padding("left") - padding("right"),
    height: height - padding("top") - padding("bottom"),
  }
  return contains(box, point)
}

/**
 * Runs one press through its states: undecided at first, then either dragging or scrolling, and it
 * never goes back. Moves and the hold timer both lead to judge while the press is undecided.
 */
function beginGesture(
  press: PointerEvent,
  element: HTMLElement,
  conditions: readonly StartCondition[],
  callbacks: SensorCallbacks,
): Activation {
  const start = pointOf(press)
  const startTime = performance.now()
  const initialTransform = cornerOf(rectOf(element))
  // Subtracted from later points, this keeps the grabbed spot under the pointer. With the corner
  // at (100, 50) and a press at (110, 60), a pointer at (115, 60) puts the ghost at (105, 50).
  const offset = minus(start, initialTransform)
  let current = start
  let dragging = false
  let scroller: MomentumScroller | undefined

  function judge(atLeastMs = 0) {
    const verdict = evaluateAll(conditions, {
      startX: start.x,
      startY: start.y,
      currentX: current.x,
      currentY: current.y,
      // A timer may fire a fraction early by this clock, and it fires only once.
      elapsedMs: Math.max(atLeastMs, performance.now() - startTime),
      pointerType: press.pointerType,
    })
    if (verdict === "pending") return
    // The timer is declared further down, which works because judge first runs from the timer or a
    // move, after that declaration. Clearing it keeps a settled press from being judged again.
    clearTimeout(timer)
    if (verdict === "aborted") {
      // Scrolling starts from the current point, so the distance travelled before the verdict is
      // not scrolled in one jump.
      scroller = new MomentumScroller(element, current)
      return
    }
    dragging = true
    if (element.hasPointerCapture(press.pointerId)) element.releasePointerCapture(press.pointerId)
    callbacks.onStart(minus(current, offset))
  }

  // Conditions without a duration drop out, and the minimum of nothing is Infinity, so the default
  // mouse press gets no timer while a default touch waits 300 ms.
  const wait = Math.min(...conditions.flatMap((condition) => condition.requiredDuration ?? []))
  const timer = Number.isFinite(wait) && wait > 0 ? setTimeout(() => judge(wait), wait) : undefined

  const stopFollowing = followPointer(press, {
    isDragging: () => dragging,
    move(point) {
      current = point
      if (dragging) callbacks.onMove(minus(point, offset), point.x, point.y)
      else if (scroller) scroller.move(point)
      else judge()
    },
    // A press that ends undecided calls neither onEnd nor onCancel, which leaves it a plain click
    // or tap.
    end(released) {
      clearTimeout(timer)
      scroller?.fling()
      if (dragging) callbacks[released ? "onEnd" : "onCancel"]()
    },
  })

  return {
    initialTransform,
    offset,
    // Ends the gesture silently, without onEnd or onCancel, and also halts a fling that outlived
    // the press.
    destroy() {
      clearTimeout(timer)
      scroller?.stop()
      stopFollowing()
    },
  }
}

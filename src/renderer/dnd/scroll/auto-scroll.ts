/** Scrolls the containers under the pointer while it rests near their edges. */
import type { AutoScrollConfig } from "../animation/behaviors.ts"
import { ORIGIN, type Point, rectOf } from "../geometry.ts"
import { dndSelectors } from "../markers.ts"
import { edgeSpeed } from "./edge-speed.ts"
import { AXES, canScroll, scrollRange } from "./scrollers.ts"

/**
 * Stands in for the elapsed time of a loop's first step, which has no earlier timestamp to measure
 * from.
 */
const FRAME_MS = 16
const REFRESH_MS = 10

export interface AutoScrollOptions {
  resolveAutoScrollConfig(element: Element): AutoScrollConfig | undefined
  /** Something scrolled, so zones and preview are out of date. */
  onScrolled(): void
}

export class AutoScrollController {
  readonly #options: AutoScrollOptions
  /** The pending frame of each scrolling element. */
  readonly #loops = new Map<Element, number>()
  #pointer = ORIGIN
  #refresh: ReturnType<typeof setTimeout> | undefined

  constructor(options: AutoScrollOptions) {
    this.#options = options
  }

  /**
   * Brings the running loops in line with the pointer. Elements that left the wanted set stop, new
   * ones start, and those already looping are left alone because each step reads the stored
   * pointer afresh.
   */
  handleAutoScroll(pointer: Point): void {
    this.#pointer = pointer
    const wanted = document
      .elementsFromPoint(pointer.x, pointer.y)
      .filter((element) => element.matches(`${dndSelectors.anyContainer}, ${dndSelectors.scroller}`))
      .filter((element) => AXES.some((axis) => canScroll(element, axis)) && this.#needs(element).length > 0)
    for (const element of this.#loops.keys()) if (!wanted.includes(element)) this.#stop(element)
    for (const element of wanted) if (!this.#loops.has(element)) this.#schedule(element)
  }

  /**
   * Leaves a pending refresh to fire, so the last scroll is still reported; destroy drops it.
   */
  clearAll(): void {
    for (const element of this.#loops.keys()) this.#stop(element)
  }

  destroy(): void {
    this.clearAll()
    clearTimeout(this.#refresh)
    this.#refresh = undefined
  }

  #needs(element: Element) {
    const config = this.#options.resolveAutoScrollConfig(element)
    if (!config) return []
    const rect = rectOf(element)
    return AXES.map((axis) => ({ axis, speed: edgeSpeed(rect, this.#pointer, axis, config) })).filter(
      ({ speed }) => speed,
    )
  }

  #schedule(element: Element, previous?: number): void {
    const frame = requestAnimationFrame((now) =>
      this.#step(element, now, previous === undefined ? FRAME_MS : now - previous),
    )
    this.#loops.set(element, frame)
  }

  #step(element: Element, now: number, elapsed: number): void {
    const needs = this.#needs(element)
    if (needs.length === 0) {
      this.#stop(element)
      return
    }
    for (const { axis, speed } of needs) {
      // At its limit an axis is skipped, which spares a pointless refresh, but the loop runs on
      // while the pointer stays near the edge.
      const atLimit = speed < 0 ? element[axis.scroll] <= 0 : element[axis.scroll] >= scrollRange(element, axis)
      if (atLimit) continue
      // Scaling by elapsed time keeps the pace equal on all displays: a speed of 15 moves 15 px
      // after 16 ms and 30 px after 32 ms.
      element.scrollBy({ [axis.start === "y" ? "top" : "left"]: (speed * elapsed) / FRAME_MS, behavior: "instant" })
      // Steps from several axes or elements within the delay share one timer, so they cause a
      // single onScrolled call.
      this.#refresh ??= setTimeout(() => {
        this.#refresh = undefined
        this.#options.onScrolled()
      }, REFRESH_MS)
    }
    // Replaces the element's frame id in the map, so that #stop cancels the frame still to come.
    this.#schedule(element, now)
  }

  #stop(element: Element): void {
    cancelAnimationFrame(this.#loops.get(element) ?? 0)
    this.#loops.delete(element)
  }
}

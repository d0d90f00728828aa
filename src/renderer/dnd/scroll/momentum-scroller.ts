/** Draggable items take no touch panning from the browser, so a swipe over them is scrolled, and flung, by hand. */
import { minus, ORIGIN, type Point } from "../geometry.ts"
import { ancestorsOf, mayScroll } from "./scrollers.ts"

const FRICTION = 0.92
const RESTING_SPEED = 0.05
const FRAME_MS = 16

export class MomentumScroller {
  readonly #target: Element | null
  #last: Point
  #lastTime = performance.now()
  /** Pixels per millisecond. */
  #velocity = ORIGIN
  #frame = 0

  constructor(element: Element, point: Point) {
    // An element contains itself, so this drops body as well as html; page scrolling goes through
    // document.scrollingElement instead.
    const inBody = ancestorsOf(element).filter((ancestor) => !ancestor.contains(document.body))
    this.#target = inBody.find(mayScroll) ?? document.scrollingElement
    this.#last = point
  }

  move(point: Point): void {
    // Last minus new, so content follows the finger: moving from y 300 up to 280 scrolls down by
    // 20.
    const delta = minus(this.#last, point)
    const now = performance.now()
    const elapsed = now - this.#lastTime
    this.#target?.scrollBy(delta.x, delta.y)
    if (elapsed > 0) {
      // Mostly the newest speed, smoothed by the old one: 20 px in 10 ms from rest gives 1.4 px
      // per ms.
      const blend = (axis: "x" | "y") => (0.7 * delta[axis]) / elapsed + 0.3 * this.#velocity[axis]
      this.#velocity = { x: blend("x"), y: blend("y") }
    }
    this.#last = point
    this.#lastTime = now
  }

  fling(): void {
    this.#frame = requestAnimationFrame(() => {
      const x = this.#velocity.x * FRICTION
      const y = this.#velocity.y * FRICTION
      // Both axes must be slow before the fling ends. From 1.4 the first frame slows to 1.288 and
      // scrolls about 20.6 px.
      if (Math.abs(x) < RESTING_SPEED && Math.abs(y) < RESTING_SPEED) return
      this.#velocity = { x, y }
      this.#target?.scrollBy(x * FRAME_MS, y * FRAME_MS)
      this.fling()
    })
  }

  stop(): void {
    // Each fling frame stores its successor's id, so this cancels the one pending.
    cancelAnimationFrame(this.#frame)
  }
}

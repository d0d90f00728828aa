// The sideways scrolling of the tab strip: whether there is more at either end, and bringing a tab into view.
import { Frame } from "../../chat-state/frame.ts"
import { clamp } from "../../kit/clamp.ts"
import { reducedMotion } from "../../kit/index.ts"

/** The width of the fades under the scroll buttons, as the strip's sheet sets it. */
const edgeOf = (strip: DOMRect) => clamp(strip.width * 0.2, 32, 56)
const STEP = 180
const SLACK = 2
const SETTLE_MS = 240

export class StripScroll {
  canScrollLeft = $state(false)
  canScrollRight = $state(false)
  /** On its way to a new tab, when the right button would only flash. */
  autoScrolling = $state(false)
  #element: HTMLElement | undefined
  #settling: ReturnType<typeof setTimeout> | undefined
  #afterLayout = () => {}
  readonly #measuring = new Frame(() => this.#measure())
  readonly #secondFrame = new Frame(() => this.#afterLayout())
  readonly #firstFrame = new Frame(() => this.#secondFrame.request())

  attach = (element: HTMLElement) => {
    this.#element = element
    let width = element.clientWidth
    const sizes = new ResizeObserver(() => {
      this.#measuring.request()
      // A strip that has become narrower may have lost the active tab from view.
      if (element.clientWidth < width && !this.autoScrolling) this.revealActiveTab()
      width = element.clientWidth
    })
    for (const box of [element, ...element.children]) sizes.observe(box)
    const listening = new AbortController()
    const { signal } = listening
    element.addEventListener("scroll", this.#onScroll, { signal })
    element.addEventListener("wheel", this.#onWheel, { signal, passive: false })
    return () => {
      listening.abort()
      sizes.disconnect()
      clearTimeout(this.#settling)
      for (const frame of [this.#measuring, this.#firstFrame, this.#secondFrame]) frame.cancel()
    }
  }

  step(direction: 1 | -1) {
    this.#scrollBy(direction * STEP)
  }

  toEnd() {
    this.autoScrolling = true
    this.#onceLaidOut(() => this.#scrollBy(this.#element?.scrollWidth ?? 0))
  }

  revealActiveTab() {
    this.#onceLaidOut(() => {
      const strip = this.#element?.getBoundingClientRect()
      const tab = this.#element?.querySelector("[aria-selected=true]")?.getBoundingClientRect()
      if (!strip || !tab) return
      const beyond = tab.right - (strip.right - edgeOf(strip))
      const before = tab.left - (strip.left + edgeOf(strip))
      // Where the whole tab does not fit, its start is shown.
      this.#scrollBy(Math.min(Math.max(0, beyond), before))
    })
  }

  #onceLaidOut(scroll: () => void) {
    this.#afterLayout = scroll
    this.#firstFrame.request()
  }

  #scrollBy(left: number) {
    this.#element?.scrollBy({ left, behavior: reducedMotion() ? "instant" : "smooth" })
    this.#settleLater()
  }

  #settleLater() {
    clearTimeout(this.#settling)
    this.#settling = setTimeout(() => (this.autoScrolling = false), SETTLE_MS)
  }

  #measure() {
    if (!this.#element) return
    const { scrollLeft, clientWidth, scrollWidth } = this.#element
    this.canScrollLeft = scrollLeft > SLACK
    this.canScrollRight = scrollWidth - scrollLeft - clientWidth > SLACK
  }

  #onScroll = () => {
    this.#measure()
    this.#settleLater()
  }

  #onWheel = (event: WheelEvent) => {
    const element = this.#element
    if (!element || element.scrollWidth <= element.clientWidth) return
    if (Math.abs(event.deltaY) <= Math.abs(event.deltaX)) return
    event.preventDefault()
    element.scrollLeft += event.deltaY
  }
}

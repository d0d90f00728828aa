/** Keeps a fixed layer beside its anchor while anything scrolls or changes size, measuring at most once a frame. */
import { type Box, keepInside, type Point, type Size } from "./placement.ts"

export function followAnchor(
  layer: HTMLElement,
  anchor: Element,
  place: (anchor: Box, layer: Size) => Point,
): () => void {
  let frame: number | undefined

  const position = () => {
    // The offset size ignores the scale of a running transition.
    const size = { width: layer.offsetWidth, height: layer.offsetHeight }
    const viewport = { width: innerWidth, height: innerHeight }
    const { left, top } = keepInside(place(anchor.getBoundingClientRect(), size), size, viewport)
    layer.style.left = `${Math.round(left)}px`
    layer.style.top = `${Math.round(top)}px`
  }
  const schedule = () => {
    frame ??= requestAnimationFrame(() => {
      frame = undefined
      position()
    })
  }

  const sizes = new ResizeObserver(schedule)
  sizes.observe(layer)
  sizes.observe(anchor)
  addEventListener("resize", schedule)
  addEventListener("scroll", schedule, true)
  position()
  schedule()

  return () => {
    if (frame !== undefined) cancelAnimationFrame(frame)
    sizes.disconnect()
    removeEventListener("resize", schedule)
    removeEventListener("scroll", schedule, true)
  }
}

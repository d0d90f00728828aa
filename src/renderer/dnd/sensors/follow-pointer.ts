/** What the two pointer sensors share: following one pressed pointer until it lets go. */
import type { Point } from "../geometry.ts"

export interface PointerListener {
  move(point: Point): void
  /** `released` is false when the browser took the pointer away, or Escape was pressed during the drag. */
  end(released: boolean): void
  isDragging(): boolean
}

export const pointOf = (event: PointerEvent): Point => ({ x: event.clientX, y: event.clientY })

export function isPrimaryPress(event: Event): event is PointerEvent & { target: Element } {
  return event instanceof PointerEvent && event.button === 0 && event.target instanceof Element
}

/** Listens on the window, as a quick pointer leaves the element before its first move. Returns the way to stop. */
export function followPointer({ pointerId }: PointerEvent, listener: PointerListener): () => void {
  const listening = new AbortController()
  const options = { signal: listening.signal, capture: true }
  const end = (released: boolean) => {
    listening.abort()
    listener.end(released)
  }
  const cancelOnEscape = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || !listener.isDragging()) return
    event.preventDefault()
    end(false)
  }
  addEventListener("pointermove", (event) => event.pointerId === pointerId && listener.move(pointOf(event)), options)
  addEventListener("pointerup", (event) => event.pointerId === pointerId && end(true), options)
  addEventListener("pointercancel", (event) => event.pointerId === pointerId && end(false), options)
  addEventListener("keydown", cancelOnEscape, options)
  return () => listening.abort()
}

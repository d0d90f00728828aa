/** Moving the focus within a menu or a dialog, and giving it back. */
import { ignoreHeldKeys } from "./held-keys.ts"

const FOCUSABLE = "button, input, select, textarea, summary, [href], [tabindex]"

/** What Tab reaches inside an element, in document order. */
export function tabStops(container: Element): HTMLElement[] {
  return [...container.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) =>
      element.tabIndex >= 0 &&
      !element.matches(":disabled") &&
      !element.closest("[inert]") &&
      element.checkVisibility({ visibilityProperty: true }),
  )
}

/** Focuses the neighbour of the focused element in a ring; from outside the ring, its first or last element. */
export function stepFocus(ring: readonly HTMLElement[], step: 1 | -1): void {
  const index = ring.indexOf(document.activeElement as HTMLElement)
  const next = index < 0 ? ring.at(step > 0 ? 0 : -1) : ring.at((index + step) % ring.length)
  next?.focus()
}

export function focusedElement(): HTMLElement | undefined {
  const active = document.activeElement
  return active instanceof HTMLElement && active !== document.body ? active : undefined
}

/** Focuses an element of a menu in the next frame. The result gives the focus back, unless it has moved on meanwhile. */
export function borrowFocus(menu: HTMLElement, target: () => HTMLElement | null): () => void {
  const opener = focusedElement()
  const heedHeldKeys = ignoreHeldKeys(menu)
  const frame = requestAnimationFrame(() => (target() ?? menu).focus({ preventScroll: true }))
  return () => {
    cancelAnimationFrame(frame)
    heedHeldKeys()
    const focused = focusedElement()
    if (!focused || menu.contains(focused)) opener?.focus({ preventScroll: true })
  }
}

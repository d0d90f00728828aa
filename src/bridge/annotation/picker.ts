// Lets the user point at an element of the page. The click that chooses and the Escape that cancels never reach the
// page; a document has one picker at most.
import type { AnnotationSelection } from "../records/browser.ts"
import { elementLabel, elementPath, rectFor } from "./describe.ts"
import { showOverlay } from "./overlay.ts"

/** The global scope of the isolated script, which the site's own scripts cannot see. */
const scope = globalThis as { __veltoBrowserAnnotation?: { cleanup(): void } }

/** Calls neither of the picker's callbacks. */
export const cancelBrowserAnnotationSelection = () => scope.__veltoBrowserAnnotation?.cleanup()

export const installBrowserAnnotationSelection = (
  onSelect: (selection: AnnotationSelection) => void,
  onCancel: () => void,
) => {
  cancelBrowserAnnotationSelection()
  const overlay = showOverlay()
  const listening = new AbortController()
  let active: Element | undefined

  const cleanup = () => {
    listening.abort()
    overlay.remove()
    if (scope.__veltoBrowserAnnotation?.cleanup === cleanup) delete scope.__veltoBrowserAnnotation
  }
  scope.__veltoBrowserAnnotation = { cleanup }

  const ofPage = (target: unknown) => (target instanceof Element && !overlay.owns(target) ? target : undefined)
  const targetElement = (event: MouseEvent) =>
    ofPage(event.target) ?? ofPage(document.elementFromPoint(event.clientX, event.clientY))

  const finishWith = (event: Event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
    cleanup()
  }

  const onPointerMove = (event: PointerEvent) => {
    active = targetElement(event) ?? active
    if (active) overlay.highlight(rectFor(active))
  }

  const onClick = (event: MouseEvent) => {
    const element = targetElement(event) ?? active
    if (!element) return
    finishWith(event)
    onSelect({
      url: location.href,
      title: document.title,
      elementPath: elementPath(element),
      elementLabel: elementLabel(element),
      bounds: rectFor(element),
      cursor: { x: Math.floor(event.clientX), y: Math.floor(event.clientY) },
    })
  }

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Escape") return
    finishWith(event)
    onCancel()
  }

  // On the window, so that a site's own capturing listeners on the document come too late as well.
  const options = { capture: true, signal: listening.signal }
  addEventListener("pointermove", onPointerMove, options)
  addEventListener("click", onClick, options)
  addEventListener("keydown", onKeyDown, options)
}

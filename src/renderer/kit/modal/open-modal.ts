/** What makes a `Dialog` modal: the inert page, the keys that only the topmost obeys, and the way of the focus. */
import { focusedElement, tabStops } from "../layers/focus.ts"
import { ignoreHeldKeys } from "../layers/held-keys.ts"
import { isTopmostModal, makeInertOutside, releaseInertOutside } from "./inert-outside.svelte.ts"

export interface ModalOptions {
  /** The overlay, a direct child of the body. */
  root: HTMLElement
  box: HTMLElement
  /** A selector within the box, or false for the box itself. */
  initialFocus: string | false | undefined
  busy: () => boolean
  onEscape: () => void
  onKey: (event: KeyboardEvent) => void
}

/** Where the focus goes back to for each open modal. */
const openers = new Map<HTMLElement, HTMLElement | undefined>()

/** Returns the function that closes it again. */
export function openModal(options: ModalOptions): () => void {
  const { root, box } = options
  const onKeydown = (event: KeyboardEvent) => {
    // A menu inside the dialog cancels the Escape that it took for itself.
    if (!isTopmostModal(root) || event.defaultPrevented || event.isComposing) return
    if (event.key === "Escape") {
      if (box.querySelector("select:open")) return
      event.preventDefault()
      options.onEscape()
    } else if (event.key === "Tab") {
      if (!options.busy()) wrapTab(root, event)
    } else options.onKey(event)
  }

  openers.set(root, focusedElement())
  makeInertOutside(root)
  firstFocus(options).focus({ preventScroll: true })
  const heedHeldKeys = ignoreHeldKeys(root)
  addEventListener("keydown", onKeydown)

  return () => {
    removeEventListener("keydown", onKeydown)
    heedHeldKeys()
    const opener = openers.get(root)
    openers.delete(root)
    // A dialog that this one opened outlives it, and inherits the way back.
    for (const [other, itsOpener] of openers) if (!itsOpener || root.contains(itsOpener)) openers.set(other, opener)
    const wasTopmost = isTopmostModal(root)
    releaseInertOutside(root)
    if (wasTopmost) opener?.focus({ preventScroll: true })
  }
}

function firstFocus({ box, initialFocus }: ModalOptions): HTMLElement {
  if (initialFocus === false) return box
  const wanted = initialFocus && box.querySelector<HTMLElement>(initialFocus)
  if (wanted && !wanted.matches(":disabled")) return wanted
  const stops = tabStops(box)
  return stops.find((stop) => !stop.matches("[data-dialog-cross]")) ?? stops[0] ?? box
}

/** Closes the ring at its ends. Between them the browser moves the focus, as it knows about radio groups and scroll areas. */
function wrapTab(root: HTMLElement, event: KeyboardEvent): void {
  const stops = event.shiftKey ? tabStops(root).reverse() : tabStops(root)
  const focused = focusedElement()
  const onward = event.shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING
  const hasNext =
    focused &&
    root.contains(focused) &&
    stops.some((stop) => focused.compareDocumentPosition(stop) & onward && !inOneRadioGroup(focused, stop))
  if (hasNext) return
  event.preventDefault()
  stops[0]?.focus()
}

function inOneRadioGroup(...elements: [HTMLElement, HTMLElement]): boolean {
  const [first, second] = elements.map((element) => element.matches("[type=radio]") && element.getAttribute("name"))
  return Boolean(first) && first === second
}

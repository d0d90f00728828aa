/**
 * A layer with an exit transition stays in the document for a moment after its owner has closed it, and comes back
 * when it is opened again in that moment. Focus and inertness must follow the closing, not the removal.
 */

/** Runs `enter` once the element is rendered, and what `enter` returned as soon as the element starts to leave. */
export function whilePresent(element: HTMLElement, enter: () => () => void): () => void {
  let leave: (() => void) | undefined
  let removed = false

  const sync = () => {
    // Svelte makes an element inert for the time of its exit transition.
    if (removed || element.inert) {
      leave?.()
      leave = undefined
    } else leave ??= enter()
  }
  // Entering waits for the leaving of the same render, so a dialog that a menu opens finds the focus on the menu's trigger.
  const observer = new MutationObserver(() => (element.inert ? sync() : queueMicrotask(sync)))
  observer.observe(element, { attributeFilter: ["inert"] })
  queueMicrotask(() => queueMicrotask(sync))

  return () => {
    removed = true
    observer.disconnect()
    // Moving the focus runs handlers, and they may not change state in the middle of Svelte's teardown.
    queueMicrotask(sync)
  }
}

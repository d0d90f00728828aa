/** Lets the shell's scripts, which load first, be the last to see an event. */

/** Calls `listener` after the page's own listeners, also when one of them stops the event on its way. */
export function afterPage<Name extends keyof WindowEventMap>(
  name: Name,
  listener: (event: WindowEventMap[Name]) => void,
) {
  window.addEventListener(
    name,
    (event) => {
      const done = new AbortController()
      const atEnd = (isLast: boolean) => (seen: Event) => {
        if (seen !== event || !(isLast || event.cancelBubble)) return
        done.abort()
        listener(event)
      }
      // A listener added now stands behind all that its node already has.
      for (const node of event.composedPath()) {
        node.addEventListener(name, atEnd(false), { capture: true, signal: done.signal })
        node.addEventListener(name, atEnd(node === window), { signal: done.signal })
      }
      setTimeout(() => done.abort())
    },
    { capture: true },
  )
}

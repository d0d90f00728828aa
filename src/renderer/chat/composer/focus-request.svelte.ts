/** Lets the rest of the window ask for the composer's focus by a number, and flash its border to show where it went. */
import { untrack } from "svelte"
import { hasOpenModal } from "../../kit/index.ts"

const HIGHLIGHT_MS = 800

/** Answers whether the border is highlighted now. */
export function followFocusRequests(request: () => number, wantsHighlight: () => boolean, focus: () => void) {
  let highlighted = $state(false)
  let handled = 0
  let frame = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function cancel() {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
  }

  $effect(() => {
    const number = request()
    // Behind a dialog nothing can take the focus, so the request waits until that has gone.
    if (number === 0 || number === handled || hasOpenModal()) return
    handled = number
    cancel()
    highlighted = false
    const highlight = untrack(wantsHighlight)
    frame = requestAnimationFrame(() => {
      focus()
      highlighted = highlight
      timer = setTimeout(() => (highlighted = false), HIGHLIGHT_MS)
    })
  })
  $effect(() => cancel)

  return () => highlighted
}

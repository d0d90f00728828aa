/**
 * A key that is still held when a dialog or a menu opens was meant for what it was pressed on. In the layer it goes on
 * typing, but presses nothing.
 */

/** Returns the function that ends it. */
export function ignoreHeldKeys(layer: HTMLElement): () => void {
  layer.addEventListener("keydown", ignoreRepeatedPress, true)
  return () => layer.removeEventListener("keydown", ignoreRepeatedPress, true)
}

function ignoreRepeatedPress(event: KeyboardEvent): void {
  if (!event.repeat || (event.key !== "Enter" && event.key !== " ")) return
  // In a field of one line, Enter presses the layer's button.
  const typing = event.key === " " ? ":read-write" : ":read-write:not(input)"
  if ((event.target as Element).matches(typing)) return
  event.preventDefault()
  event.stopPropagation()
}

/** The debug warnings about the positions that the kit's user gave its items. */
import { WARNING_PREFIX } from "../markers.ts"

/** Registers the item at its position, and returns the way to take that back. */
export function checkPosition(id: string, position: number, registry: Map<number, string> | undefined): () => void {
  const warn = (text: string) => console.warn(`${WARNING_PREFIX}DndDraggable "${id}": ${text}`)
  if (!Number.isInteger(position) || position < 0) warn(`invalid position ${position}. Must be a non-negative integer.`)

  let current = true
  // In a reorder every item takes another's position; the check waits until all have given up their old ones.
  queueMicrotask(() => {
    if (!current || !registry) return
    const other = registry.get(position) ?? id
    if (other !== id)
      warn(`duplicate position ${position} — already used by "${other}". Reordering will be unpredictable.`)
    registry.set(position, id)
  })
  return () => {
    current = false
    if (registry?.get(position) === id) registry.delete(position)
  }
}

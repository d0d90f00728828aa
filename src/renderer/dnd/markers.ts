/** The attributes by which the kit finds elements in the document, and the tag of its warnings. */

export const WARNING_PREFIX = "[dnd] "

export const dndSelectors = {
  handle: "[data-dnd-handle]",
  noDrag: "[data-dnd-no-drag]",
  anyContainer: "[data-dnd-drop-id]",
  scroller: "[data-dnd-scroll]",
  container: (id: string) => `[data-dnd-drop-id="${CSS.escape(id)}"]`,
  preview: (position: number) => `[data-dnd-preview-position="${position}"]`,
}

/** The wrapper of the container's own preview at that position; previews of nested containers do not count. */
export function findPreviewSlot(container: Element, position: number): HTMLElement | undefined {
  const previews = [...container.querySelectorAll(dndSelectors.preview(position))]
  return (
    previews.find((preview) => preview.closest(dndSelectors.anyContainer) === container)?.parentElement ?? undefined
  )
}

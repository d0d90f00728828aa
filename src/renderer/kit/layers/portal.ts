/** Attachments that lift a layer out of its place in the page, so that no container clips or covers it. */

export function portalToBody(element: Element): () => void {
  document.body.append(element)
  return () => element.remove()
}

/** A layer that opens from within a dialog stays in that dialog, because the app shell is inert then. */
export function portalToAppShell(element: Element): () => void {
  const host = element.closest("[data-modal]") ?? document.querySelector(".app-shell") ?? document.body
  host.append(element)
  return () => element.remove()
}

/** Keeps the page where it is: a foreign address or a new window goes to `openOutside`, which may refuse it. */

import { afterPage } from "./after-page.ts"

// `origin` would call every `data:` and `file:` address alike.
const isOwn = (url: URL) => url.protocol === location.protocol && url.host === location.host

export function guardNavigation(openOutside: (url: string) => void) {
  const divert = (url: URL | null) => {
    if (url && !isOwn(url)) openOutside(url.href)
  }

  window.open = (url) => {
    divert(URL.parse(url ?? "", location.href))
    return null
  }

  const onClick = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement)
    if (event.defaultPrevented || event.button > 1 || !link?.href || link.hasAttribute("download")) return
    const url = URL.parse(link.href)
    const wantsWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey || link.target !== ""
    if (url && isOwn(url) && !wantsWindow) return
    event.preventDefault()
    divert(url)
  }
  afterPage("click", onClick)
  afterPage("auxclick", onClick)

  // In `tab` mode the browser may be one without this interface.
  window.navigation?.addEventListener("navigate", (event) => {
    const url = new URL(event.destination.url)
    if (event.downloadRequest !== null || isOwn(url)) return
    event.preventDefault()
    divert(url)
  })
}

// Web links in a transcript open in the app's own browser. Any other click is left to its default.
import { normalizeHttpUrl } from "../../../bridge/http-url.ts"

export function interceptLink(event: MouseEvent, openLink: (url: string) => void) {
  const modified = event.ctrlKey || event.metaKey || event.shiftKey || event.altKey
  if (event.defaultPrevented || event.button !== 0 || modified || !(event.target instanceof Element)) return
  const url = normalizeHttpUrl(event.target.closest("a[href]")?.getAttribute("href") ?? "")
  if (!url) return
  event.preventDefault()
  openLink(url)
}

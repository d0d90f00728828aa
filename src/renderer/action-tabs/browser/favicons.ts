// Asks a page for its icons. The answer is the site's, so nothing about it is taken on trust.
import type { EmbeddedView } from "../../../bridge/shell-messages.ts"

const SCRIPT = `({
  url: location.href,
  favicons: [...document.querySelectorAll("link[rel~=icon i]")]
    .map((link) => link.href)
    .filter(Boolean)
    .concat(/^https?:$/.test(location.protocol) ? location.origin + "/favicon.ico" : []),
})`

/** None when the page cannot be asked, or has gone on to another address meanwhile. */
export async function collectFavicons(view: EmbeddedView): Promise<string[]> {
  const { url, favicons } = Object(await view.evaluate(SCRIPT).catch(() => undefined))
  return url === view.url() && Array.isArray(favicons) ? favicons.filter((icon) => typeof icon === "string") : []
}

/** Which file of the page's build a request may have. */

import path from "node:path"
import { rendererHost, rendererProtocol } from "../url-rules.ts"

/** The path as it was written. A parsed URL has already resolved the dot segments that must be refused. */
function rawPathname(url: string): string {
  const start = url.indexOf("/", url.indexOf("://") + 3)
  return start === -1 ? "/" : url.slice(start).split(/[?#]/, 1)[0]!
}

/** Nothing for a malformed escape. */
function percentDecoded(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    return undefined
  }
}

export function rendererFilePath(root: string, requestUrl: string): string | undefined {
  const url = URL.parse(requestUrl)
  if (url?.protocol !== `${rendererProtocol}:` || url.host !== rendererHost) return undefined
  const raw = rawPathname(requestUrl)
  if (/%2f|%5c/i.test(raw)) return undefined
  const decoded = percentDecoded(raw)
  if (decoded === undefined || decoded.includes("\0") || decoded.split("/").includes("..")) return undefined
  const file = path.resolve(root, `.${decoded}`)
  const relative = path.relative(root, file)
  return relative.startsWith("..") || path.isAbsolute(relative) ? undefined : file
}

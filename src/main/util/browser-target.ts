// Reads what the in-app browser is asked to open, by a tool's metadata or by the page.
import { isPlainObject } from "@zodezidez/core/util/merge"
import { normalizeHttpUrl } from "../../bridge/http-url.ts"
import type { BrowserTarget } from "../../bridge/records/chat.ts"

export const normalizeBrowserUrl = normalizeHttpUrl

/**
 * Only what comes before the first "?" or "#" counts: "a/index.HTML?x=1" passes,
 * "view?file=a.html" does not.
 */
export const isHtmlPath = (path: string) => /\.html?$/i.test(path.split(/[?#]/, 1)[0]!)

/**
 * The result is built from the checked fields alone, so whatever else the value carries is
 * dropped.
 */
export function parseBrowserTarget(value: unknown): BrowserTarget | undefined {
  if (!isPlainObject(value)) return undefined
  const { kind, source, filePath } = value
  if (kind === "project") return { kind }
  // "manual" and "verified" pass only here, as "detected" does only for a static file.
  if (kind === "url" && (source === "agent" || source === "manual" || source === "verified")) {
    const url = typeof value.url === "string" && normalizeBrowserUrl(value.url)
    return url ? { kind, url, source } : undefined
  }
  if (kind === "static-file" && (source === "agent" || source === "detected")) {
    return typeof filePath === "string" && isHtmlPath(filePath) ? { kind, filePath, source } : undefined
  }
  return undefined
}

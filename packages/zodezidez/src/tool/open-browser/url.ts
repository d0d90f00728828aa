// The addresses that the embedded browser may be asked to open: their one form, and the record that the desktop reads.
import { fileURLToPath } from "node:url"

export type BrowserTarget =
  | { readonly kind: "project" }
  | { readonly kind: "url"; readonly url: string; readonly source: "verified" | "agent" }
  | { readonly kind: "static-file"; readonly filePath: string; readonly source: "agent" }

export const isLoopbackHost = (host: string) => /^(localhost|::1|\[::1\]|127(\.\d{1,3}){3})$/i.test(host)

export const isPrivateIPv4 = (host: string) => {
  if (!/^\d{1,3}(\.\d{1,3}){3}$/.test(host)) return false
  const parts = host.split(".").map(Number)
  const [first, second = 0] = parts
  if (parts.some((part) => part > 255)) return false
  return first === 10 || (first === 172 && second >= 16 && second <= 31) || (first === 192 && second === 168)
}

/** Servers nearby seldom have a certificate. */
const withScheme = (text: string) => {
  if (/^[a-z][a-z0-9+.-]*:\/\//i.test(text)) return text
  const host = URL.parse(`http://${text}`)?.hostname ?? ""
  return `${isLoopbackHost(host) || isPrivateIPv4(host) ? "http" : "https"}://${text}`
}

/** Throws for what can't be opened. */
export const normalizeUrl = (text: string) => {
  if (!text.trim()) throw new Error("URL is required")
  const { protocol, pathname, href } = new URL(withScheme(text.trim()))
  if (!["http:", "https:", "file:"].includes(protocol)) throw new Error("URL must use http, https, or file")
  if (protocol === "file:" && !/\.html?$/i.test(pathname)) throw new Error("File URL must point to an HTML file")
  return href
}

const localPath = (url: URL) => {
  try {
    return fileURLToPath(url)
  } catch {
    return decodeURIComponent(url.pathname)
  }
}

/** A loopback address must have passed `validateBrowserUrl`. */
export const browserTargetFromUrl = (url: string): BrowserTarget => {
  const parsed = new URL(url)
  if (parsed.protocol === "file:") return { kind: "static-file", filePath: localPath(parsed), source: "agent" }
  return { kind: "url", url, source: isLoopbackHost(parsed.hostname) ? "verified" : "agent" }
}

// The content security policy of the web UI. It admits the page's inline theme script by its hash, and no other.
import { createHash } from "node:crypto"

const policy = (hash?: string) =>
  [
    "default-src 'self'",
    `script-src 'self' 'wasm-unsafe-eval'${hash ? ` 'sha256-${hash}'` : ""}`,
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: https: blob:",
    "font-src 'self' data:",
    "media-src 'self' data:",
    "connect-src * data: blob:",
  ].join("; ")

export const DEFAULT_POLICY = policy()

const isThemeScript = (tag: string) => /\sid=(["'])qz-theme-preload-script\1/i.test(tag) && !/\bsrc\s*=/i.test(tag)

export const cspForHtml = (html: string) => {
  const tag = html.matchAll(/<script\b[^>]*>/gi).find(([text]) => isThemeScript(text))
  if (!tag) return DEFAULT_POLICY
  const rest = html.slice(tag.index + tag[0].length)
  const end = rest.search(/<\/script>/i)
  return end === -1 ? DEFAULT_POLICY : policy(createHash("sha256").update(rest.slice(0, end)).digest("base64"))
}

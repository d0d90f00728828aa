/** Decides where a link in markdown may point. The text comes from a model or a file, and is not trusted. */

const SCHEMES = ["http:", "https:", "mailto:"]

export function safeMarkdownHref(target: string): string {
  if (target.startsWith("/") || target.startsWith("#")) return target
  // Without a base address: in a browser tab a bare file name would otherwise pass as an http link.
  return SCHEMES.includes(URL.parse(target)?.protocol ?? "") ? target : "#"
}

// From what the user types, or a page reports, to an address that the browser may load. Empty means "no address".

const SEARCH = "https://www.google.com/search?q="
const SCHEME = /^[a-z][a-z\d+.-]*:\/\//i
const FILE_SCHEME = /^file:[\\/]/i
// The URL parser has refused numbers above 255 before this is asked.
const LOCAL_HOST = /^(localhost|\[::1\]|(127\.\d+|10\.\d+|172\.(1[6-9]|2\d|3[01])|192\.168)\.\d+\.\d+)$/

const namesLocalHost = (text: string) => LOCAL_HOST.test(URL.parse(`http://${text}`)?.hostname ?? "")

function serialised(text: string, protocols: readonly string[]) {
  const url = URL.parse(text)
  return url && protocols.includes(url.protocol) ? url.href : ""
}

/** As http or https. Without a scheme, only this machine and its network are reached over plain http. */
export function normalizeAddress(address: string) {
  const text = address.trim()
  const scheme = SCHEME.test(text) ? "" : namesLocalHost(text) ? "http://" : "https://"
  return serialised(scheme + text, ["http:", "https:"])
}

/** A page is a site or a local file. */
export const acceptPageUrl = (url: string) => serialised(url.trim(), ["http:", "https:", "file:"])

/** What is no address becomes a web search. A `file:` address never does: its path must stay on this machine. */
export function typedAddressUrl(typed: string) {
  const text = typed.trim()
  if (!text) return ""
  if (FILE_SCHEME.test(text)) return acceptPageUrl(text)
  const looksLikeAddress = !/\s/.test(text) && (SCHEME.test(text) || namesLocalHost(text) || text.includes("."))
  return (looksLikeAddress && normalizeAddress(text)) || SEARCH + encodeURIComponent(text.toWellFormed())
}

/** What stands for the address while the field is not edited. */
export function addressLabel(url: string) {
  const parsed = URL.parse(url)
  return parsed?.host || (parsed?.protocol === "file:" ? "Локальный файл" : url)
}

/** Fetches an outside picture for the page, whose content policy lets it load none itself. */

const MAX_PICTURE_BYTES = 2 * 1024 * 1024
const TIME_LIMIT_MS = 10_000
// Any site may name the address, as its icon. Unmarked, a server on this machine would take the request for the user's.
const HEADERS = { accept: "image/*", "sec-fetch-site": "cross-site" }

/** A `data:` address. Nothing for whatever is no picture, too large, too slow or not there: the page draws a stand-in. */
export async function fetchPicture(address: string): Promise<string | undefined> {
  const url = URL.parse(address)
  if (url?.protocol !== "https:" && url?.protocol !== "http:") return undefined
  const finished = new AbortController()
  try {
    const signal = AbortSignal.any([finished.signal, AbortSignal.timeout(TIME_LIMIT_MS)])
    const response = await fetch(url, { signal, headers: HEADERS })
    const type = /^image\/[\w.+-]+/i.exec(response.headers.get("content-type") ?? "")?.[0]
    if (!response.ok || !response.body || !type) return undefined
    const chunks: Uint8Array[] = []
    let size = 0
    for await (const chunk of response.body) {
      size += chunk.length
      if (size > MAX_PICTURE_BYTES) return undefined
      chunks.push(chunk)
    }
    return size > 0 ? `data:${type.toLowerCase()};base64,${Buffer.concat(chunks).toString("base64")}` : undefined
  } catch {
    return undefined
  } finally {
    finished.abort()
  }
}

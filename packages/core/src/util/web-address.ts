// Tells the addresses that may be fetched or opened in a browser from paths, from other schemes and from the sentences
// that they stand in.

export const isWebAddress = (address: string | URL) => ["http:", "https:"].includes(URL.parse(address)?.protocol ?? "")

/** A sign that no address has, such as a quote or the edge of a box, or the next address of a list without blanks. */
const BEHIND_ADDRESS = /[\\{|}]|[^\p{ASCII}\p{L}\p{M}\p{N}]|[,;]https?:/iu

/** An address cut out of a text, without the full stop, comma or closing bracket of the sentence around it. */
export function withoutSentenceEnd(found: string) {
  const [address = ""] = found.split(BEHIND_ADDRESS, 1)
  let open = 0
  let end = 0
  for (; end < address.length; end++) {
    if ("([".includes(address.charAt(end))) open++
    if (")]".includes(address.charAt(end)) && --open < 0) break
  }
  while (/[.,;:!?*]/.test(address.charAt(end - 1))) end--
  return address.slice(0, end)
}

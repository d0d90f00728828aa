// Finds what may be a key typed straight into a server's address or command, so that it is not carried from the user's
// own file into a project's, which others read. In doubt a text counts as a key.
import { withoutReferences } from "../references.ts"

const PLAIN_WORD = /^(?:[A-Z]?[a-z]{1,20}\d{0,2}|[A-Z]{1,12}|.{1,5})$/

/** Whatever stands here may be a key, however plain it looks: after a telling name, in a query, before a host. */
const KEY_PLACES = [
  /(?:key|token|secret|pass(?:word|wd)?|pwd|auth(?:orization)?|bearer)[\s=:"']+(?!bearer\b)([^\s=:"'&{}]+)/gi,
  /[?&][^\s=&]*=([^\s&{}]+)/g,
  /\/\/[^\s/@:]*:([^\s/@{}]+)@/g,
  /https?:\/\/([^\s/@:{}]+)@/gi,
]

function possibleKeys(addressOrCommand: unknown): string[] {
  const text = withoutReferences([addressOrCommand].flat().join(" "))
  const oddWords = text.split(/[^a-zA-Z0-9]+/).filter((word) => word && !PLAIN_WORD.test(word))
  return [...oddWords, ...KEY_PLACES.flatMap((place) => [...text.matchAll(place)].map(([, key]) => key!))]
}

/** Whether an address or command, edited or not, still holds a possible key of the one that it was made from. */
export function carriesKey(original: unknown, copy: unknown) {
  const keys = possibleKeys(original)
  return possibleKeys(copy).some((key) => keys.includes(key))
}

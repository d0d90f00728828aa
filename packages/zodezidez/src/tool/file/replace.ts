// Replaces a piece of a text that the model gives more or less as it reads. The strictest reading that names one place
// wins; where the text could stand for several places, or for much more than was given, nothing is replaced. Of a piece
// that reads differently in the file, only what the model changes is written.
import { layOver } from "@zodezidez/core/patch/lay-over"
import { type Source, withPlainBreaks } from "@zodezidez/core/patch/line-breaks"
import { escapeRegExp } from "@zodezidez/core/util/escape-regexp"
import { countLines } from "../../util/count-lines.ts"
import { respellEscapes } from "./escapes.ts"
import { replacers } from "./replacers.ts"

export class ReplaceError extends Error {
  readonly _tag = "ReplaceError"
}

export const IDENTICAL = "No changes to apply: oldString and newString are identical."
export const EMPTY =
  "oldString cannot be empty when editing an existing file. Provide the exact text to replace, or use write for an intentional full-file replacement."
const NOT_FOUND =
  "Could not find oldString in the file. It must match exactly, including whitespace, indentation, and line endings."
const AMBIGUOUS = "Found multiple matches for oldString. Provide more surrounding context to make the match unique."
const DISPROPORTIONATE =
  "Refusing replacement because the matched span is much larger than oldString. Re-read the file and provide the full exact oldString for the intended replacement."

export const isDisproportionateMatch = (candidate: string, oldString: string) => {
  const [found, given] = [countLines(candidate), countLines(oldString)]
  if (found >= Math.max(given + 3, given * 2)) return true
  if (given === 1) return false
  const length = oldString.trim().length
  return candidate.trim().length > Math.max(length + 500, length * 4)
}

const WORD = String.raw`[\p{L}\p{M}\p{N}_$]`
const endsWord = new RegExp(`${WORD}[.,:'’/\\\\-]?$`, "u")
const startsWord = new RegExp(`^[.,:'’/\\\\-]?${WORD}`, "u")

/** Whether a place lies within a word. A number's point and a name's dash are part of it. */
const isInWord = (text: string, at: number) =>
  endsWord.test(text.slice(Math.max(0, at - 3), at)) && startsWord.test(text.slice(at, at + 3))

/** Whether a place lies between two signs, such as brackets. */
const isAmongSigns = (text: string, at: number) =>
  /^[^\s\p{L}\p{M}\p{N}_$]{2}$/u.test(text.slice(Math.max(0, at - 1), at + 1))

interface Place {
  readonly start: number
  readonly end: number
}

/**
 * Where the candidates of one matcher stand. Only the very text that was given may begin or end within a word, or within
 * brackets where it has blanks: a line's lone bracket is not the last one of another line.
 */
const placesOf = (text: string, candidates: Iterable<string>, given: string) => {
  const isCut = (at: number, blank: RegExp) => isInWord(text, at) || (blank.test(given) && isAmongSigns(text, at))
  const places: Array<Place> = []
  for (const candidate of new Set(candidates)) {
    if (candidate === "") continue
    for (let start = text.indexOf(candidate); start >= 0; start = text.indexOf(candidate, start + 1)) {
      const end = start + candidate.length
      if (candidate === given || !(isCut(start, /^\s/) || isCut(end, /\s$/))) places.push({ start, end })
    }
  }
  // A place within another is the same one.
  let last = 0
  return places
    .toSorted((a, b) => a.start - b.start || b.end - a.end)
    .filter(({ end }) => {
      const isOther = end > last
      last = Math.max(last, end)
      return isOther
    })
}

/** Whether the words of the old text also stand elsewhere. A looser reading may have found only some of them. */
const isLeftOver = (text: string, places: ReadonlyArray<Place>, old: string) => {
  const words = old.trim().split(/\s+/).map(escapeRegExp).join("\\s+")
  const other = new RegExp(`(?<!${WORD})${words}(?!${WORD})`, "u")
  const edges = [0, ...places.flatMap(({ start, end }) => [start, end]), text.length]
  return edges.some((edge, index) => index % 2 === 0 && other.test(text.slice(edge, edges[index + 1])))
}

interface Rewritten {
  readonly start: number
  readonly end: number
  readonly text: string
}

/** What stands in place of the text from one place to another. A looser match goes with the blanks around it. */
const rewrite = (source: Source, start: number, end: number, old: string, next: string): Rewritten => {
  const { text, inPlaceOf } = source
  const respelled = respellEscapes(next, old, text.slice(start, end))
  if (respelled === undefined) {
    const lineStart = start === 0 ? 0 : text.lastIndexOf("\n", start - 1) + 1
    const nextBreak = text.indexOf("\n", end)
    if (!text.slice(lineStart, start).trim()) start = lineStart
    if (!text.slice(end, nextBreak < 0 ? undefined : nextBreak).trim()) end = nextBreak < 0 ? text.length : nextBreak
    const takesBreak = end === nextBreak && old.endsWith("\n") && (next === "" || next.endsWith("\n"))
    if (takesBreak) end++
  } else start = source.startOf(text.slice(start, end), start, next)
  const found = text.slice(start, end).split("\n")
  const before = respelled === undefined ? old.split("\n") : found
  return { start, end, text: inPlaceOf(start, end, layOver(found, before, (respelled ?? next).split("\n"))) }
}

/** The content with the new text in place of the old one. Throws an error with advice for the model. */
export const replace = (content: string, oldString: string, newString: string, replaceAll = false) => {
  const source = withPlainBreaks(content)
  const { text } = source
  const [old, next] = [oldString, newString].map((each) => each.replaceAll("\r\n", "\n")) as [string, string]
  if (old === next) throw new ReplaceError(IDENTICAL)
  if (old === "") throw new ReplaceError(EMPTY)
  // A looser reading may fit only one of the two places, but it is no more the one that was meant.
  if (!replaceAll && text.indexOf(old) !== text.lastIndexOf(old)) throw new ReplaceError(AMBIGUOUS)
  let isThere = false
  for (const replacer of replacers) {
    const places = placesOf(text, replacer(text, old), old)
    if (places.length === 0) continue
    if (replaceAll && !text.includes(old) && isLeftOver(text, places, old)) continue
    isThere = true
    if (places.some(({ start, end }) => isDisproportionateMatch(text.slice(start, end), old))) {
      throw new ReplaceError(DISPROPORTIONATE)
    }
    // A stricter sense of the blanks may still tell them apart.
    if (places.length > 1 && !replaceAll) continue
    let [result, position] = ["", 0]
    for (const { start, end } of places) {
      if (start < position) continue
      const changed = rewrite(source, start, end, old, next)
      result += source.slice(position, changed.start) + changed.text
      position = changed.end
    }
    return result + source.slice(position)
  }
  throw new ReplaceError(isThere ? AMBIGUOUS : NOT_FOUND)
}

// The model seldom repeats a piece of a file exactly. Each matcher here knows one way in which it goes wrong, and
// proposes the spans of the file that the old text may stand for, as they really read.
import { escapeRegExp } from "@zodezidez/core/util/escape-regexp"
import { distance } from "fastest-levenshtein"
import { countLines } from "../../util/count-lines.ts"
import { unescape } from "./escapes.ts"

export type Replacer = (content: string, find: string) => Iterable<string>

/** How alike the lines between two matching outer lines have to be. */
export const SINGLE_CANDIDATE_SIMILARITY_THRESHOLD = 0.65
export const MULTIPLE_CANDIDATES_SIMILARITY_THRESHOLD = 0.65

const trim = (text: string) => text.trim()

/** The lines of a content, and the text from one line to another without the line break after it. */
const pageOf = (content: string) => {
  const lines = content.split("\n")
  const starts = [0]
  for (const line of lines) starts.push(starts.at(-1)! + line.length + 1)
  return { lines, block: (first: number, last: number) => content.slice(starts[first], starts[last + 1]! - 1) }
}

type Page = ReturnType<typeof pageOf>

/** Every block of so many lines that is accepted. `first` is the number of its first line. */
function* windows({ lines, block }: Page, length: number, accept: (text: () => string, first: number) => boolean) {
  for (let first = 0; first + length <= lines.length; first++) {
    const text = () => block(first, first + length - 1)
    if (accept(text, first)) yield text()
  }
}

/** The lines of an old text; a line break at its end begins no further line. */
const linesOf = (find: string) => {
  const lines = find.split("\n")
  return lines.at(-1) === "" ? lines.slice(0, -1) : lines
}

/**
 * From every line that equals the first wanted one to that which equals the last: where it should stand, or else the next
 * one, with a line between at least.
 */
function* anchored(lines: ReadonlyArray<string>, wanted: ReadonlyArray<string>) {
  const lastAnchor = wanted.at(-1)
  let next = 0
  for (const [first, line] of lines.entries()) {
    if (line !== wanted[0]) continue
    const expected = first + wanted.length - 1
    next = Math.max(next, first + 2)
    while (next < lines.length && lines[next] !== lastAnchor) next++
    if (next >= lines.length) return
    yield { first, last: lines[expected] === lastAnchor ? expected : next }
  }
}

export const SimpleReplacer: Replacer = (_content, find) => [find]

export const LineTrimmedReplacer: Replacer = function* (content, find) {
  const page = pageOf(content)
  const lines = page.lines.map(trim)
  const wanted = linesOf(find).map(trim)
  yield* windows(page, wanted.length, (_text, first) => wanted.every((line, index) => lines[first + index] === line))
}

/** The distance of longer lines, as minified files have them, would take minutes. */
const MAX_COMPARED_LENGTH = 2000

const likeness = (a: string, b: string) => {
  if (a === b) return 1
  const length = Math.max(a.length, b.length)
  return length > MAX_COMPARED_LENGTH ? 0 : 1 - distance(a, b) / length
}

/** 1 when the lines between the anchors are the same, 0 when they have nothing in common. */
const similarity = (found: ReadonlyArray<string>, wanted: ReadonlyArray<string>) => {
  const compared = Math.min(found.length, wanted.length) - 2
  if (compared <= 0) return 1
  let sum = 0
  for (let index = 1; index <= compared; index++) {
    const [a, b] = [found[index]!, wanted[index]!]
    if (a || b) sum += likeness(a, b)
  }
  return sum / compared
}

/**
 * Tells whether more lines of an old text stand at a place than anywhere else in the file. Alike pieces, such as comments
 * of one form, differ in a line or two, and so does the piece that was meant once the user has changed it.
 */
const standsOutAmong = (lines: ReadonlyArray<string>, wanted: ReadonlyArray<string>) => {
  const numbers = Map.groupBy(wanted.keys(), (number) => wanted[number]!)
  /** How many, by the number of the line at which the old text would begin. */
  const equal = new Map<number, number>()
  for (const [index, line] of lines.entries()) {
    for (const number of (line && numbers.get(line)) || []) {
      equal.set(index - number, (equal.get(index - number) ?? 0) + 1)
    }
  }
  const ranked = [...equal].toSorted(([, a], [, b]) => b - a)
  return ({ first, last }: { readonly first: number; readonly last: number }) => {
    // Where a line is missing, those behind it speak for another beginning.
    const own = new Set([first, last + 1 - wanted.length])
    const count = [...own].reduce((sum, start) => sum + (equal.get(start) ?? 0), 0)
    const [, rival = 0] = ranked.find(([start]) => Math.abs(start - first) > 1 && !own.has(start)) ?? []
    return rival < count
  }
}

const countText = (lines: ReadonlyArray<string>) => lines.filter(Boolean).length

export const BlockAnchorReplacer: Replacer = function* (content, find) {
  if (countLines(find) < 3) return
  const page = pageOf(content)
  const lines = page.lines.map(trim)
  const wanted = linesOf(find).map(trim)
  const tolerance = Math.max(1, Math.floor(wanted.length * 0.25))
  const limit = countText(wanted)

  let count = 0
  let best = { first: 0, last: 0, similarity: -1 }
  for (const { first, last } of anchored(lines, wanted)) {
    if (Math.abs(last - first + 1 - wanted.length) > tolerance) continue
    const found = lines.slice(first, last + 1)
    // Lines that the old text doesn't have speak for another place.
    if (countText(found) > limit) continue
    count++
    const candidate = { first, last, similarity: similarity(found, wanted) }
    if (candidate.similarity > best.similarity) best = candidate
  }
  const threshold = count > 1 ? MULTIPLE_CANDIDATES_SIMILARITY_THRESHOLD : SINGLE_CANDIDATE_SIMILARITY_THRESHOLD
  if (best.similarity >= threshold && standsOutAmong(lines, wanted)(best)) yield page.block(best.first, best.last)
}

const normalise = (text: string) => text.replace(/\s+/g, " ").trim()

export const WhitespaceNormalizedReplacer: Replacer = function* (content, find) {
  const page = pageOf(content)
  const lines = page.lines.map(normalise)
  const wanted = normalise(find)
  const words = new RegExp(find.trim().split(/\s+/).map(escapeRegExp).join("\\s+"))
  for (const [index, line] of lines.entries()) {
    if (line === wanted) yield page.block(index, index)
    else if (line.includes(wanted)) yield* words.exec(page.lines[index]!)?.slice(0, 1) ?? []
  }
  const length = countLines(find)
  if (length === 1) return
  yield* windows(page, length, (text, first) => wanted.startsWith(lines[first]!) && normalise(text()) === wanted)
}

/** Moves a text to the left until one of its lines begins there. */
const dedent = (text: string) => {
  const lines = text.split("\n")
  const indents = lines.filter(trim).map((line) => line.length - line.trimStart().length)
  const indent = indents.reduce((least, each) => Math.min(least, each), Number.POSITIVE_INFINITY)
  return lines.map((line) => (line.trim() ? line.slice(indent) : line)).join("\n")
}

export const IndentationFlexibleReplacer: Replacer = function* (content, find) {
  const page = pageOf(content)
  const wanted = dedent(find)
  const opening = find.split("\n", 1)[0]!.trim()
  yield* windows(
    page,
    countLines(find),
    (text, first) => page.lines[first]!.trim() === opening && dedent(text()) === wanted,
  )
}

export const EscapeNormalizedReplacer: Replacer = function* (content, find) {
  const wanted = unescape(find)
  if (content.includes(wanted)) yield wanted
  const page = pageOf(content)
  const length = countLines(wanted)
  const mayBegin = (line: string) => length === 1 || wanted.startsWith(unescape(`${line}\n`))
  yield* windows(page, length, (text, first) => mayBegin(page.lines[first]!) && unescape(text()) === wanted)
}

export const TrimmedBoundaryReplacer: Replacer = function* (content, find) {
  const wanted = find.trim()
  if (wanted === find || !content.includes(wanted)) return
  yield wanted
  yield* windows(pageOf(content), countLines(find), (text) => text().trim() === wanted)
}

export const ContextAwareReplacer: Replacer = function* (content, find) {
  if (countLines(find) < 3) return
  const page = pageOf(content)
  const lines = page.lines.map(trim)
  const wanted = linesOf(find).map(trim)
  let standsOut: ReturnType<typeof standsOutAmong> | undefined
  for (const { first, last } of anchored(lines, wanted)) {
    if (last - first + 1 !== wanted.length) continue
    const pairs = wanted.slice(1, -1).map((line, index) => [line, lines[first + 1 + index]!] as const)
    const counted = pairs.filter(([a, b]) => a || b)
    const equal = counted.filter(([a, b]) => a === b)
    if (equal.length < counted.length / 2) continue
    standsOut ??= standsOutAmong(lines, wanted)
    if (standsOut({ first, last })) yield page.block(first, last)
  }
}

export const MultiOccurrenceReplacer: Replacer = function* (content, find) {
  if (!find) return
  for (let at = content.indexOf(find); at >= 0; at = content.indexOf(find, at + find.length)) yield find
}

/** From the strictest to the most tolerant. */
export const replacers: ReadonlyArray<Replacer> = [
  SimpleReplacer,
  LineTrimmedReplacer,
  BlockAnchorReplacer,
  WhitespaceNormalizedReplacer,
  IndentationFlexibleReplacer,
  EscapeNormalizedReplacer,
  TrimmedBoundaryReplacer,
  ContextAwareReplacer,
  MultiOccurrenceReplacer,
]

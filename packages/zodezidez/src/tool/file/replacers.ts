// The model seldom repeats a piece of a file exactly. Each matcher here knows one way in which it goes wrong, and
// proposes the spans of the file that the old text may stand for, as they really read.
import { escapeRegExp } from "@zodezidez/core/util/escape-regexp"
import { distance } from "fastest-levenshtein"
import { countLines } from "../../util/count-lines.ts"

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
  const block = (first: number, last: number) => {
    const isLast = last === lines.length - 1
    const end = starts[last + 1]! - 1
    return content.slice(starts[first], !isLast && lines[last]!.endsWith("\r") ? end - 1 : end)
  }
  return { lines, block }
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

/** From every line that equals the first anchor to the next that equals the last one, with a line between at least. */
function* anchored(lines: ReadonlyArray<string>, firstAnchor: string, lastAnchor: string) {
  let last = 0
  for (const [first, line] of lines.entries()) {
    if (line !== firstAnchor) continue
    last = Math.max(last, first + 2)
    while (last < lines.length && lines[last] !== lastAnchor) last++
    if (last >= lines.length) return
    yield { first, last }
  }
}

export const SimpleReplacer: Replacer = (_content, find) => [find]

export const LineTrimmedReplacer: Replacer = function* (content, find) {
  const page = pageOf(content)
  const lines = page.lines.map(trim)
  const wanted = linesOf(find).map(trim)
  yield* windows(page, wanted.length, (_text, first) => wanted.every((line, index) => lines[first + index] === line))
}

/** 1 when the lines between the anchors are the same, 0 when they have nothing in common. */
const similarity = (found: ReadonlyArray<string>, wanted: ReadonlyArray<string>) => {
  const compared = Math.min(found.length, wanted.length) - 2
  if (compared <= 0) return 1
  let sum = 0
  for (let index = 1; index <= compared; index++) {
    const [a, b] = [found[index]!, wanted[index]!]
    if (a || b) sum += 1 - distance(a, b) / Math.max(a.length, b.length)
  }
  return sum / compared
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
  let best = { text: "", similarity: -1 }
  for (const { first, last } of anchored(lines, wanted[0]!, wanted.at(-1)!)) {
    if (Math.abs(last - first + 1 - wanted.length) > tolerance) continue
    const found = lines.slice(first, last + 1)
    // A line that the old text doesn't have would vanish without anybody having asked for it.
    if (countText(found) > limit) continue
    count++
    const candidate = { text: page.block(first, last), similarity: similarity(found, wanted) }
    if (candidate.similarity > best.similarity) best = candidate
  }
  const threshold = count > 1 ? MULTIPLE_CANDIDATES_SIMILARITY_THRESHOLD : SINGLE_CANDIDATE_SIMILARITY_THRESHOLD
  if (best.similarity >= threshold) yield best.text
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

const escapes: Readonly<Record<string, string>> = { n: "\n", t: "\t", r: "\r" }
const unescape = (text: string) => text.replace(/\\([ntr'"`\\\n$])/g, (_, character) => escapes[character] ?? character)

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
  for (const { first, last } of anchored(lines, wanted[0]!, wanted.at(-1)!)) {
    if (last - first + 1 !== wanted.length) continue
    const pairs = wanted.slice(1, -1).map((line, index) => [line, lines[first + 1 + index]!] as const)
    const counted = pairs.filter(([a, b]) => a || b)
    const equal = counted.filter(([a, b]) => a === b)
    if (equal.length >= counted.length / 2) yield page.block(first, last)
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

// Lays a model's change over the lines as the file has them. A model repeats lines from memory, with slips in blanks and
// punctuation, and the user may have saved others since. So what counts of its text is the difference between its old and
// its new lines: whatever it left alone stays as it is in the file.

import { type Piece, pieces } from "./pieces.ts"

export interface Laid {
  readonly text: string
  /** The line of the file that this one is or replaces, by its number among those given. */
  readonly from?: number | undefined
}

/** Where the lines that a model changes say something else in the file, nobody can tell what was meant. */
class ChangedLinesError extends Error {
  constructor(expected: ReadonlyArray<string>, found: ReadonlyArray<string>) {
    const quote = (lines: ReadonlyArray<string>) => `\n${lines.join("\n")}\n`
    super(
      `The lines that you change read differently in the file now. You expected:${quote(expected)}The file has:${quote(found)}Read the file again, then repeat your change.`,
    )
  }
}

const punctuation: Readonly<Record<string, string>> = {
  ...Object.fromEntries([..."\u2018\u2019\u201A\u201B"].map((quote) => [quote, "'"])),
  ...Object.fromEntries([..."\u201C\u201D\u201E\u201F"].map((quote) => [quote, '"'])),
  ...Object.fromEntries([..."\u2010\u2011\u2012\u2013\u2014\u2015"].map((dash) => [dash, "-"])),
  "\u2026": "...",
  "\u00A0": " ",
}

/** The text with the quotes, dashes and blanks of a keyboard. */
export const plainPunctuation = (text: string) =>
  text.replace(/[\u2018-\u201F\u2010-\u2015\u2026\u00A0]/g, (character) => punctuation[character]!)

interface Word {
  /** The blanks before it. */
  readonly space: string
  readonly text: string
}

const wordsOf = (line: string): ReadonlyArray<Word> =>
  Array.from(line.matchAll(/(\s*)(\.{3}|[\p{L}\p{M}\p{N}_]+|\S)/gu), ([, space = "", text = ""]) => ({ space, text }))

/** What lines say, however they are spaced and broken. */
const meaningOf = (...lines: ReadonlyArray<string>) =>
  lines.flatMap((line) => wordsOf(line).map(({ text }) => plainPunctuation(text))).join("\0")

const indentOf = (line: string) => line.slice(0, line.length - line.trimStart().length)

/** A line and its place in the file, with the model's version of it. */
interface Known {
  readonly at: number
  readonly old: string
  readonly found: string
}

/** Indents a new line as the file does, going by how the model indents the lines around it. */
const indenter = (known: ReadonlyArray<Known>, next: ReadonlyArray<string>) => {
  // A model often begins its old text with the first word, and not with the blanks before it.
  const pairs = known.flatMap(({ at, old, found }) =>
    old.trim() && (at > 0 || indentOf(old) || known.length === 1)
      ? [{ at, old: indentOf(old), found: indentOf(found) }]
      : [],
  )
  if (pairs.every(({ old, found }) => old === found)) return (line: string) => line
  const sorted = pairs.toSorted((a, b) => a.old.length - b.old.length)
  const [least, most] = [sorted[0]!, sorted.at(-1)!]
  const deepest = pairs.reduce((a, b) => (b.found.length > a.found.length ? b : a)).found
  const blank = deepest.at(-1) ?? " "

  /** How many blanks of the file one blank of the model stands for. */
  const scale = () => {
    const [given, has] = [most.old.length - least.old.length, most.found.length - least.found.length]
    if (given > 0 && has > 0) return has / given
    if (blank !== "\t") return 1
    const steps = next.map((line) => indentOf(line)).filter((indent) => indent !== "" && !indent.includes("\t"))
    const step = least.old && !least.old.includes("\t") ? least.old.length / (least.found.length || 1) : undefined
    return steps.length > 0 ? 1 / (step ?? Math.min(...steps.map((indent) => indent.length))) : 1
  }

  return (line: string, at: number) => {
    const indent = indentOf(line)
    const alike = pairs.filter(({ old }) => old === indent)
    const nearest = alike.toSorted((a, b) => Math.abs(a.at - at) - Math.abs(b.at - at))[0]
    if (nearest) return nearest.found + line.trimStart()
    const length = Math.max(0, least.found.length + Math.round((indent.length - least.old.length) * scale()))
    return deepest.slice(0, length).padEnd(length, blank) + line.trimStart()
  }
}

/** The new line, with all that it shares with the old one as the file spells it. */
const respell = (next: string, old: string, found: string) => {
  const [written, before, own] = [next, old, found].map(wordsOf) as [Word[], Word[], Word[]]
  const isShared = (a: Word | undefined, b: Word | undefined, isFirst = false) =>
    a !== undefined && b !== undefined && a.text === b.text && (isFirst || a.space === b.space)
  const shorter = Math.min(written.length, before.length)
  let head = 0
  while (head < shorter && isShared(written[head], before[head], head === 0)) head++
  let tail = 0
  while (tail < shorter - head && isShared(written.at(-1 - tail), before.at(-1 - tail))) tail++

  const middle = written.slice(head, written.length - tail)
  const [first, ...rest] = middle
  // The blanks before the first other word are the file's too.
  const joined = first && first.space === before[head]?.space ? { ...first, space: own[head]?.space ?? "" } : first
  const words = [...own.slice(0, head), ...(joined ? [joined, ...rest] : []), ...own.slice(own.length - tail)]
  const [end, endBefore] = [next, old].map((line) => line.slice(line.trimEnd().length))
  const text = words.map(({ space, text }, index) => (index === 0 ? text : space + text)).join("")
  return indentOf(next) + text + (end === endBefore ? found.slice(found.trimEnd().length) : end)
}

/** Whether one line is a version of another: at least half of it is the same. */
const resembles = (a: string, b: string) => {
  const [left, right] = [wordsOf(a), wordsOf(b)].map((words) => words.map(({ text }) => text)) as [string[], string[]]
  const shared = left.filter((word) => right.includes(word)).length
  return shared > 0 && 2 * shared >= Math.max(left.length, right.length)
}

/**
 * `found` are the lines of the file, `old` what the model takes them for, and `next` what it wants in their place. Where the
 * model has the lines right, the new ones stand as it gives them. Throws a `ChangedLinesError` where the file says something
 * else in a line that the model changes.
 */
export const layOver = (
  found: ReadonlyArray<string>,
  old: ReadonlyArray<string>,
  next: ReadonlyArray<string>,
): ReadonlyArray<Laid> => {
  const theirs = pieces(
    old.map((line) => meaningOf(line)),
    found.map((line) => meaningOf(line)),
  )
  const ours = pieces(old, next)
  const known = theirs.flatMap(({ from, end, to, toEnd }) => {
    const pair = { at: from, old: old[from] ?? "", found: found[to] ?? "" }
    return end - from === 1 && toEnd - to === 1 && meaningOf(pair.old) === meaningOf(pair.found) ? [pair] : []
  })
  const isExact = found.length === old.length && found.every((line, index) => line === old[index])
  const indent = indenter(known, next)
  const result: Array<Laid> = []
  const keep = (from: number, end: number) => {
    for (let index = from; index < end; index++) result.push({ text: found[index]!, from: index })
  }

  const write = (lines: ReadonlyArray<string>, { from, end, to, toEnd }: Piece) => {
    const left = known.filter(({ at }) => at >= from && at < end)
    const spell = (line: string) => {
      const match = left.findIndex((pair) => lines.length === end - from || resembles(line, pair.old))
      const pair = match < 0 ? undefined : left.splice(0, match + 1).at(-1)
      if (isExact || !line.trim()) return line
      if (!pair) return indent(line, from)
      const text = respell(line, pair.old, pair.found)
      return indentOf(line) === indentOf(pair.old) ? indentOf(pair.found) + text.trimStart() : indent(text, pair.at)
    }
    for (const [index, line] of lines.entries()) {
      result.push({ text: spell(line), from: to < toEnd ? Math.min(to + index, toEnd - 1) : undefined })
    }
  }

  const merge = (piece: Piece, nextFrom: number, nextEnd: number) => {
    const { from, end, to, toEnd } = piece
    const [before, own, wanted] = [old.slice(from, end), found.slice(to, toEnd), next.slice(nextFrom, nextEnd)]
    const isLeftAlone = before.length === wanted.length && before.every((line, index) => line === wanted[index])
    if (isLeftAlone) return keep(to, toEnd)
    const meaning = meaningOf(...own)
    if (meaningOf(...before) === meaning) return write(wanted, piece)
    if (meaningOf(...wanted) === meaning) return keep(to, toEnd)
    const without = (lines: ReadonlyArray<string>, others: ReadonlyArray<string>) => {
      const meanings = new Set(others.map((line) => meaningOf(line)))
      return lines.filter((line) => !meanings.has(meaningOf(line)))
    }
    throw new ChangedLinesError(without(before, own), without(own, before))
  }

  // Both lists of pieces go over the old lines. They are merged where their cuts meet.
  let [their, our] = [0, 0]
  while (their < theirs.length || our < ours.length) {
    const [first, change] = [theirs[their], ours[our]]
    if (first && first.from === first.end) {
      keep(first.to, first.toEnd)
      their++
    } else if (change && change.from === change.end) {
      write(next.slice(change.to, change.toEnd), { ...change, to: 0, toEnd: 0 })
      our++
    } else {
      let [a, b] = [first!, change!]
      their++
      our++
      while (a.end !== b.end) {
        if (a.end < b.end) a = { ...a, ...endOf(theirs[their++]!) }
        else b = { ...b, ...endOf(ours[our++]!) }
      }
      merge(a, b.to, b.toEnd)
    }
  }
  return result
}

const endOf = ({ end, toEnd }: Piece) => ({ end, toEnd })

/** The lines with their ends. One that stays or replaces another has that one's, and a new one ends like the line before. */
export const withEnds = (laid: ReadonlyArray<Laid>, ends: ReadonlyArray<string>, before = "\n") => {
  let end = before
  return laid.map(({ text, from }) => {
    end = (from === undefined ? undefined : ends[from]) || end
    return text + end
  })
}

// Finds the places in a file that the chunks of a patch speak of, and puts the new lines there. Models get blanks, quotes
// and dashes wrong, so a chunk that doesn't match exactly may match more loosely.
import * as Bom from "../util/bom.ts"

export interface Chunk {
  readonly oldLines: ReadonlyArray<string>
  readonly newLines: ReadonlyArray<string>
  /** A line of the file after which the old lines come. */
  readonly changeContext?: string | undefined
  /** The old lines are the last ones of the file. */
  readonly endOfFile?: true | undefined
}

export interface Derived {
  /** Without a byte-order mark. */
  readonly content: string
  readonly bom: boolean
}

/** Where in the lines of a file a chunk goes that only adds and names no place. */
export type AppendAt = (lines: ReadonlyArray<string>) => number

interface Replacement {
  readonly start: number
  readonly count: number
  readonly lines: ReadonlyArray<string>
}

const punctuation: Readonly<Record<string, string>> = {
  ...Object.fromEntries([..."\u2018\u2019\u201A\u201B"].map((quote) => [quote, "'"])),
  ...Object.fromEntries([..."\u201C\u201D\u201E\u201F"].map((quote) => [quote, '"'])),
  ...Object.fromEntries([..."\u2010\u2011\u2012\u2013\u2014\u2015"].map((dash) => [dash, "-"])),
  "\u2026": "...",
  "\u00A0": " ",
}
const normalizeUnicode = (text: string) =>
  text.replace(/[\u2018-\u201F\u2010-\u2015\u2026\u00A0]/g, (character) => punctuation[character]!)

/** How lines are compared, from strict to loose. */
const readings: ReadonlyArray<(line: string) => string> = [
  (line) => line,
  (line) => line.trimEnd(),
  (line) => line.trim(),
  (line) => normalizeUnicode(line.trim()),
]

const seekSequence = (lines: ReadonlyArray<string>, pattern: ReadonlyArray<string>, start: number, eof = false) => {
  const last = lines.length - pattern.length
  if (pattern.length === 0 || last < start) return -1
  for (const reading of readings) {
    const wanted = pattern.map(reading)
    const matches = (at: number) => wanted.every((line, index) => reading(lines[at + index]!) === line)
    if (eof && matches(last)) return last
    for (let at = start; at <= last; at++) if (matches(at)) return at
  }
  return -1
}

const withoutReturn = (line: string) => (line.endsWith("\r") ? line.slice(0, -1) : line)
const withoutLast = (lines: ReadonlyArray<string>) => lines.slice(0, -1)

/** An indented line that stays, written without its sign, has lost its own first blank to it. */
const withOwnBlank = (
  added: ReadonlyArray<string>,
  wanted: ReadonlyArray<string>,
  found: ReadonlyArray<string>,
): ReadonlyArray<string> => {
  const unsigned = new Set(wanted.filter((line, index) => line && found[index] === ` ${line}`))
  return added.map((line) => (unsigned.has(withoutReturn(line)) ? ` ${line}` : line))
}

const computeReplacements = (
  path: string,
  lines: ReadonlyArray<string>,
  chunks: ReadonlyArray<Chunk>,
  appendAt: AppendAt,
) => {
  const replacements: Array<Replacement> = []
  let cursor = 0
  let appended: ReadonlyArray<string> | undefined
  for (const { oldLines, newLines, changeContext, endOfFile } of chunks) {
    const isAppending = oldLines.length === 0 && changeContext === undefined
    if (appended && !isAppending) {
      throw new Error(
        `These new lines of ${path} name no place, and a later change follows them. Add a line of the file that stays before or after them:\n${appended.join("\n")}`,
      )
    }
    if (isAppending && !endOfFile && newLines.length > 0) appended = newLines
    let contextAt = -1
    if (changeContext !== undefined) {
      contextAt = seekSequence(lines, [changeContext], cursor)
      if (contextAt < 0) throw new Error(`Failed to find context '${changeContext}' in ${path}`)
      cursor = contextAt + 1
    }
    if (oldLines.length === 0) {
      const start = changeContext === undefined || endOfFile ? appendAt(lines) : cursor
      replacements.push({ start, count: 0, lines: newLines })
      continue
    }
    const seek = (wanted: ReadonlyArray<string>) => {
      const start = seekSequence(lines, wanted, cursor, endOfFile)
      if (contextAt < 0 || start === cursor || (start >= 0 && endOfFile)) return start
      // Models often repeat the context line as the first of the old lines.
      const isRepeated = seekSequence(lines.slice(contextAt, contextAt + wanted.length), wanted, 0) === 0
      return isRepeated ? contextAt : start
    }
    let [wanted, added] = [oldLines.map(withoutReturn), newLines]
    let start = seek(wanted)
    if (start < 0 && wanted.at(-1) === "") {
      wanted = withoutLast(wanted)
      if (added.at(-1) === "") added = withoutLast(added)
      start = seek(wanted)
    }
    if (start < 0) throw new Error(`Failed to find expected lines in ${path}:\n${oldLines.join("\n")}`)
    replacements.push({ start, count: wanted.length, lines: withOwnBlank(added, wanted, lines.slice(start)) })
    cursor = start + wanted.length
  }
  return replacements.toSorted((a, b) => a.start - b.start)
}

/**
 * The text of a file after a patch. Throws when a chunk doesn't match; the path is only for the message. New lines end
 * as those of the file do, whatever the patch has.
 */
export const derive = (
  path: string,
  chunks: ReadonlyArray<Chunk>,
  source: string,
  appendAt: AppendAt = (lines) => lines.length,
): Derived => {
  const before = Bom.split(source)
  const lineEnd = before.text.includes("\r\n") ? "\r\n" : "\n"
  const lines = before.text.split("\n")
  const isTerminated = lines.at(-1) === ""
  if (isTerminated) lines.pop()
  const kept = lines.map((line, index) => line + (index < lines.length - 1 || isTerminated ? "\n" : lineEnd))

  const replacements = computeReplacements(path, lines.map(withoutReturn), chunks, appendAt)
  const result: Array<string> = []
  let position = 0
  let lastAdded = 0
  for (const { start, count, lines: added } of replacements) {
    for (; position < start; position++) result.push(kept[position]!)
    for (const line of added) result.push(withoutReturn(line) + lineEnd)
    lastAdded = added.length
    position = Math.max(position, start + count)
  }
  // An empty line with which a patch ends the file stands for the final line feed. One of the file's own stays.
  const endedBlank = lines.length > 0 && withoutReturn(lines.at(-1)!) === ""
  const isAddedLast = position >= kept.length && lastAdded > 0
  for (; position < kept.length; position++) result.push(kept[position]!)
  if (!endedBlank && isAddedLast && withoutReturn(result.at(-1)?.slice(0, -1) ?? "x") === "") result.pop()

  const after = Bom.split(result.join(""))
  return { content: after.text, bom: before.bom || after.bom }
}

// Finds the places in a file that the chunks of a patch speak of, and puts the new lines there. Models get blanks, quotes
// and dashes wrong, so a chunk that doesn't match exactly may match more loosely.
import * as Bom from "../util/bom.ts"
import { type Laid, layOver, plainPunctuation, withEnds } from "./lay-over.ts"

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
  readonly lines: ReadonlyArray<Laid>
}

/** How lines are compared, from strict to loose. */
const readings: ReadonlyArray<(line: string) => string> = [
  (line) => line,
  (line) => line.trimEnd(),
  (line) => line.trim(),
  (line) => plainPunctuation(line.trim()),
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
/** The lines of a text and their ends. A last one without an end ends like the one before it. */
const linesOf = (text: string) => {
  const lines = text.split("\n")
  if (lines.at(-1) === "") lines.pop()
  const ends = lines.map((line) => (line.endsWith("\r") ? "\r\n" : "\n"))
  if (!text.endsWith("\n") && ends.length > 1) ends[ends.length - 1] = ends.at(-2)!
  return { lines: lines.map(withoutReturn), ends }
}

const withoutLast = (lines: ReadonlyArray<string>) => lines.slice(0, -1)

/** What the chunk makes of the lines that it was found at. */
const change = (found: ReadonlyArray<string>, wanted: ReadonlyArray<string>, added: ReadonlyArray<string>) => {
  // An indented line that stays, written without its sign, has lost its own first blank to it.
  const unsigned = new Set(wanted.filter((line, index) => line && found[index] === ` ${line}`))
  const signed = (lines: ReadonlyArray<string>) => lines.map((line) => (unsigned.has(line) ? ` ${line}` : line))
  return layOver(found, signed(wanted), signed(added))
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
      replacements.push({ start, count: 0, lines: newLines.map((text) => ({ text: withoutReturn(text) })) })
      continue
    }
    const seek = (wanted: ReadonlyArray<string>) => {
      const start = seekSequence(lines, wanted, cursor, endOfFile)
      if (contextAt < 0 || start === cursor || (start >= 0 && endOfFile)) return start
      // Models often repeat the context line as the first of the old lines.
      const isRepeated = seekSequence(lines.slice(contextAt, contextAt + wanted.length), wanted, 0) === 0
      return isRepeated ? contextAt : start
    }
    let [wanted, added] = [oldLines, newLines].map((each) => each.map(withoutReturn)) as [string[], string[]]
    let start = seek(wanted)
    if (start < 0 && wanted.at(-1) === "") {
      wanted = withoutLast(wanted)
      if (added.at(-1) === "") added = withoutLast(added)
      start = seek(wanted)
    }
    if (start < 0) throw new Error(`Failed to find expected lines in ${path}:\n${oldLines.join("\n")}`)
    const end = start + wanted.length
    replacements.push({ start, count: wanted.length, lines: change(lines.slice(start, end), wanted, added) })
    cursor = end
  }
  return replacements.toSorted((a, b) => a.start - b.start)
}

/**
 * The text of a file after a patch. Throws when a chunk doesn't match; the path is only for the message. Lines that the
 * patch leaves alone stay as they are in the file, and new ones are indented and end as those around them.
 */
export const derive = (
  path: string,
  chunks: ReadonlyArray<Chunk>,
  source: string,
  appendAt: AppendAt = (lines) => lines.length,
): Derived => {
  const before = Bom.split(source)
  const { lines, ends } = linesOf(before.text)
  const replacements = computeReplacements(path, lines, chunks, appendAt)
  const result: Array<string> = []
  let position = 0
  let lastAdded = 0
  for (const { start, count, lines: added } of replacements) {
    for (; position < start; position++) result.push(lines[position]! + ends[position]!)
    result.push(...withEnds(added, ends.slice(start, start + count), ends[start - 1] ?? ends[start]))
    lastAdded = added.length
    position = Math.max(position, start + count)
  }
  // An empty line with which a patch ends the file stands for the final line feed. One of the file's own stays.
  const endedBlank = lines.at(-1) === ""
  const isAddedLast = position >= lines.length && lastAdded > 0
  for (; position < lines.length; position++) result.push(lines[position]! + ends[position]!)
  if (!endedBlank && isAddedLast && /^\r?\n$/.test(result.at(-1) ?? "")) result.pop()

  const after = Bom.split(result.join(""))
  return { content: after.text, bom: before.bom || after.bom }
}

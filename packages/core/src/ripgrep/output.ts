// Reads what ripgrep prints: lines of any length, the paths of files, and the match records of its JSON output.
import type { RelativePath } from "@zodezidez/schema/base"
import type { Entry, Match } from "@zodezidez/schema/filesystem"
import { head } from "../util/cut.ts"

const newline = 10

/**
 * Cuts chunks of bytes into lines of text. A line longer than `maximum` bytes is left out, and so are empty lines and
 * what follows the last line feed.
 */
export const lineReader = (maximum: number) => {
  let pending: Array<Uint8Array> = []
  let size = 0
  const hold = (part: Uint8Array) => {
    size += part.length
    // An overlong line is only counted from here on.
    if (size > maximum) pending = []
    else pending.push(part)
  }
  return (chunk: Uint8Array): ReadonlyArray<string> => {
    const first = chunk.indexOf(newline)
    if (first === -1) {
      hold(chunk)
      return []
    }
    const last = chunk.lastIndexOf(newline)
    const isOverlong = size + first > maximum
    const whole = isOverlong ? [chunk.subarray(first + 1, last + 1)] : [...pending, chunk.subarray(0, last + 1)]
    pending = []
    size = 0
    hold(chunk.subarray(last + 1))
    return Buffer.concat(whole)
      .toString()
      .split("\n")
      .map((line) => (line.endsWith("\r") ? line.slice(0, -1) : line))
      .filter((line) => line !== "")
  }
}

/** A printed path relative to where ripgrep ran, with forward slashes. */
export const relativePath = (path: string, platform = process.platform) => {
  const windows = platform === "win32"
  const clean = path.replace(windows ? /^(?:\.[\\/])*[\\/]*/ : /^(?:\.\/)*\/*/, "")
  return (windows ? clean.replaceAll("\\", "/") : clean) as RelativePath
}

export const parseEntry = (line: string): Entry => ({ path: relativePath(line), type: "file" })

/** What is not valid UTF-8 comes as base64 instead of text. */
interface Text {
  readonly text?: unknown
  readonly bytes?: unknown
}

/** Checked field by field as it is read: a schema takes five times as long as parsing the line. */
interface Data {
  readonly path: Text
  readonly lines: Text
  readonly line_number: unknown
  readonly absolute_offset: unknown
  readonly submatches: ReadonlyArray<{ readonly match: Text; readonly start: unknown; readonly end: unknown }>
}

const toText = ({ text, bytes }: Text) => {
  if (typeof text === "string") return text
  if (typeof bytes === "string") return Buffer.from(bytes, "base64").toString()
  throw new TypeError("Expected text or bytes")
}

const toInteger = (value: unknown, least = 0) => {
  if (typeof value === "number" && Number.isSafeInteger(value) && value >= least) return value
  throw new TypeError(`Expected an integer from ${least} up, got ${value}`)
}

const maximumText = 2000
const maximumSubmatches = 100

const shorten = (text: string) => (text.length <= maximumText ? text : `${head(text, maximumText)}...`)

export class OutputError extends Error {}

const attempt = <A>(message: string, run: () => A) => {
  try {
    return run()
  } catch (cause) {
    throw new OutputError(message, { cause })
  }
}

const toMatch = (data: Data): Match => ({
  entry: parseEntry(toText(data.path)),
  line: toInteger(data.line_number, 1),
  offset: toInteger(data.absolute_offset),
  text: shorten(toText(data.lines)),
  submatches: data.submatches
    .slice(0, maximumSubmatches)
    .map(({ match, start, end }) => ({ text: toText(match), start: toInteger(start), end: toInteger(end) })),
})

/** The match that a line of JSON output holds, if it is the record of one. */
export const parseMatch = (line: string): Match | undefined => {
  const record = attempt("Invalid ripgrep JSON output", () => JSON.parse(line) as { type?: unknown; data: Data } | null)
  return record?.type === "match" ? attempt("Invalid ripgrep match output", () => toMatch(record.data)) : undefined
}

/** Whether the summary that ends the JSON output tells of a searched file. */
export const hasSearched = (summary: string) => /"searches":[1-9]/.test(summary)

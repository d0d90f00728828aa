// Reads what ripgrep prints: lines of any length, the paths of files, and the match records of its JSON output.
import { NonNegativeInt, PositiveInt, type RelativePath } from "@zodezidez/schema/base"
import type { Entry, Match } from "@zodezidez/schema/filesystem"
import { Schema } from "effect"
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
      .split(/\r?\n/)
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

// What is not valid UTF-8 comes as base64 instead of text.
const Text = Schema.Union([Schema.Struct({ text: Schema.String }), Schema.Struct({ bytes: Schema.String })])

const Data = Schema.Struct({
  path: Text,
  lines: Text,
  line_number: PositiveInt,
  absolute_offset: NonNegativeInt,
  submatches: Schema.Array(Schema.Struct({ match: Text, start: NonNegativeInt, end: NonNegativeInt })),
})

const decode = Schema.decodeUnknownSync(Data)

const toText = (value: typeof Text.Type) =>
  "text" in value ? value.text : Buffer.from(value.bytes, "base64").toString()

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

/** The match that a line of JSON output holds, if it is the record of one. */
export const parseMatch = (line: string): Match | undefined => {
  const record = attempt(
    "Invalid ripgrep JSON output",
    () => JSON.parse(line) as { type?: unknown; data?: unknown } | null,
  )
  if (record?.type !== "match") return undefined
  const data = attempt("Invalid ripgrep match output", () => decode(record.data))
  return {
    entry: parseEntry(toText(data.path)),
    line: data.line_number,
    offset: data.absolute_offset,
    text: shorten(toText(data.lines)),
    submatches: data.submatches
      .slice(0, maximumSubmatches)
      .map(({ match, start, end }) => ({ text: toText(match), start, end })),
  }
}

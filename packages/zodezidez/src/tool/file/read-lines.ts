// Takes a window of lines out of a file that is read piece by piece. Only what is shown is kept, however long the file
// or a line of it is.
import { head } from "@zodezidez/core/util/cut"

export const DEFAULT_READ_LIMIT = 2000
export const MAX_LINE_LENGTH = 2000
export const MAX_LINE_SUFFIX = `... (line truncated to ${MAX_LINE_LENGTH} chars)`
export const MAX_BYTES = 50 * 1024

export interface Window {
  /** The shown lines. */
  readonly raw: ReadonlyArray<string>
  /** How many lines were seen: all of the file, unless the window was cut. */
  readonly count: number
  /** Whether the lines became too many bytes. */
  readonly cut: boolean
  /** Whether there are lines after those shown. */
  readonly more: boolean
  /** The number of the first line, from 1. */
  readonly offset: number
}

// One character more shows that a line is too long, and another one may be a carriage return.
const keptLength = MAX_LINE_LENGTH + 2

const shorten = (line: string) =>
  line.length <= MAX_LINE_LENGTH ? line : head(line, MAX_LINE_LENGTH) + MAX_LINE_SUFFIX

export const lineReader = (offset: number, limit: number) => {
  const raw: Array<string> = []
  const decoder = new TextDecoder()
  let [count, bytes, cut, more] = [0, 0, false, false]
  let line = ""

  const finish = (text: string) => {
    count++
    if (count < offset) return
    if (raw.length >= limit) {
      more = true
      return
    }
    const shown = shorten(text)
    bytes += Buffer.byteLength(shown) + (raw.length > 0 ? 1 : 0)
    if (bytes <= MAX_BYTES) raw.push(shown)
    else cut = more = true
  }

  const extend = (text: string, start: number, end: number) => {
    if (line.length < keptLength) line += text.slice(start, Math.min(end, start + keptLength))
  }

  const take = (text: string) => {
    let start = 0
    for (let end = text.indexOf("\n"); end >= 0 && !cut; end = text.indexOf("\n", start)) {
      extend(text, start, end)
      finish(line.endsWith("\r") ? line.slice(0, -1) : line)
      line = ""
      start = end + 1
    }
    extend(text, start, text.length)
  }

  return {
    /** False when no more is needed. */
    read: (chunk: Uint8Array) => {
      take(decoder.decode(chunk, { stream: true }))
      return !cut
    },
    end: (): Window => {
      if (!cut) take(decoder.decode())
      if (!cut && line !== "") finish(line)
      return { raw, count, cut, more, offset }
    },
  }
}

// A text is searched and changed with plain line breaks, as models write them, and keeps those that it has.
import { type Laid, withEnds } from "./lay-over.ts"

/** The text without CR LF, which gives its pieces as they are and new ones with the line breaks around them. */
export const withPlainBreaks = (content: string) => {
  const text = content.replaceAll("\r\n", "\n")
  const returns = new Set<number>()
  if (text.length < content.length) {
    for (let at = content.indexOf("\r\n"); at >= 0; at = content.indexOf("\r\n", at + 2)) returns.add(at - returns.size)
  }
  const endAt = (at: number) => (returns.has(at) ? "\r\n" : "\n")
  /** The line break after a place, or else the one before it. */
  const breakNear = (at: number) => {
    const next = text.indexOf("\n", at)
    return endAt(next < 0 ? text.lastIndexOf("\n", at) : next)
  }
  return {
    text,
    /** Where the change of a piece begins. Lines that go altogether take their indentation along, which it may not name. */
    startOf: (piece: string, start: number, next: string) => {
      if (next !== "" || !piece.endsWith("\n")) return start
      const lineStart = text.slice(0, start).lastIndexOf("\n") + 1
      return text.slice(lineStart, start).trim() ? start : lineStart
    },
    slice: (start: number, end?: number) => {
      const piece = text.slice(start, end)
      return returns.size === 0 ? piece : piece.replace(/\n/g, (_, at: number) => endAt(start + at))
    },
    /** The lines that stand in place of a piece. */
    inPlaceOf: (start: number, end: number, laid: ReadonlyArray<Laid>) => {
      let lineEnd = start - 1
      const ends = text
        .slice(start, end)
        .split("\n")
        .map((line) => {
          lineEnd += line.length + 1
          return breakNear(lineEnd)
        })
      const lines = withEnds(laid, ends, breakNear(start))
      return lines.join("").replace(/\r?\n$/, "")
    },
  }
}

export type Source = ReturnType<typeof withPlainBreaks>

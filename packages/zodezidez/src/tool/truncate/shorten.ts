// Cuts a text down to whole lines from its beginning or its end, within a number of lines and of bytes.
import { countLines } from "../../util/count-lines.ts"

export interface Limits {
  readonly maxLines: number
  readonly maxBytes: number
}

/** The end that is kept. */
export type Direction = "head" | "tail"

export interface Shortened {
  readonly preview: string
  readonly removed: number
  readonly unit: "lines" | "bytes"
}

/** The lines one by one; a text that ends with a line feed has an empty last line. */
function* fromStart(text: string) {
  let start = 0
  for (let end = text.indexOf("\n"); end >= 0; end = text.indexOf("\n", start)) {
    yield text.slice(start, end)
    start = end + 1
  }
  yield text.slice(start)
}

function* fromEnd(text: string) {
  let end = text.length
  while (end > 0) {
    const feed = text.lastIndexOf("\n", end - 1)
    yield text.slice(feed + 1, end)
    if (feed < 0) return
    end = feed
  }
  yield ""
}

/** Nothing when the text fits. */
export const shorten = (text: string, { maxLines, maxBytes }: Limits, direction: Direction): Shortened | undefined => {
  const lines = countLines(text)
  const total = Buffer.byteLength(text)
  if (lines <= maxLines && total <= maxBytes) return undefined

  const kept: Array<string> = []
  let bytes = 0
  const result = (removed: number, unit: Shortened["unit"]) => ({
    preview: (direction === "head" ? kept : kept.reverse()).join("\n"),
    removed,
    unit,
  })
  for (const line of direction === "head" ? fromStart(text) : fromEnd(text)) {
    if (kept.length === maxLines) break
    const cost = Buffer.byteLength(line) + (kept.length > 0 ? 1 : 0)
    if (bytes + cost > maxBytes) return result(total - bytes, "bytes")
    kept.push(line)
    bytes += cost
  }
  return result(lines - kept.length, "lines")
}

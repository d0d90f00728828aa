// What the model is shown of a text that is too long: its beginning and its end, around a marker.
import { firstBytes, lastBytes } from "../util/cut.ts"

export interface Limits {
  readonly maxLines: number
  readonly maxBytes: number
}

const size = (text: string) => Buffer.byteLength(text)

export const fits = (text: string, { maxLines, maxBytes }: Limits) =>
  size(text) <= maxBytes && text.split("\n").length <= maxLines

const ends = (text: string, { maxLines, maxBytes }: Limits) => {
  const lines = text.split("\n")
  const [first, last] = [Math.ceil(maxLines / 2), Math.floor(maxLines / 2)]
  const kept = lines.length <= maxLines ? [lines] : [lines.slice(0, first), lines.slice(lines.length - last)]
  const sample = kept.flat().join("\n")
  if (size(sample) <= maxBytes) return kept.map((each) => each.join("\n"))
  return [firstBytes(sample, Math.ceil(maxBytes / 2)), lastBytes(sample, Math.floor(maxBytes / 2))]
}

export const preview = (text: string, marker: string, { maxLines, maxBytes }: Limits) => {
  // The marker stands between two empty lines.
  const room = { maxLines: maxLines - 4, maxBytes: maxBytes - size(marker) - 4 }
  if (room.maxLines <= 0 || room.maxBytes <= 0) return firstBytes(marker, maxBytes).split("\n", maxLines).join("\n")
  const [head, tail] = ends(text, room)
  return [head, marker, ...(tail ? [tail] : [])].join("\n\n")
}

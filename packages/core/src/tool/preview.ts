// What the model is shown of a text that is too long: its beginning and its end, around a marker.

export interface Limits {
  readonly maxLines: number
  readonly maxBytes: number
}

const size = (text: string) => Buffer.byteLength(text)

export const fits = (text: string, { maxLines, maxBytes }: Limits) =>
  size(text) <= maxBytes && text.split("\n").length <= maxLines

const continuesCharacter = (byte = 0) => (byte & 0xc0) === 0x80

const firstBytes = (text: string, count: number) => {
  const bytes = Buffer.from(text)
  let end = count
  while (continuesCharacter(bytes[end])) end--
  return bytes.toString("utf8", 0, end)
}

const lastBytes = (text: string, count: number) => {
  const bytes = Buffer.from(text)
  let start = Math.max(0, bytes.length - count)
  while (continuesCharacter(bytes[start])) start++
  return bytes.toString("utf8", start)
}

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

// Cuts a text at a length without leaving half a character: half a surrogate pair, or a part of its bytes.

/** The beginning of a text, at most so many units long. */
export const head = (text: string, length: number) =>
  text.length <= length ? text : text.slice(0, length).replace(/[\uD800-\uDBFF]$/, "")

/** The end of a text, at most so many units long. */
export const tail = (text: string, length: number) =>
  text.length <= length ? text : text.slice(text.length - length).replace(/^[\uDC00-\uDFFF]/, "")

const continuesCharacter = (byte = 0) => (byte & 0xc0) === 0x80

/** The beginning of a text, at most so many bytes of UTF-8 long. */
export const firstBytes = (text: string, count: number) => {
  const bytes = Buffer.from(text)
  let end = count
  while (continuesCharacter(bytes[end])) end--
  return bytes.toString("utf8", 0, end)
}

/** The end of a text, at most so many bytes of UTF-8 long. */
export const lastBytes = (text: string, count: number) => {
  const bytes = Buffer.from(text)
  let start = Math.max(0, bytes.length - count)
  while (continuesCharacter(bytes[start])) start++
  return bytes.toString("utf8", start)
}

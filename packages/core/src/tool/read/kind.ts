// Tells pictures and other binary files from text, by their first bytes and their names.
import { extname } from "node:path"

const binaryExtensions = new Set(
  "zip tar gz exe dll so class jar war 7z doc docx xls xlsx ppt pptx odt ods odp bin dat obj o a lib wasm pyc pyo"
    .split(" ")
    .map((name) => `.${name}`),
)

const holds = (bytes: Uint8Array, signature: string, at = 0) =>
  [...signature].every((character, index) => bytes[at + index] === character.charCodeAt(0))

export const imageType = (bytes: Uint8Array) => {
  if (holds(bytes, "\x89PNG\r\n\x1a\n")) return "image/png"
  if (holds(bytes, "\xff\xd8\xff")) return "image/jpeg"
  if (holds(bytes, "GIF8")) return "image/gif"
  return holds(bytes, "RIFF") && holds(bytes, "WEBP", 8) ? "image/webp" : undefined
}

export const isBinaryFormat = (resource: string, first: Uint8Array) =>
  holds(first, "%PDF") || binaryExtensions.has(extname(resource).toLowerCase())

/** A zero byte, or control characters for more than three tenths. */
export const looksBinary = (bytes: Uint8Array) => {
  let controls = 0
  for (const byte of bytes) {
    if (byte === 0) return true
    if (byte < 9 || (byte > 13 && byte < 32)) controls++
  }
  return controls > bytes.length * 0.3
}

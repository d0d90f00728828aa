/** Tells a picture's format by its first bytes; names and declared types are often wrong. */
import { binaryText } from "./blobs.ts"

export const SNIFF_BYTES = 8192

const SIGNATURES = [
  ["image/jpeg", ["\xff\xd8\xff"]],
  ["image/png", ["\x89PNG\r\n\x1a\n"]],
  ["image/gif", ["GIF87a", "GIF89a"]],
  ["image/bmp", ["BM"]],
  ["image/x-icon", ["\0\0\x01\0", "\0\0\x02\0"]],
] as const

const BRANDS = [
  ["image/avif", ["avif", "avis"]],
  ["image/heic", ["heic", "heix", "hevc", "hevx", "mif1", "msf1"]],
] as const

/**
 * Derived from the tables, so a format added there joins the type. WebP and SVG are named by hand
 * because `sniffImageType` tests for them separately.
 */
export type ImageType = (typeof SIGNATURES | typeof BRANDS)[number][0] | "image/webp" | "image/svg+xml"

export function sniffImageType(bytes: Uint8Array): ImageType | undefined {
  const head = binaryText(bytes.subarray(0, 12))
  const signed = SIGNATURES.find(([, starts]) => starts.some((start) => head.startsWith(start)))
  if (signed) return signed[0]
  if (head.startsWith("RIFF") && head.startsWith("WEBP", 8)) return "image/webp"
  // Other brands end here as undefined: an MP4 with "mp42" is never tried as text.
  if (head.startsWith("ftyp", 4)) return BRANDS.find(([, names]) => names.some((name) => head.startsWith(name, 8)))?.[0]
  const text = new TextDecoder().decode(bytes.subarray(0, SNIFF_BYTES)).trimStart()
  // After an XML declaration, comments or a doctype may precede the tag, so it is searched for;
  // the character class rules out names such as `<svgish`.
  const isSvg = text.startsWith("<svg") || (text.startsWith("<?xml") && /<svg[\s>]/i.test(text))
  return isSvg ? "image/svg+xml" : undefined
}

/** Reads a picture's dimensions from its header, so that a huge one is refused before it is decoded. */
import { binaryText } from "./blobs.ts"
import type { ImageType } from "./image-type.ts"

/**
 * A malformed header can yield a side of 0 here; `checkSize` in normalize-image.ts is what rejects
 * it.
 */
export interface Size {
  width: number
  height: number
}

/**
 * A JPEG frame that lies beyond this many bytes isn't found. The reader then answers undefined,
 * and only the check after decoding applies.
 */
export const HEADER_BYTES = 256 * 1024

/** Unsigned numbers at an offset; bytes past the end count as 0. */
class Header {
  readonly bytes: Uint8Array

  constructor(bytes: Uint8Array) {
    this.bytes = bytes
  }

  byte(offset: number) {
    return this.bytes[offset] ?? 0
  }

  /**
   * Multiplies instead of shifting, because a shift would turn a four-byte value from 2^31 up
   * negative. The bytes 0, 0, 1, 44 give 1 × 256 + 44 = 300.
   */
  bigEndian(offset: number, length: number): number {
    return length === 0 ? 0 : this.bigEndian(offset, length - 1) * 256 + this.byte(offset + length - 1)
  }

  littleEndian(offset: number, length: number): number {
    return length === 0 ? 0 : this.littleEndian(offset + 1, length - 1) * 256 + this.byte(offset)
  }

  word(offset: number) {
    return binaryText(this.bytes.subarray(offset, offset + 4))
  }
}

const size = (width: number, height: number): Size => ({ width, height })

/**
 * 0xc4, 0xc8 and 0xcc are left out: they lie in the same range but don't start a frame header.
 */
const FRAME_MARKERS = new Set([0xc0, 0xc1, 0xc2, 0xc3, 0xc5, 0xc6, 0xc7, 0xc9, 0xca, 0xcb, 0xcd, 0xce, 0xcf])

function jpeg(header: Header) {
  const end = header.bytes.length
  let offset = 2
  while (offset + 9 <= end) {
    const marker = header.byte(offset++)
    // 0xff is a marker's prefix or padding, so the loop steps on to the byte after it. The others
    // stand alone, and reading a length after them would misplace the offset.
    const hasNoLength = marker === 0xff || marker === 0x01 || (marker >= 0xd0 && marker <= 0xd9)
    if (hasNoLength) continue
    const length = header.bigEndian(offset, 2)
    if (length < 8 || offset + length > end) break
    // The frame stores its height before its width, after the length and one byte of sample
    // precision.
    if (FRAME_MARKERS.has(marker)) return size(header.bigEndian(offset + 5, 2), header.bigEndian(offset + 3, 2))
    // The length counts its own two bytes but not the marker, so this lands on the next marker's
    // prefix.
    offset += length
  }
  return undefined
}

function webp(header: Header) {
  const chunk = header.word(12)
  const { length } = header.bytes
  if (chunk === "VP8X" && length >= 30) return size(1 + header.littleEndian(24, 3), 1 + header.littleEndian(27, 3))
  if (chunk === "VP8 " && length >= 30 && header.bigEndian(23, 3) === 0x9d012a) {
    // The top two bits of each number are a scaling hint: 0xc12c & 0x3fff is 300.
    return size(header.littleEndian(26, 2) & 0x3fff, header.littleEndian(28, 2) & 0x3fff)
  }
  if (chunk === "VP8L" && length >= 25 && header.byte(20) === 0x2f) {
    const bits = header.littleEndian(21, 4)
    // Two 14-bit fields, each one less than the side: 299 in the low bits means a width of 300.
    return size(1 + (bits & 0x3fff), 1 + ((bits >>> 14) & 0x3fff))
  }
  return undefined
}

function bmp(header: Header) {
  // The size of the info header tells its layout: 12 is the old one with 16-bit sides, and larger
  // ones are read with 32-bit sides.
  const headerSize = header.littleEndian(14, 4)
  if (headerSize < 12) return undefined
  if (headerSize === 12) return size(header.littleEndian(18, 2), header.littleEndian(20, 2))
  // Signed: a negative height means that the rows run from the top.
  return size(Math.abs(header.littleEndian(18, 4) | 0), Math.abs(header.littleEndian(22, 4) | 0))
}

function icon(header: Header) {
  const count = header.littleEndian(4, 2)
  if (count === 0 || header.bytes.length < 6 + 16 * count) return undefined
  // A side has one byte, so 256 is stored as 0.
  const side = (offset: number) => header.byte(offset) || 256
  return Array.from({ length: count }, (_, index) => size(side(6 + 16 * index), side(7 + 16 * index))).reduce(
    (largest, entry) => (entry.width * entry.height > largest.width * largest.height ? entry : largest),
  )
}

function boxed(header: Header) {
  const offset = binaryText(header.bytes).indexOf("ispe")
  if (offset < 0 || offset + 16 > header.bytes.length) return undefined
  // Skips the box's name and the four bytes of version and flags.
  return size(header.bigEndian(offset + 8, 4), header.bigEndian(offset + 12, 4))
}

function svg({ bytes }: Header) {
  const tag = /<svg\b[^>]*/i.exec(new TextDecoder().decode(bytes))?.[0] ?? ""
  // The whitespace before the name keeps `stroke-width` from being taken for `width`.
  const attribute = (name: string) =>
    new RegExp(`\\s${name}\\s*=\\s*["']([^"']*)["']`, "i").exec(tag)?.[1]?.trim() ?? ""
  // "99.5px" becomes 100. A percentage gives NaN and a missing attribute 0; both fail the test
  // below, so the viewBox decides.
  const pixels = (name: string) => Math.ceil(Number(attribute(name).replace(/px$/i, "")))
  const declared = size(pixels("width"), pixels("height"))
  if (declared.width > 0 && declared.height > 0) return declared
  const box = attribute("viewBox")
    .split(/[\s,]+/)
    .map(Number)
  return box.length === 4 && box.every(Number.isFinite) ? size(Math.ceil(box[2]!), Math.ceil(box[3]!)) : undefined
}

/**
 * The Record type makes the compiler demand a reader for each new ImageType.
 */
const READERS: Record<ImageType, (header: Header) => Size | undefined> = {
  "image/jpeg": jpeg,
  "image/png": (header) =>
    header.word(12) === "IHDR" ? size(header.bigEndian(16, 4), header.bigEndian(20, 4)) : undefined,
  "image/gif": (header) => size(header.littleEndian(6, 2), header.littleEndian(8, 2)),
  "image/webp": webp,
  "image/bmp": bmp,
  "image/x-icon": icon,
  "image/avif": boxed,
  "image/heic": boxed,
  "image/svg+xml": svg,
}

export const readImageSize = (type: ImageType, bytes: Uint8Array) => READERS[type](new Header(bytes))

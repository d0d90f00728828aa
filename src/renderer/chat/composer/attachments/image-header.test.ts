/*
 * Builds the opening bytes of small pictures by hand, sniffs their type and lets that type pick
 * the reader that measures them. Many cases expect 300 × 200, since 300 is 1, 44 in big-endian
 * bytes and 44, 1 in little-endian ones, so a reader with the wrong byte order fails. The last
 * table holds content that must stay unrecognised.
 */
import { expect, test } from "vitest"
import { readImageSize } from "./image-size.ts"
import { sniffImageType } from "./image-type.ts"

/** A text gives its characters, a list its bytes. */
const bytes = (...parts: (string | number[])[]) =>
  Uint8Array.from(parts.flatMap((part) => (typeof part === "string" ? [...part].map((c) => c.charCodeAt(0)) : part)))
const zeros = (count: number) => Array<number>(count).fill(0)
/**
 * The first byte of `rest` lands at offset 20, after the chunk's name and length, where the reader
 * expects the payload.
 */
const webp = (chunk: string, ...rest: number[][]) => bytes("RIFF", zeros(4), "WEBP", chunk, zeros(4), ...rest)
const JPEG_FRAME = [0xff, 0xc2, 0, 11, 8, 0, 200, 1, 44, ...zeros(8)]

// The first JPEG segment has 0xff, 0xc0 inside its payload: a reader that searched for markers
// instead of skipping by length would stop at this false frame.
test.each([
  ["image/jpeg", bytes([0xff, 0xd8, 0xff, 0xe0, 0, 10], [0xff, 0xc0, ...zeros(6)], JPEG_FRAME), 300, 200],
  ["image/png", bytes("\x89PNG\r\n\x1a\n", zeros(4), "IHDR", [0, 0, 1, 44, 0, 0, 0, 200]), 300, 200],
  ["image/gif", bytes("GIF89a", [44, 1, 200, 0]), 300, 200],
  ["image/webp", webp("VP8X", zeros(4), [43, 1, 0, 199, 0, 0]), 300, 200],
  ["image/webp", webp("VP8 ", zeros(3), [0x9d, 0x01, 0x2a, 44, 0xc1, 200, 0x40]), 300, 200],
  ["image/webp", webp("VP8L", [0x2f, 43, 0xc1, 0x31, 0x10]), 300, 200],
  ["image/bmp", bytes("BM", zeros(12), [40, 0, 0, 0, 44, 1, 0, 0, 0x38, 0xff, 0xff, 0xff]), 300, 200],
  ["image/bmp", bytes("BM", zeros(12), [12, 0, 0, 0, 44, 1, 200, 0]), 300, 200],
  ["image/x-icon", bytes([0, 0, 1, 0, 2, 0, 16, 16], zeros(30)), 256, 256],
  ["image/avif", bytes(zeros(4), "ftypavif", "ispe", zeros(4), [0, 0, 1, 44, 0, 0, 0, 200]), 300, 200],
  ["image/svg+xml", bytes([0xef, 0xbb, 0xbf], ` <svg stroke-width="2" width="99.5px" height='40'>`), 100, 40],
  ["image/svg+xml", bytes(`<?xml version="1.0"?><SVG width="100%" height="5" viewBox="0 0 24,24">`), 24, 24],
])("%s is recognised and measured (%#)", (type, header, width, height) => {
  const sniffed = sniffImageType(header)
  expect(sniffed).toBe(type)
  expect(readImageSize(sniffed!, header)).toEqual({ width, height })
})

test.each([bytes(), bytes(zeros(4), "ftypmp42"), bytes("<?xml?><svgish/>"), bytes("RIFF", zeros(4), "WAVE")])(
  "other content is no picture (%#)",
  (header) => expect(sniffImageType(header)).toBeUndefined(),
)

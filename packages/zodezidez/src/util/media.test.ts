import { expect, it } from "vitest"
import { isImageAttachment, isMedia, sniffAttachmentMime } from "./media.ts"

it.each([
  ["\x89PNG\r\n\x1a\n", "image/png"],
  ["\xff\xd8\xff\xe0", "image/jpeg"],
  ["GIF89a", "image/gif"],
  ["BM", "image/bmp"],
  ["%PDF-1.7", "application/pdf"],
  ["RIFF\0\0\0\0WEBP", "image/webp"],
  ["RIFF\0\0\0\0WAVE", "text/plain"],
  ["\x89PNG", "text/plain"],
])("the bytes %j speak for %s", (bytes, mime) => {
  expect(sniffAttachmentMime(Buffer.from(bytes, "latin1"), "text/plain")).toBe(mime)
})

it("models see images and PDFs, but no drawings in text form", () => {
  expect(["image/png", "image/svg+xml", "application/pdf", "text/plain"].map(isMedia)).toEqual([
    true,
    true,
    true,
    false,
  ])
  expect(["image/png", "image/svg+xml", "application/pdf"].map(isImageAttachment)).toEqual([true, false, false])
})

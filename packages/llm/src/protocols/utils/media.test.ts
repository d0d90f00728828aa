/*
 * Runs validateMedia on a PNG part and checks its refusals, then both size limits at their edges.
 */
import { expect, test } from "vitest"
import { IMAGE_MIMES, MAX_MEDIA_DECODED_BYTES, validateMedia } from "./media.ts"

const validate = (data: string | Uint8Array) =>
  validateMedia("API", { type: "media", mediaType: "image/png", data }, IMAGE_MIMES)

// "QR==" has the right letters and length, but decodes to the same byte as "QQ==", so only the
// comparison after encoding again refuses it.
test.each([
  ["", "media must contain valid base64"],
  ["QQ=", "media must contain valid base64"],
  ["Q=Q=", "media must contain valid base64"],
  ["QR==", "media must contain canonical base64"],
  ["data:image/png,QQ==", "media data URL must contain valid base64"],
  ["data:image/GIF;base64,QQ==", "media type image/png does not match data URL type image/GIF"],
])("refuses %j", (data, message) => expect(() => validate(data)).toThrow(`API ${message}`))

test("a file of the largest size passes, and one byte more doesn't", () => {
  const { dataUrl } = validate(new Uint8Array(MAX_MEDIA_DECODED_BYTES))
  expect(validate(dataUrl).bytes.length).toBe(MAX_MEDIA_DECODED_BYTES)
  // 20971520 leaves a remainder of 2 when divided by 3, so the text ends in one "=". An "A" in its
  // place adds exactly one byte.
  expect(() => validate(dataUrl.replace(/=$/, "A"))).toThrow("API media exceeds the 20971520 byte decoded limit")
  // Four letters over the limit keep the length a multiple of four, so size is the only thing
  // wrong.
  expect(() => validate("A".repeat(29360132))).toThrow("API media exceeds the 29360128 byte encoded limit")
})

/*
 * Sends each URI through mimeOf and then toPart, and checks which kind of part comes out and what
 * it says.
 */
import { expect, it } from "vitest"
import { mimeOf, toPart } from "./attachment.ts"

// The broken base64 fails validation and falls back to a label. In the plain text, the "%" before
// a space begins no escape and stays.
it.each([
  ["data:image/png;base64,AAAA", { type: "media", mediaType: "image/png" }],
  ["data:image/png;base64,broken!", { text: "[Attached image/png]" }],
  ["data:application/pdf;base64,AAAA", { text: "[Attached application/pdf]" }],
  [`DATA:application/json;base64,${btoa("{}")}`, { text: "[Attached application/json]\n{}" }],
  ["data:text/plain,%D0%B4%D0%B0 100% é", { text: "[Attached text/plain]\nда 100% é" }],
  ["https://example.com/a.png?b.txt", { text: "[Attached image/png: https://example.com/a.png?b.txt]" }],
  ["src/", { text: "[Attached application/x-directory: src/]" }],
])("gives a model %s in a form that is not refused", (uri, expected) => {
  expect(toPart({ uri, mime: mimeOf({ uri }) })).toMatchObject(expected)
})

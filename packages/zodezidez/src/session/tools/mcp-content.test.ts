/*
 * Checks how the answers of MCP servers become text and files, mostly at the edges: padding and
 * line breaks in base64, rounding of sizes, the limit and one byte more. The tables feed plain
 * inputs to pure functions, so the cases don't depend on each other.
 */
import { describe, expect, it } from "vitest"
import { base64Size, formatBytes, formatMcpResourceContent, fromToolResult } from "./mcp-content.ts"

/**
 * The base64 of that many zero bytes, so that a size can be hit exactly.
 */
const blob = (bytes: number) => Buffer.alloc(bytes).toString("base64")
const limit = 10 * 1024 * 1024

// The last text has line breaks, which must not count: six characters, of which four are data,
// make 3 bytes.
it.each([
  ["", 0],
  ["TQ==", 1],
  ["TWE=", 2],
  ["TW\nFu\n", 3],
])("counts the bytes of %j", (text, bytes) => {
  expect(base64Size(text)).toBe(bytes)
})

// Sizes round up, so one byte over 10 MB is written as 11 MB and never looks as if it were within
// the limit.
it.each([
  [1023, "1023 B"],
  [1025, "2 KB"],
  [limit + 1, "11 MB"],
])("writes %i bytes as %s", (bytes, text) => {
  expect(formatBytes(bytes)).toBe(text)
})

describe("a resource", () => {
  // The server "docs" and the URI "doc:1" show up in the text only where an item has no URI or
  // nothing came back.
  const read = (...contents: ReadonlyArray<object>) => formatMcpResourceContent("docs", "doc:1", { contents })
  // The first case has both text and blob: the text wins and no file is attached. A blob of
  // exactly the limit is still attached.
  it.each([
    [[{ uri: "a", mimeType: "text/plain", text: "Hi", blob: "TQ==" }], "Resource: a\nMIME: text/plain\nHi", 0],
    [
      [{ text: "a" }, {}],
      "Resource: doc:1\nMIME: application/octet-stream\na\n\n[MCP resource content without text or blob: doc:1]",
      0,
    ],
    [[{ mimeType: "image/png", blob: blob(limit) }], "[Binary MCP resource attached: doc:1 (image/png)]", 1],
    [
      [{ mimeType: "image/png", blob: blob(limit + 1) }],
      "[Binary MCP resource omitted: doc:1 (image/png, 11 MB) exceeds 10 MB]",
      0,
    ],
    [
      [{ mimeType: "image/svg+xml", blob: "TQ==" }],
      "[Binary MCP resource omitted: doc:1 (image/svg+xml, 1 B) is not a supported attachment type]",
      0,
    ],
    [[], "MCP resource doc:1 from docs returned no contents.", 0],
  ])("of %o reads as text and files", (contents, text, attachments) => {
    const content = read(...contents)
    expect(content.text).toBe(text)
    expect(content).toMatchObject({ contents: contents.length, attachments: { length: attachments } })
  })
})

it("takes texts and files out of a tool's result", () => {
  // The image is of a type that a resource could not attach, and is kept all the same. The audio
  // leaves no trace. The resource gives its text and its file.
  const content = [
    { type: "text", text: "Done" },
    { type: "image", mimeType: "image/tiff", data: "AAAA" },
    { type: "audio", data: "AAAA" },
    { type: "resource", resource: { uri: "a.pdf", text: "Page 1", mimeType: "application/pdf", blob: "AAAA" } },
  ]
  expect(fromToolResult(content)).toEqual({
    texts: ["Done", "Page 1", "[Binary MCP resource attached: a.pdf (application/pdf)]"],
    attachments: [
      { type: "file", mime: "image/tiff", url: "data:image/tiff;base64,AAAA" },
      { type: "file", mime: "application/pdf", url: "data:application/pdf;base64,AAAA", filename: "a.pdf" },
    ],
  })
})

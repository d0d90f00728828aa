/*
 * Checks the way of a staged document from the path that the model names to the text that it gets
 * back. One temporary project, filled while the module loads, serves all the tests. Some go
 * through the tool and so start a real reader process; others call the path check, the spreadsheet
 * reader or the text functions directly. The limits are tried on a named pipe, because a read from
 * it doesn't finish by itself.
 */
import { execFileSync } from "node:child_process"
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import type { ToolContext } from "@zodezidez-ai/plugin"
import { expect, it, vi } from "vitest"
import { boundedDocumentOutput, documentHtmlToText } from "./document-text.ts"
import { readDocumentTool, readInChild } from "./read-document.ts"
import { spreadsheetText } from "./spreadsheet-text.ts"
import { isStagedDocumentPath, stagedDocument } from "./staged-document.ts"
import { docx, stage, xlsx } from "./testing/documents.ts"

const directory = mkdtempSync(join(tmpdir(), "project-"))
const documents = join(directory, ".zodezidez/documents")
const never = new AbortController().signal
/**
 * Calls the tool as the agent server would, with permission granted unless a test passes its own
 * `ask`.
 */
const read = (path: unknown, ask: ToolContext["ask"] = async () => {}) =>
  readDocumentTool.execute({ path }, { directory, abort: never, ask } as ToolContext)

const MIB = 1024 * 1024
// Lies in the project but outside the documents directory, as the target for both ways out: `..`
// and a link.
writeFileSync(join(directory, "secret.csv"), "secret")
stage(directory, "note.txt", "")
// One byte above the limit; the test after the refusals takes the limit itself.
stage(directory, "large.csv", Buffer.alloc(20 * MIB + 1))
symlinkSync(join(directory, "secret.csv"), join(documents, "link.csv"))
mkdirSync(join(documents, "folder.csv"))

// The cases follow the order of the checks in stagedDocument. The last path has outer spaces and
// backslashes, and gets as far as the check of its extension because both are tidied first.
it.each([
  [undefined, "The document path must be workspace-relative."],
  [join(documents, "note.txt"), "The document path must be workspace-relative."],
  [".zodezidez/documents/../../secret.csv", "read_document can only read files under .zodezidez/documents."],
  [".zodezidez/documents/link.csv", "The staged document was not found."],
  [".zodezidez/documents/none.csv", "The staged document was not found."],
  [".zodezidez/documents/folder.csv", "The staged document is not a regular file."],
  [".zodezidez/documents/large.csv", "The staged document exceeds the 20 MB limit."],
  [" .zodezidez\\documents\\note.txt ", "read_document supports PDF, DOCX, XLSX, and CSV files only."],
])("refuses %s", (path, message) => expect(read(path)).rejects.toThrow(message))

it("accepts exactly 20 MiB", async () => {
  const path = stage(directory, "full.csv", Buffer.alloc(20 * MIB))
  expect(await stagedDocument(path, directory)).toMatchObject({ path })
})

// The bytes spell "Да,1". 0xC4 opens a two-byte character in UTF-8, but 0xE0 can't continue it, so
// the strict decoder throws and Windows-1251 takes over.
it("reads a CSV in Windows-1251, but only with permission", async () => {
  const path = stage(directory, "old.csv", Uint8Array.of(0xc4, 0xe0, 0x2c, 0x31))
  const ask = vi.fn().mockRejectedValueOnce(new Error("refused"))
  await expect(read(path, ask)).rejects.toThrow("refused")
  expect(ask).toHaveBeenCalledWith({ permission: "read", patterns: [path], always: ["*"], metadata: {} })
  expect(await read(path)).toEqual({ title: path, output: expect.stringMatching(/\nДа \| 1$/), metadata: { path } })
})

it.each([
  ["with its mark", "\uFEFFДа;1\r\n"],
  ["without a mark", "Да;1\r\n"],
])("reads a CSV in UTF-16 of either byte order, %s", (_, text) => {
  // Without a mark, the six characters give 12 bytes, and the six high bytes are all below 8. They
  // fall on odd places in little endian and on even ones after the swap, so the surplus is 6 or
  // -6, beyond the threshold of 12 / 4 = 3.
  const little = Buffer.from(text, "utf16le")
  for (const bytes of [little, Buffer.from(little).swap16()]) {
    expect(spreadsheetText(bytes, ".csv")).toMatch(/\nДа \| 1$/)
  }
})

// In UTF-8 this is 9 bytes with one below 8. A surplus of 1 stays under 9 / 4, so the text isn't
// taken for UTF-16.
it("reads a CSV with a zero byte for an empty text", () => {
  expect(spreadsheetText(Buffer.from("Да;\0;1\n"), ".csv")).toMatch(/\nДа \| .* \| 1$/)
})

it("begins a line after a page break", async () => {
  // The argument closes the text element, puts a page break into the run and opens a new text
  // element.
  const path = stage(directory, "pages.docx", docx('Чай: 10</w:t><w:br w:type="page"/><w:t>20 чашек'))
  expect((await read(path)).output).toBe("# DOCX\n\nЧай: 10\n20 чашек")
})

it("fails with the reader's error for a damaged file", () =>
  expect(read(stage(directory, "bad.pdf", "no document"))).rejects.toThrow("Invalid PDF"))

// A pipe that nobody writes to keeps the reader waiting for as long as a test needs.
const endless = { file: join(directory, "pipe"), extension: ".csv", maxBytes: 1024 * MIB, maxSeconds: 100 }
execFileSync("mkfifo", [endless.file])

// The resident memory of a Node process is far above 1 MiB, so the first check of the memory ends
// the first case.
it.each([
  [{ maxBytes: MIB }, never, "Reading the document needs too much memory."],
  [{ maxSeconds: 0.1 }, never, "Reading the document took more than 0.1 seconds."],
  [{}, 100, "Reading the document was cancelled."],
])("ends a reader with %j", (limit, abort, message) => {
  // The timer is made here and not in the table, where it would start to run while the tests are
  // still being collected.
  const signal = typeof abort === "number" ? AbortSignal.timeout(abort) : abort
  return expect(readInChild({ ...endless, ...limit }, signal)).rejects.toThrow(message)
})

it("shows 5 sheets, 200 rows and 40 columns, and says what is left out", () => {
  // Each filled row is followed by an empty one, which makes 500 rows. Empty ones are neither
  // shown nor counted, so the note says 250 and the last line shown is number 199, counted from 0.
  // The line break inside each cell must shrink to one space.
  const rows = Array.from({ length: 250 }, (_, row) => [Array.from({ length: 50 }, () => `r\n ${row}`), []]).flat()
  const text = spreadsheetText(xlsx({ a: rows, b: [], c: [[1, null, 3]], d: [], e: [], f: [], g: [] }), ".xlsx")
  expect(text).toContain(`\n${Array(40).fill("r 199").join(" | ")}\n\n[Showing 200 of 250 rows.]\n\n## b\n`)
  expect(text).toContain("## c\nRange: A1:C1\n\n1 |  | 3\n")
  expect(text).toMatch(/## e\n.*\n\n\(empty sheet\)\n\n\[Showing 5 of 7 sheets\.\]$/)
})

// The first case has `&amp;lt;`, which a second round of decoding would turn into `<`.
it.each([
  ["<p>&amp;lt; &lt;b&gt; <br /></p><table><tr><th>a</th><td>b</td></tr></table>", "&lt; <b>\n\n | a | b"],
  [
    "<h1>Цены</h1><ul><li>Чай: 10</li><li>20 <em>чаш</em>ек<ol><li>x</li></ol></li></ul>",
    "Цены\n\nЧай: 10\n\n20 чашек\n\nx",
  ],
])("turns %s into lines and unescapes once", (html, text) => {
  expect(documentHtmlToText(html)).toBe(text)
})

// The closing line break is trimmed before the count, so the first text is exactly at the limit
// and stays whole. The dot in the pattern stands for the thousands separator, which depends on the
// locale.
it("cuts the output after 60000 characters", () => {
  const full = "a".repeat(60_000)
  expect(boundedDocumentOutput(`${full}\r\n`)).toBe(full)
  expect(boundedDocumentOutput(`${full}b`).slice(59_999)).toMatch(
    /^a\n\n\[Document output truncated at 60.000 characters\.\]$/,
  )
})

// The last path contains the directory's name, but not as a whole path segment.
it.each([
  ["C:\\P\\.ZODEZIDEZ\\DOCUMENTS\\A.PDF", true],
  [".zodezidez/documents/a.txt", false],
  ["my.zodezidez/documents/a.pdf", false],
])("takes %s for a staged document: %s", (path, staged) => expect(isStagedDocumentPath(path)).toBe(staged))

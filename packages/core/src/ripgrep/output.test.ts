/*
 * Checks the steps from ripgrep's raw bytes to lines, relative paths and match records, with small
 * limits or made-up records in place of a real run.
 */
import { expect, it } from "vitest"
import { lineReader, parseMatch, relativePath } from "./output.ts"

it("cuts chunks into lines wherever the chunks end, and leaves out overlong ones", () => {
  const read = (text: string, size: number) => {
    const reader = lineReader(10)
    const bytes = Buffer.from(text)
    const lines: Array<string> = []
    for (let at = 0; at < bytes.length; at += size) lines.push(...reader(bytes.subarray(at, at + size)))
    return lines
  }
  for (const size of [1, 3, 7, 100]) {
    // With chunks of 3 bytes, the first ends in the middle of "ö", so bytes have to be joined
    // before they are decoded. "0123456789" has exactly the 10 bytes allowed and stays.
    expect(read("äö\r\n\n0123456789\nlast\nopen", size)).toEqual(["äö", "0123456789", "last"])
  }
  // With chunks of 7, the count of held bytes goes from 5 to 12 and the held part is dropped. The
  // count runs on to the line feed, after which "b" is read as usual.
  for (const size of [1, 3, 7]) expect(read(`a\n${"x".repeat(50)}\nb\n`, size)).toEqual(["a", "b"])
})

it.each([
  ["./a/b.ts", "linux", "a/b.ts"],
  ["././/a", "linux", "a"],
  [".env", "linux", ".env"],
  ["./we\\ird", "linux", "we\\ird"],
  [".\\a\\b.ts", "win32", "a/b.ts"],
] as const)("gives %s under %s as %s", (path, platform, relative) => {
  // Under Linux a backslash can be part of a file's name, so it is kept there and turned into a
  // slash under Windows alone.
  expect(relativePath(path, platform)).toBe(relative)
})

const record = (lines: object, submatches = 1) =>
  JSON.stringify({
    type: "match",
    data: {
      path: { text: "./a.ts" },
      lines,
      line_number: 3,
      absolute_offset: 20,
      submatches: Array.from({ length: submatches }, () => ({ match: { text: "x" }, start: 0, end: 1 })),
    },
  })

it("reads match records and bounds their size", () => {
  const match = (lines: object, submatches?: number) => parseMatch(record(lines, submatches))!
  expect(match({ text: "x\n" })).toEqual({
    entry: { path: "a.ts", type: "file" },
    line: 3,
    offset: 20,
    text: "x\n",
    submatches: [{ text: "x", start: 0, end: 1 }],
  })
  expect(match({ text: "x" }, 150).submatches).toHaveLength(100)
  expect(match({ text: "x".repeat(2000) }).text).toHaveLength(2000)
  expect(match({ text: "x".repeat(2500) }).text).toBe(`${"x".repeat(2000)}...`)
  // The emoji takes two UTF-16 units, which makes 2001. A cut at 2000 would leave half of it, so
  // it goes as a whole.
  expect(match({ text: `${"x".repeat(1999)}😀` }).text).toBe(`${"x".repeat(1999)}...`)
  expect(match({ bytes: Buffer.from([0x78, 0xff]).toString("base64") }).text).toBe("x\uFFFD")
})

it("passes over other records and refuses what is none", () => {
  expect(parseMatch('{"type":"begin","data":{"path":{"text":"./a"}}}')).toBeUndefined()
  expect(() => parseMatch("{")).toThrow("Invalid ripgrep JSON output")
  expect(() => parseMatch('{"type":"match","data":{}}')).toThrow("Invalid ripgrep match output")
  // Both are valid JSON and fail at a single field: text that is a number, and a line number below
  // 1.
  for (const broken of [record({ text: 1 }), record({ text: "x" }).replace('"line_number":3', '"line_number":0')]) {
    expect(() => parseMatch(broken)).toThrow("Invalid ripgrep match output")
  }
})

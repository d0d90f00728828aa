/*
 * Runs the read tool on files that `project` creates for each test, and compares the exact text,
 * metadata and attachments it returns. `call` gives the result of a read that succeeds, while
 * `refusal` gives the message of one that fails. Tables cover the windows of a text file and the
 * refusals; separate tests cover directories, attachments and the instructions added to a result.
 */
import { execFileSync } from "node:child_process"
import { mkdirSync, symlinkSync, truncateSync, writeFileSync } from "node:fs"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { describe, expect } from "vitest"
import { project } from "../testing/file-tools.ts"
import { ReadTool } from "./read.ts"

/**
 * Each line ends in a line feed, and that last feed starts no further line: `lines(10)` counts as
 * 10 lines.
 */
const lines = (count: number, line = "x") => `${line}\n`.repeat(count)
const end = (count: number) => `(End of file - total ${count} lines)`

describe("a text file", () => {
  // Columns: name, file text, window, expected content (undefined where it is too long to spell
  // out) and closing note. In the cut row, 1999 letters and an emoji of two UTF-16 units make 2001
  // units; a cut at 2000 would leave half the emoji, so all of it goes. In the 50 KB row, a line
  // has 1998 bytes and a line feed, as "é" takes two bytes: 25 lines make 49,975 bytes, and a 26th
  // would pass 51,200.
  it.effect.each<readonly [string, string, object, string | undefined, string]>([
    ["is shown in numbered lines", "foo\r\nbar", {}, "1: foo\n2: bar", end(2)],
    ["may be empty", "", {}, "", end(0)],
    ["is shown from a line on", lines(10), { offset: 10 }, "10: x", end(10)],
    ["is shown whole up to 2000 lines", lines(2000), { offset: 0 }, undefined, end(2000)],
    ["is shown in part", lines(2001), {}, undefined, "(Showing lines 1-2000 of 2001. Use offset=2001 to continue.)"],
    ["may not be shown at all", "a\n", { limit: 0 }, "", "(Showing lines 1-0 of 1. Use offset=1 to continue.)"],
    [
      "has its long lines cut between characters",
      `${"x".repeat(1999)}\u{1F600}`,
      {},
      `1: ${"x".repeat(1999)}... (line truncated to 2000 chars)`,
      end(1),
    ],
    [
      "is shown up to 50 KB",
      lines(100, "é".repeat(999)),
      {},
      undefined,
      "(Output capped at 50 KB. Showing lines 1-25. Use offset=26 to continue.)",
    ],
  ])("%s", ([, text, window, shown, note]) => {
    const { call, path } = project({ files: { a: text } })
    return Effect.gen(function* () {
      const { output } = yield* call(ReadTool, { filePath: "a", ...window })
      // The greedy group leaves the last parenthesized note to the third group, and may be empty.
      // Output of another shape gives null, and the destructuring then throws and fails the test.
      const [, content, found] = /<content>\n(.*)\n\n(\(.*\))\n<\/content>$/s.exec(output)!
      expect(output.startsWith(`<path>${path("a")}</path>\n<type>file</type>\n`)).toBe(true)
      expect(found).toBe(note)
      if (shown !== undefined) expect(content).toBe(shown)
    })
  })

  it.effect("comes with the instructions that apply to it, and with what a card shows", () => {
    // The order of the keys matters: it is the order expected in the reminder and in `loaded`,
    // from the nearest folder outwards.
    const instructions = { "/p/x/AGENTS.md": "Instructions from: x", "/p/AGENTS.md": "Instructions from: p" }
    const { call, path, asked } = project({ files: { "x/a": "one\ntwo\nthree\n" }, instructions })
    return Effect.gen(function* () {
      const { title, output, metadata } = yield* call(ReadTool, { filePath: path("x/a"), offset: 2, limit: 1 })
      expect(output).toMatch(/<\/content>\n\n<system-reminder>\n.* x\n\n.* p\n<\/system-reminder>$/)
      expect([title, metadata]).toEqual([
        "x/a",
        {
          preview: "two",
          truncated: true,
          loaded: Object.keys(instructions),
          display: {
            type: "file",
            path: path("x/a"),
            text: "two",
            lineStart: 2,
            lineEnd: 2,
            totalLines: 3,
            truncated: true,
          },
        },
      ])
      // The rule pattern is relative to the project although the call passed an absolute path, and
      // the permission is asked for once.
      expect(asked).toEqual([{ permission: "read", patterns: ["x/a"], always: ["*"], metadata: {} }])
    })
  })
})

it.effect("a directory is listed in order, with what its links lead to", () => {
  const { call, path } = project({ files: { "dir/b": "", "dir/.hidden": "", "dir/C/c": "" } })
  // Link targets are resolved from the folder of the link, so `a` leads to `dir/C` and gets a
  // slash, while `z` leads nowhere and is still listed, without one.
  symlinkSync("C", path("dir/a"))
  symlinkSync("missing", path("dir/z"))
  mkdirSync(path("empty"))
  return Effect.gen(function* () {
    const page = (filePath: string, window: object) =>
      Effect.map(call(ReadTool, { filePath, ...window }), ({ output }) => output.split("<entries>\n")[1])
    // Collation puts `b` before `C/`; a plain comparison of code units would put the capital
    // first.
    expect(yield* page("dir", {})).toBe(".hidden\na/\nb\nC/\nz\n\n(5 entries)\n</entries>")
    expect(yield* page("dir", { offset: 2, limit: 2 })).toBe(
      "a/\nb\n\n(Showing 2 of 5 entries. Use 'offset' parameter to read beyond entry 4)\n</entries>",
    )
    expect(yield* page("empty", {})).toBe("\n\n(0 entries)\n</entries>")
  })
})

it.effect("images and PDFs are attached, and their first bytes count more than their names", () => {
  const { call, refusal, path } = project({ files: { "a.txt": "%PDF-1.7", "b.svg": "<svg/>" } })
  // As latin1 each character becomes one byte; UTF-8 would write `\x89` as two and spoil the PNG
  // signature.
  writeFileSync(path("c.txt"), Buffer.from("\x89PNG\r\n\x1a\n", "latin1"))
  return Effect.gen(function* () {
    const pdf = yield* call(ReadTool, { filePath: "a.txt" })
    expect(pdf.output).toBe("PDF read successfully")
    expect(pdf.attachments).toEqual([
      { type: "file", mime: "application/pdf", url: "data:application/pdf;base64,JVBERi0xLjc=" },
    ])
    expect((yield* call(ReadTool, { filePath: "c.txt" })).attachments).toMatchObject([{ mime: "image/png" }])
    expect((yield* call(ReadTool, { filePath: "b.svg" })).output).toContain("1: <svg/>")
    // Growing the file pads it with zero bytes behind the signature, so it still counts as an
    // image and meets the size limit.
    truncateSync(path("c.txt"), 21 * 1024 * 1024)
    expect(yield* refusal(ReadTool, { filePath: "c.txt" })).toContain("it has 21.0 MiB")
  })
})

// The first row needs a file system that tells upper from lower case, or `Readme.md` would simply
// be found. `a.docx` holds plain text, so its name alone refuses it.
it.effect.each<readonly [string, object, string]>([
  ["a missing file, whose likes are named", { filePath: "Readme.md" }, "Did you mean one of these?\n"],
  ["a file that is binary by name", { filePath: "a.docx" }, "Cannot read binary file: "],
  ["a file with zero bytes", { filePath: "zero" }, "Cannot read binary file: "],
  ["a pipe", { filePath: "pipe" }, "Not a regular file: "],
  ["an offset after the end", { filePath: "README.md", offset: 3 }, "Offset 3 is out of range for this file (1 lines)"],
  ["an offset in an empty file", { filePath: "a", offset: 2 }, "Offset 2 is out of range for this file (0 lines)"],
  ["a negative offset", { filePath: "a", offset: -1 }, "The read tool was called with invalid arguments"],
])("refused: %s", ([, args, message]) => {
  const { refusal, path } = project({ files: { "README.md": "a\n", "a.docx": "a", zero: "a\0", a: "" } })
  // Nobody writes to this pipe, so opening it to read would hang; the test ends because the type
  // is checked first.
  execFileSync("mkfifo", [path("pipe")])
  return Effect.map(refusal(ReadTool, args), (text) => expect(text).toContain(message))
})

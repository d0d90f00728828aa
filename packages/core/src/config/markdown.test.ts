/*
 * Checks how settings are split from the text below them, and how settings that YAML refuses are
 * mended. The table goes through `parse`, which turns to `sanitize` only after a first failure.
 * The later tests call `sanitize` directly, to see exactly which lines it rewrites.
 */
import { describe, expect, it } from "vitest"
import { parse, parseOption, sanitize } from "./markdown.ts"

describe("parse", () => {
  it.each([
    ["no settings", "# Title\n", {}, "# Title\n"],
    ["settings", "---\nmode: primary\nsteps: 3\n---\nBody\n", { mode: "primary", steps: 3 }, "Body\n"],
    ["Windows line ends", "---\r\na: b\r\n---\r\nBody", { a: "b" }, "Body"],
    ["a byte order mark", "\uFEFF---\na: b: c\n---\nBody", { a: "b: c" }, "Body"],
    ["an empty block", "---\n---\nBody", {}, "Body"],
    [
      "a colon in a value",
      "---\ndescription: Use when: reviewing\n---\nBody",
      { description: "Use when: reviewing" },
      "Body",
    ],
    ["a rule that opens nothing", "---\nBody", {}, "---\nBody"],
    ["text between two rules", "---\nhello\n---\nBody", {}, "---\nhello\n---\nBody"],
    ["dashes inside a value", "---\na: x --- y\n---\nBody\n---\n", { a: "x --- y" }, "Body\n---\n"],
  ])("%s", (_, text, data, content) => {
    expect(parse(text)).toEqual({ data, content })
  })

  it("gives up on settings that are broken in another way", () => {
    // The open quote fails twice: its value holds no colon, so the second reading gets the same
    // line.
    const text = '---\na: "open\n---\nBody'
    expect(() => parse(text)).toThrow()
    expect(parseOption(text)).toBeUndefined()
  })
})

describe("sanitize", () => {
  it("rewrites only top-level values that hold a colon", () => {
    // Spared in turn as a comment, blank, indented, a key with a hyphen, quoted, or without a
    // colon in the value.
    const kept = [
      "# note: a: b",
      "",
      "  nested: a: b",
      "my-key: a: b",
      'quoted: "a: b"',
      "single: 'a: b'",
      "plain: a",
      "folded: >",
    ]
    const text = (lines: Array<string>, end = "\n") => ["---", ...lines, "---", "body: a: b"].join(end)
    expect(sanitize(text([...kept, "url : http://x "]))).toBe(text([...kept, "url: |-", "  http://x"]))
    expect(sanitize("a: b: c")).toBe("a: b: c")
  })

  it("joins lines with a plain line feed", () => {
    // Only line ends between settings change; those beside the dashes are copied.
    expect(sanitize("---\r\na: b\r\nc: d: e\r\n---\r\n")).toBe("---\r\na: b\nc: |-\n  d: e\r\n---\r\n")
  })
})

/*
 * Feeds hand-written output to the parsers and compares whole records, so a changed field or order
 * fails a case. No Git process runs here.
 */
import { describe, expect, it } from "vitest"
import { parseLineCount, parseLineCounts, parseNameStatus, parseStatus, primaryRemote } from "./output.ts"

describe("lists from Git", () => {
  it.each([
    ["??", "added"],
    ["A ", "added"],
    ["AU", "modified"],
    [" D", "deleted"],
    ["AD", "modified"],
    [" T", "modified"],
  ])("a file with the status %j is %s", (code, status) => {
    // The name holds a newline to show that only NUL ends an item. The second item has a code but
    // no name, and yields no record.
    expect(parseStatus(`${code} a\nb\0${code} \0`)).toEqual([{ file: "a\nb", code, status }])
  })

  it("have names as they are, and no lines for binary files", () => {
    expect(parseNameStatus("M\0M\0D\0 b\0A\0")).toEqual([
      { file: "M", code: "M", status: "modified" },
      { file: " b", code: "D", status: "deleted" },
    ])
    // `\x00` is spelled out because `\0` may not be followed by a digit. The item after it,
    // `1\t2`, has no path and is dropped.
    expect(parseLineCounts("1\t2\ta\tb\0-\t-\tc\0\t\td\x001\t2\0")).toEqual([
      { file: "a\tb", additions: 1, deletions: 2 },
      { file: "c", additions: 0, deletions: 0 },
      { file: "d", additions: 0, deletions: 0 },
    ])
    expect(parseLineCount("3\t0\t/dev/null => a", "a")).toEqual({ file: "a", additions: 3, deletions: 0 })
    expect(parseLineCount("", "a")).toBeUndefined()
  })
})

it.each([
  [["a", "upstream", "origin"], "origin"],
  [["a", "upstream"], "upstream"],
  [["b", "a"], "b"],
  [[], undefined],
])("of the remotes %j, %j counts", (remotes, expected) => {
  expect(primaryRemote(remotes)).toBe(expected)
})

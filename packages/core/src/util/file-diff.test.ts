/*
 * Tests diffs by undoing them: a patch is right if its reverse turns the new text back into the
 * old one, whatever hunks were chosen. Trimming for display is compared with exact text instead.
 */
import { applyPatch, parsePatch, reversePatch } from "diff"
import { describe, expect, it } from "vitest"
import { fileDiff, trimDiff } from "./file-diff.ts"

const undo = (after: string, patch: string) => applyPatch(after, reversePatch(parsePatch(patch)[0]!))

describe("a patch", () => {
  it.each([
    ["of indented code", "    a\n    b\n", "    a\n    c\n    d\n", 2, 1],
    ["of a file without a last line break", "a", "a\n", 1, 1],
    ["of a new file", "", "a\nb\n", 2, 0],
    ["of an emptied file", "a\nb\n", "", 0, 2],
    ["of line breaks alone", "a\r\nb\r\n", "a\r\nb\n", 1, 1],
  ])("%s can be undone", (_, before, after, additions, deletions) => {
    const { patch, ...counts } = fileDiff("/p/a", before, after)
    expect(counts).toEqual({ additions, deletions })
    expect(undo(after, patch)).toBe(before)
  })

  it("takes no time over lines in another order", () => {
    // 7919 shares no factor with 60,000, so every line number occurs exactly once, in scattered
    // order.
    const lines = Array.from({ length: 60_000 }, (_, index) => `line ${(index * 7919) % 60_000}`)
    const [before, after] = [`${lines.join("\n")}\n`, `${lines.toReversed().join("\n")}\n`]
    // An unbounded search for the shortest diff would outlast the test's time limit.
    const { patch } = fileDiff("/p/a", before, after)
    expect(undo(after, patch)).toBe(before)
  })
})

describe("for people", () => {
  it("code moves to the left as far as all of its lines allow", () => {
    // The indentation goes behind the diff's marker. The blank line has none and must not hold the
    // others back, and the deeper lines keep their two extra spaces.
    const diff = (indent: string) => `--- /p/a\n+++ /p/a\n@@ -1,3 +1,3 @@\n ${indent}a\n \n-${indent}  b\n+${indent}  c`
    expect(trimDiff(diff("    "))).toBe(diff(""))
    expect(trimDiff(diff(""))).toBe(diff(""))
  })
})

/*
 * Pins down how the diff reader tells changes from headers and how it numbers rows, in numbered
 * hunks, in plain text and in the agent's patch format.
 */
import { expect, test } from "vitest"
import { countDiffLines, diffRows, stripDiffHeaders } from "./diff.ts"

/**
 * Folds each row into "number kind text", so a row without a number starts with a space.
 */
const rows = (...lines: string[]) => diffRows(lines.join("\n")).map((row) => `${row.number} ${row.kind} ${row.text}`)

test("rows carry the numbers of their side; headers and notes are hidden", () => {
  const header = ["diff --git a/x b/x", "index 1a2b..3c4d 100644", "--- a/x", "+++ b/x", "@@ -10,2 +12,3 @@ f()"]
  // The hunk starts at 10 and 12. The context line uses up both numbers and shows the new one, so
  // the removal is 11 and the additions are 13 and 14.
  expect(rows(...header, " same", "-old", "+new", "+newer", "\\ No newline at end of file")).toEqual([
    "12 context same",
    "11 remove old",
    "13 add new",
    "14 add newer",
  ])
})

test("without a hunk header every line stands as written", () => {
  expect(rows("-old", "+new")).toEqual([" context -old", " context +new"])
})

test("inside a hunk, lines that look like file headers are changes; after its end they are headers", () => {
  const patch = [
    "--- a.sql",
    "+++ a.sql",
    "@@ -1 +1 @@",
    "--- x",
    "+++ y",
    "--- b.sql",
    "+++ b.sql",
    "@@ -0,0 +1 @@",
    "+z",
  ]
  // A hunk header without counts means one line a side, so "--- x" is still a removal, while "---
  // b.sql" comes after the old side is used up.
  expect(rows(...patch)).toEqual(["1 remove -- x", "1 add ++ y", "1 add z"])
  expect(countDiffLines(patch.join("\n"))).toEqual({ added: 2, removed: 1 })
  expect(diffRows(stripDiffHeaders(patch.join("\n")))).toEqual(diffRows(patch.join("\n")))
})

test("the agent's patch format has no side headers to mistake a change for", () => {
  const patch = "*** Begin Patch\n*** Update File: a.sql\n@@\n--- old note\n+new\n*** End Patch"
  expect(countDiffLines(patch)).toEqual({ added: 1, removed: 1 })
  expect(diffRows(stripDiffHeaders(patch)).map((row) => row.text)).toEqual(["@@", "--- old note", "+new"])
})

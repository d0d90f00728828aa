/*
 * Checks on literal strings, without running Git, how a patch is taken apart by file and how the
 * sum of patches is limited.
 */
import { describe, expect, it } from "vitest"
import { emptyPatch, fileFromPatchChunk, MAX_TOTAL_PATCH_BYTES, PatchBudget, patchesByFile } from "./patch.ts"

describe("the file of a chunk", () => {
  it.each([
    ["+++ b/src/a b.txt\t", "src/a b.txt"],
    ["--- a/old.txt\n+++ /dev/null", "old.txt"],
    ['--- /dev/null\n+++ "b/\\"a\\"\\t\\\\"', '"a"\t\\'],
    ["diff --git a/image b/image\nBinary files differ", "image"],
    ['diff --git "a/\\"x" "b/\\"x"\nold mode 100644', '"x'],
    ['diff --git "a/\\"x" b/y\nrename to y', "y"],
    ["diff --git a", undefined],
  ])("%j is %j", (chunk, file) => {
    expect(fileFromPatchChunk(chunk)).toBe(file)
  })
})

it("takes a patch apart at its headers only, and drops the last file of one that was cut off", () => {
  // The added line holds a header's text behind a `+`, so it must not start a new chunk.
  const a = "diff --git a/a b/a\n--- a/a\n+++ b/a\n@@ -1 +1 @@\n-x\n+diff --git a/x b/x\n"
  const unnamed = "diff --git ?\n"
  const files = ["a", "b"].map((file) => ({ file }))
  const patches = (truncated: boolean) => [...patchesByFile({ text: `${a}${unnamed}${a}`, truncated }, files)]
  expect(patches(false)).toEqual([
    ["a", a + a],
    ["b", unnamed],
  ])
  expect(patches(true)).toEqual([
    ["a", a],
    ["b", unnamed],
  ])
})

it("lets no patch through after the first that does not fit", () => {
  const budget = new PatchBudget()
  // `я` takes two bytes in UTF-8, so each half has 6,000,000 of the 10,000,000 bytes allowed. The
  // second would make 12,000,000, and after it even the small third one is refused.
  const half = "я".repeat(MAX_TOTAL_PATCH_BYTES * 0.3)
  expect(["a", "b", "c"].map((file) => budget.admit(file, file === "c" ? "small" : half))).toEqual([
    half,
    emptyPatch("b"),
    emptyPatch("c"),
  ])
})

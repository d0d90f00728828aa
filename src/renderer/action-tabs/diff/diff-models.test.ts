/*
 * Runs sample patches through the conversion to two texts and compares each side's text together
 * with its line numbers, joined by spaces into one string. The same rows check hunk detection, and
 * a separate test covers carriage returns.
 */
import { expect, test } from "vitest"
import { patchHasHunks, patchToDiffModels, withGitLines } from "./diff-models.ts"

const HEAD = "diff --git a/x b/x\nindex 1a..2b 100644\n--- a/x\n+++ b/x\n"

test.each([
  [
    "hunks far apart",
    `${HEAD}@@ -1,2 +1,2 @@\n a\n-b\n+B\n@@ -10 +10,2 @@ f()\n j\n+k\n`,
    ["a\nb\nj", "1 2 10"],
    ["a\nB\nj\nk", "1 2 10 11"],
  ],
  ["a new file", `${HEAD}@@ -0,0 +1,2 @@\n+a\n+b\n\\ No newline at end of file\n`, ["", ""], ["a\nb", "1 2"]],
  ["lines that look like headers", `${HEAD}@@ -4 +4 @@\n--- a\n+++ b\n`, ["-- a", "4"], ["++ b", "4"]],
  ["CRLF and an empty line", "@@ -1,2 +1,2 @@\n\n-a\r\n+b\r\n", ["\na\r", "1 2"], ["\nb\r", "1 2"]],
  ["a binary file", "diff --git a/x b/x\nBinary files a/x and b/x differ\n", ["", ""], ["", ""]],
  ["nothing", "", ["", ""], ["", ""]],
])("the sides of %s", (_, patch, before, after) => {
  const models = patchToDiffModels(patch)
  expect([models.original, models.originalLineNumbers.join(" ")]).toEqual(before)
  expect([models.modified, models.modifiedLineNumbers.join(" ")]).toEqual(after)
  // Empty new numbers can stand for "no hunks" only because no row here removes a file's whole
  // content.
  expect(patchHasHunks(patch)).toBe(after[1] !== "")
})

test("a lone carriage return makes no line of its own", () => {
  // The last `\r` goes because joining the lines has already taken the `\n` that followed it.
  expect(withGitLines("a\rb\r\nc\r")).toBe("a␍b\r\nc")
})

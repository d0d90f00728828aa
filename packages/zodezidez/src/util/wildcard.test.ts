/*
 * Checks which pattern's value is picked, for plain text and for commands in pieces.
 */
import { expect, it } from "vitest"
import * as Wildcard from "./wildcard.ts"

it.each([
  ["git push origin", 3],
  ["git status", 2],
  ["make all", 1],
])("takes the longest pattern that fits %j", (text, value) => {
  expect(Wildcard.all(text, { "git push *": 3, "*": 1, "git *": 2 })).toBe(value)
})

// Both patterns have two characters, and "a*" sorts after "*b".
it("takes the last by name of equally long patterns, and nothing where none fits", () => {
  expect(Wildcard.all("ab", { "a*": "start", "*b": "end" })).toBe("start")
  expect(Wildcard.all("c", { "a*": "start" })).toBeUndefined()
})

// A lone "*" asks for no word at all. In the fifth row "a*" takes "add", after which no "push" is
// left.
it.each([
  ["git push", ["-C", "x", "push", "--force"], true],
  ["git push", ["pull"], false],
  ["git", ["anything"], true],
  ["git * push", ["push"], true],
  ["git a* push", ["push", "add"], false],
  ["g?t a* *b", ["ab", "b"], true],
  ["hg", [], false],
])("reads %j as words for git %j", (pattern, tail, fits) => {
  expect(Wildcard.allStructured({ head: "git", tail }, { [pattern]: true })).toBe(fits ? true : undefined)
})

/*
 * Checks how expand puts a user's arguments into a template, and which parts come out as shell
 * commands. The pieces are joined into one string, with sh(...) around each that would run, so
 * that a row can compare both at once.
 */
import { expect, it } from "vitest"
import { expand } from "./command-template.ts"

const words = (template: string, given: string, isLiteral = false) =>
  expand(template, given, isLiteral)
    .map((piece) => ("text" in piece ? piece.text : `sh(${piece.shell})`))
    .join("")

it.each<[template: string, given: string, text: string]>([
  ["Fix $1 in $2", 'a "b c" d', "Fix a in b c d"],
  ["Fix $1 in $2", "a", "Fix a in "],
  ["Look at $1", "[Image 1] 'b c'", "Look at [Image 1] b c"],
  ["Say $ARGUMENTS", '"x y" z', 'Say "x y" z'],
  ["Review", "x y", "Review\n\nx y"],
  ["Review", " ", "Review"],
  // What a user types stays what it is.
  ["Say $1", "$2 $ARGUMENTS $& !`rm -rf .`", "Say $2 $ARGUMENTS $& !`rm -rf .`"],
  ["Log: !`git log $1` and !`date`.", "main", "Log: sh(git log main) and sh(date)."],
])("%j with the arguments %j", (template, given, text) => {
  expect(words(template, given)).toBe(text)
})

it("runs nothing that others have written", () => {
  // A literal template still has its $1 filled in, but its !`date` stays text.
  expect(words("!`date` $1", "now", true)).toBe("!`date` now")
})

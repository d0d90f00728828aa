/*
 * Checks replace from both sides: which loosely given old texts still find their place and what is
 * then written, and which ones must fail and with what advice. Most cases are rows of content, old
 * text, new text and the expected content or part of the message. Two matchers are also called
 * directly, because replace alone wouldn't show which of them found a block. The last case guards
 * the running time on a long file.
 */
import { describe, expect, it } from "vitest"
import { replace } from "./replace.ts"
import { BlockAnchorReplacer, ContextAwareReplacer } from "./replacers.ts"

/**
 * Functions made here differ in one middle line only, so their outer lines match any other one and
 * the middle has to decide.
 */
const functionOf = (middle: string) => `function f() {\n  const a = 1\n  ${middle}\n  return a\n}\n`

describe("an old text is found", () => {
  // The new text "$&" would stand for the match itself in String.replace; here it must come out as
  // written.
  it.each<readonly [string, string, string, string, string]>([
    ["as it is", "x = 1\ny = 2\n", "y = 2", "y = $&", "x = 1\ny = $&\n"],
    ["without its indentation", "    a\n    b\n", "a\nb", "c", "    c\n"],
    ["with a line break at its end", "    a\n    b\nz\n", "a\nb\n", "c", "    c\nz\n"],
    ["in a file with CR LF, whose line breaks all stay", "  a\r\n  b\r\nz\r\n", "a\r\nb", "c", "  c\r\nz\r\n"],
    ["from its first word on, and goes with its indentation", "  a\n  b\n", "a\n", "", "  b\n"],
    ["with other spaces inside a line", "  if   (a) b\n", "if (a) b", "c", "  c\n"],
    ["with other spaces as a part of a line", "x; if   (a)  b; y\n", "if (a) b", "c", "x; c; y\n"],
    ["with escapes for line breaks", "a\nb\nc\nd\ne\n", "a\\nb\\nc", "z", "z\nd\ne\n"],
    ["with blanks around it", "let a = b\n", "  a = b \n", "c", "let c\n"],
    ["as it is, and a new line of blanks stands as given", "a\n\nb\n", "a\n\nb", "a\n  \nb", "a\n  \nb\n"],
    ["as it is, and new lines are indented as given", "  a\nb\n", "a", "c\n d", "  c\n d\nb\n"],
    ["without its indentation, and has a new line of blanks", "\ta\n\n\tb\n", "a\n\nb", "a\n  \nb", "\ta\n  \n\tb\n"],
  ])("%s", (_, content, oldString, newString, expected) => {
    expect(replace(content, oldString, newString)).toBe(expected)
  })

  it.each([
    ["saved since", "timeout = 60"],
    ["misremembered", "timeout  =  thirty"],
  ])("and a line that the model leaves alone stays as it was %s", (_, line) => {
    // The file is indented and its third line differs from what the block remembers. Only the name
    // line differs between the old and the new block, so the file's own third line must survive,
    // and the added size line must take the two blanks of its neighbour.
    const file = (last: string) => `[server]\n  port = 80\n  ${line}\n  ${last}\n\n[client]\n`
    const block = (last: string) => `[server]\nport = 80\ntimeout = 30\n${last}\n\n[client]`
    expect(replace(file("name = a"), block("name = a"), block("name = b\nsize = 1"))).toBe(file("name = b\n  size = 1"))
  })

  // In the first row four blanks of the model stand for one tab of the file, so a new line with
  // eight gets two tabs. In the last one the file mixes its line ends, and new lines take the
  // plain one of the place they go to, not the CR LF above it.
  it.each([
    ["the indentation", "if a:\n\tb\n", "if a:\n    b", "if a:\n    b\n    c\n        d", "if a:\n\tb\n\tc\n\t\td\n"],
    ["the escapes", 'x("a", "b")\n', 'x(\\"a\\", \\"b\\")', 'x(\\"a\\", \\"c\\n\\")', 'x("a", "c\\n")\n'],
    ["the line end", "a\r\nb\nc\n", "b\nc", "d\ne\nc", "a\r\nd\ne\nc\n"],
  ])("and new lines have %s of the file", (_, content, oldString, newString, expected) => {
    expect(replace(content, oldString, newString)).toBe(expected)
  })

  // The old text "x \t" isn't in the file as given, so a looser reading finds x on its own line
  // and inside others, but must leave x2 alone.
  it.each([
    ["and the new text stands as it is", "x = 1\ny = x\n", "x", "$&", "$& = 1\ny = $&\n"],
    ["however it is indented", "    a\n    b\nz\n  a\n  b\n", "a\nb", "c", "    c\nz\n  c\n"],
    ["on lines of its own and within others", "f(x)\n  x\n  x = x2\n", "x \t", "y", "f(y)\n  y\n  y = x2\n"],
  ])("everywhere when asked for, %s", (_, content, oldString, newString, expected) => {
    expect(replace(content, oldString, newString, true)).toBe(expected)
  })
})

describe("nothing is replaced", () => {
  // The last column need only be a part of the message. For the refused span, the old text is one
  // line with written-out escapes and the match has four: 4 reaches the limit of max(1 + 3, 1 *
  // 2). The three-line match in the table of found texts stays below it.
  it.each([
    ["when nothing would change", "a", "a", "a", "No changes to apply"],
    ["for an empty old text", "a", "", "b", "oldString cannot be empty"],
    ["for blanks that aren't there", "a\nb\n", " \t", "b", "Could not find oldString"],
    ["when the text isn't there", "a\n", "b", "c", "Could not find oldString"],
    ["when it is there twice", "x = 1\ny = x\n", "x", "z", "Found multiple matches"],
    ["when it is there twice, however indented", "  x\n  y\n    x\n    y\n", "x\ny", "z", "Found multiple matches"],
    ["when it is there twice, however spaced", "f(a,  b)\nf(a,   b)\n", "f(a, b)", "z", "Found multiple matches"],
    ["when much more would go than was given", "a\nb\nc\nd\ne\n", "a\\nb\\nc\\nd", "z", "Refusing replacement"],
    ["when a line would go that wasn't given", "a\nX\nb\n", "a\nb\n", "c", "Could not find oldString"],
    ["within a word", "port = 8080\n", "port = 80\n", "port = 443\n", "Could not find oldString"],
    ["within a number", "port = 80.5\n", "port = 80\n", "port = 443\n", "Could not find oldString"],
    ["at the end of another line", "f({})\ng()\n", "  })\ng()", "  })\nh()", "Could not find oldString"],
    ["at the end of a number", "size = 3.5\n", "5 ", "6 ", "Could not find oldString"],
    [
      "when the user has changed the same line",
      functionOf("use(a, b)"),
      functionOf("use(a, c)").trim(),
      functionOf("use(a, d)").trim(),
      "You expected:\n  use(a, c)\nThe file has:\n  use(a, b)\nRead the file again",
    ],
    [
      "when the old text is as much like another place",
      `${functionOf("one()")}${functionOf("two()")}`,
      functionOf("six()"),
      "",
      "Could not find oldString",
    ],
    ["when one of two middle lines wasn't given", "a\nM\nX\nb\n", "a\nM\nb", "c", "Could not find oldString"],
  ])("%s", (_, content, oldString, newString, message) => {
    expect(() => replace(content, oldString, newString)).toThrow(message)
  })
})

// The id of id.x is followed by a point and a letter, so it counts as cut within a word and is no
// place. It is still found among what the other two places leave over, and replacing only those
// would rename half of the uses.
it("nothing is replaced everywhere when some of the places may be parts of a name", () => {
  expect(() => replace("id = 1\nf(id, id.x)\n", "id\t", "key", true)).toThrow("Could not find oldString")
})

describe("between matching outer lines", () => {
  const block = (...middle: ReadonlyArray<string>) => ["{", ...middle, "}"].join("\n")

  it("the most similar block wins, if no other has as many of the lines", () => {
    // Both blocks have the same outer lines. "gamme" is one letter away from "gamma", so the
    // second block wins; "one" and "two" are like neither. With a third block that also has
    // "alpha", two blocks share one exact line, and nothing is chosen.
    const content = [block("beta", "delta"), block("alpha", "gamma")].join("\n")
    expect([...BlockAnchorReplacer(content, block("alpha", "gamme"))]).toEqual([block("alpha", "gamma")])
    expect([...BlockAnchorReplacer(content, block("one", "two"))]).toEqual([])
    expect([...BlockAnchorReplacer(`${content}\n${block("alpha", "zeta")}`, block("alpha", "gamme"))]).toEqual([])
  })

  it("half of the lines are enough when there are as many", () => {
    // Two of the four middle lines are equal and the others are quite different: too little for
    // the first matcher, enough for the second. That one wants equal line counts, so a block with
    // three middle lines gives nothing.
    const content = block("one", "two", "xxxxx", "yyyyy")
    const find = block("one", "two", "three", "four")
    expect([...BlockAnchorReplacer(content, find)]).toEqual([])
    expect([...ContextAwareReplacer(content, find)]).toEqual([content])
    expect([...ContextAwareReplacer(block("one", "two", "three"), find)]).toEqual([])
  })
})

it("a long file is searched to the end in no time", () => {
  // The text repeats every 100 lines apart from its indentation, so the start of the searched
  // block recurs all through the file, while its last line, "missing", is nowhere. No matcher can
  // stop early with a match.
  const line = (index: number) => `${" ".repeat(index % 7)}{ line: ${index % 100}, path: "a\\b" }`
  const content = Array.from({ length: 50_000 }, (_, index) => line(index)).join("\n")
  const find = `${content.split("\n").slice(200, 260).join("\n")}\nmissing`
  // Comparing every block of lines afresh would outlast the test's time limit.
  expect(() => replace(content, find, "")).toThrow("Could not find oldString")
})

/*
 * Pins down how configuration text is edited. Most cases compare the whole resulting string, so a
 * comment, comma or line end in the wrong place fails as surely as a wrong value. They go from
 * single keys to list items, then to references that aren't valid JSON. The last test patches
 * several leaves at once and parses the result, because there the values count more than the
 * layout.
 */
import { parse } from "jsonc-parser"
import { describe, expect, it } from "vitest"
import { patchJsonc, setValue } from "./edit.ts"

/**
 * Adds a line feed after the last line too, so an edit that takes it away is noticed.
 */
const lines = (...texts: Array<string>) => `${texts.join("\n")}\n`

describe("setValue", () => {
  // A row holds its name, the text, the path, the value and the expected text. `undefined` as the
  // value asks for removal.
  it.each([
    [
      "adds a key and leaves every comment where it belongs",
      lines("{", "  // about a", '  "a": 1 // one', "  // old", "}"),
      ["b"],
      { c: [1] },
      lines(
        "{",
        "  // about a",
        '  "a": 1, // one',
        '  "b": {',
        '    "c": [',
        "      1",
        "    ]",
        "  }",
        "  // old",
        "}",
      ),
    ],
    [
      "keeps a trailing comma",
      lines("{", '    "a": 1, // one', "}"),
      ["b"],
      2,
      lines("{", '    "a": 1, // one', '    "b": 2,', "}"),
    ],
    ["creates the objects on the way", "{}", ["a", "b"], 1, '{\n  "a": {\n    "b": 1\n  }\n}'],
    ["fills an object that holds a comment", "{ // none\n}", ["a"], 1, '{ // none\n  "a": 1\n}'],
    ["stays on the line of its neighbours", '{"a":{"b":1}}', ["a", "c"], { d: 2 }, '{"a":{"b":1, "c": {"d":2}}}'],
    ["replaces a value alone", '{"a": {"b": 1}, /* x */ "b": 2}', ["a"], 3, '{"a": 3, /* x */ "b": 2}'],
    ["replaces a plain value by an object", '{\n  "a": true\n}', ["a", "b"], 1, '{\n  "a": {\n    "b": 1\n  }\n}'],
    ["changes the key that counts", '{"a": 1, "a": 2}', ["a"], 3, '{"a": 1, "a": 3}'],
    [
      "keeps Windows line ends",
      '{\r\n  "a": 1\r\n}',
      ["b"],
      { c: 1 },
      '{\r\n  "a": 1,\r\n  "b": {\r\n    "c": 1\r\n  }\r\n}',
    ],
    [
      "keeps tabs",
      lines("{", '\t"a": {', '\t\t"b": 1', "\t}", "}"),
      ["c"],
      { d: {} },
      lines("{", '\t"a": {', '\t\t"b": 1', "\t},", '\t"c": {', '\t\t"d": {}', "\t}", "}"),
    ],
    [
      "removes a key with its line",
      lines("{", '  "a": 1, // one', '  "b": 2, // two', '  "c": 3', "}"),
      ["b"],
      undefined,
      lines("{", '  "a": 1, // one', '  "c": 3', "}"),
    ],
    [
      "removes the last key with the comma before it",
      lines("{", '  "a": 1, // one', '  "b": 2', "}"),
      ["b"],
      undefined,
      lines("{", '  "a": 1 // one', "}"),
    ],
    [
      "removes the comma that begins the next line",
      lines("{", '    "a": 1', '  , "b": 2', "}"),
      ["a"],
      undefined,
      lines("{", '   "b": 2', "}"),
    ],
    ["removes the last key with the comma after it", '{"a": 1, "b": 2, }', ["b"], undefined, '{"a": 1, }'],
    ["removes a key between others", '{"a": 1, "b": 2, "c": 3}', ["b"], undefined, '{"a": 1, "c": 3}'],
    ["has nothing to remove", '{"a": 1}', ["a", "b"], undefined, '{"a": 1}'],
  ])("%s", (_, text, path, value, expected) => {
    expect(setValue(text, path, value)).toBe(expected)
  })

  const list = lines("{", '  "a": [', "    // first", '    "x", // one', '    "{env:Y}", // two', '    "z"', "  ]", "}")
  // The append case replaces this tail as a whole, because "z" gains a comma besides the new line
  // after it.
  const last = lines('    "z"', "  ]", "}")
  // For "one between others" the lists agree on one item at the start and two at the end. No old
  // item is left between them, so "n" goes in behind "x" and its comment.
  it.each([
    ["one more at the end", ["x", "{env:Y}", "z", "n"], list.replace(last, lines('    "z",', '    "n"', "  ]", "}"))],
    ["one more at the start", ["n", "x", "{env:Y}", "z"], list.replace("[\n", '[\n    "n",\n')],
    ["one between others", ["x", "n", "{env:Y}", "z"], list.replace("// one\n", '// one\n    "n",\n')],
    ["one less", ["x", "z"], list.replace('    "{env:Y}", // two\n', "")],
    ["another in the place of one", ["x", "n", "z"], list.replace("{env:Y}", "n")],
    ["the same items", ["x", "{env:Y}", "z"], list],
  ])("changes a list item by item: %s", (_, value, expected) => {
    expect(setValue(list, ["a"], value)).toBe(expected)
  })

  // The first row takes two rounds. "x" goes first because the wanted "y" stands further on, and
  // then "z" becomes "n". In the last row the bare reference equals the text "{env:N}", so only
  // the 2 changes. The empty path means that the list is the root.
  it.each([
    ['["x", /* y */ "y", "z"]', ["y", "n"], '[/* y */ "y", "n"]'],
    ['["x", // one\n "y"]', ["x"], '["x" // one\n]'],
    ['["x", "y", // two\n // three\n "z"]', ["x", "z"], '["x",\n // three\n "z"]'],
    ["[{env:N}, 2]", ["{env:N}", 3], "[{env:N}, 3]"],
  ])("changes the list %j to %j", (text, value, expected) => expect(setValue(text, [], value)).toBe(expected))

  it("reads past references, inside texts and in place of values", () => {
    // A bare reference would break the JSON. The parser sees digits of the same length instead, so
    // its offsets still fit the real text, to which the edits are applied.
    const text = lines("{", '  "key": "{env:KEY}",', '  "timeout": {env:TIMEOUT}, // {file:x}', '  "model": "a"', "}")
    expect(setValue(text, ["model"], "b")).toBe(text.replace('"a"', '"b"'))
    expect(setValue(text, ["timeout"], 5)).toBe(text.replace("{env:TIMEOUT}", "5"))
  })
})

it("patches leaf by leaf", () => {
  const text = '{\n  // mine\n  "agent": { "x": { "steps": 1 } },\n  "share": "auto"\n}'
  // `y` has no leaf and so isn't created, while `share: undefined` takes an existing key out.
  const patched = patchJsonc(text, { agent: { x: { color: "info" }, y: {} }, share: undefined, plugin: ["a"] })
  expect(parse(patched)).toEqual({ agent: { x: { steps: 1, color: "info" } }, plugin: ["a"] })
  expect(patched).toContain("// mine")
  // Without a leaf no edit is made, so even the missing `other` isn't added and the text stays the
  // same to the character.
  expect(patchJsonc(text, { agent: {}, other: {} })).toBe(text)
})

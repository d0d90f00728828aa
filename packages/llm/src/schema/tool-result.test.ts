/*
 * Checks how bare values are wrapped as results, how results become outputs and come back, and how
 * values of awkward kinds get a text. The cases are mostly tables of a value and what it should
 * turn into, including those where the way back gives another type than the one that went in.
 */
import type { ToolContent } from "@zodezidez/schema/llm"
import { describe, expect, it } from "vitest"
import { ToolOutput, ToolResultValue, toolResultText } from "./tool-result.ts"

const text: ToolContent = { type: "text", text: "t" }
const file: ToolContent = { type: "file", uri: "data:text/plain;base64,eA==", mime: "text/plain" }

it.each<{ value: unknown; type?: ToolResultValue["type"]; result: ToolResultValue }>([
  { value: "s", result: { type: "json", value: "s" } },
  { value: [text], type: "content", result: { type: "content", value: [text] } },
  { value: "s", type: "content", result: { type: "content", value: [] } },
  { value: { type: "text", value: 1 }, type: "json", result: { type: "text", value: 1 } },
  { value: { type: "text" }, result: { type: "json", value: { type: "text" } } },
])("wraps $value as $result", ({ value, type, result }) => {
  expect(ToolResultValue.make(value, type)).toEqual(result)
})

// An output doesn't remember its type, so `toResultValue` chooses one by the content: no parts
// give `json`, a single text gives `text`, and a file or several parts stay `content`.
describe("a result that becomes an output and a result again", () => {
  it.each<[ToolResultValue, ToolResultValue]>([
    [
      { type: "json", value: { a: 1 } },
      { type: "json", value: { a: 1 } },
    ],
    [
      { type: "text", value: 42 },
      { type: "text", value: "42" },
    ],
    [
      { type: "content", value: [] },
      { type: "json", value: {} },
    ],
    [
      { type: "content", value: [text] },
      { type: "text", value: "t" },
    ],
    [
      { type: "content", value: [file] },
      { type: "content", value: [file] },
    ],
    [
      { type: "content", value: [text, text] },
      { type: "content", value: [text, text] },
    ],
  ])("%j becomes %j", (before, after) => {
    expect(ToolOutput.toResultValue(ToolOutput.fromResultValue(before)!)).toEqual(after)
  })

  it("is no output when it was an error", () => {
    expect(ToolOutput.fromResultValue({ type: "error", value: "x" })).toBeUndefined()
  })
})

it("gives every value a text", () => {
  const cycle: Record<string, unknown> = {}
  cycle.self = cycle
  // `JSON.stringify` throws on the cycle and the bigint and returns undefined for undefined and
  // the symbol, so both fallbacks are reached.
  for (const value of [cycle, undefined, 1n, Symbol("s"), Object.create(null)]) {
    expect(toolResultText(value)).toEqual(expect.any(String))
  }
  expect(toolResultText({ a: [1] })).toBe('{"a":[1]}')
})

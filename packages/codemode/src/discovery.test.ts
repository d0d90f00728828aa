// How a model learns of its tools: types, instructions and search.
import { Effect, Schema } from "effect"
import { expect, it } from "vitest"
import * as CodeMode from "./codemode.ts"
import { manyTools, tangled } from "./testing/many-tools.ts"
import { outcome, tool } from "./testing/run.ts"
import type { JsonSchema } from "./tool.ts"
import { jsonSchemaToTypeScript, toTypeScript } from "./tool-schema.ts"

const string = { type: "string" }
const ref = (name: string) => ({ $ref: `#/$defs/${name}` })
const doubling = Object.fromEntries(
  Array.from({ length: 40 }, (_, n) => [n, n === 39 ? string : { anyOf: [ref(`${n + 1}`), ref(`${n + 1}`)] }]),
)

it.each<[JsonSchema, string]>([
  [{ type: ["integer", "null"] }, "number | null"],
  [{ type: "array", items: [string] }, "Array<unknown>"],
  [{ oneOf: [{ const: null }, { enum: ["a", 1] }] }, 'null | "a" | 1'],
  [{ anyOf: [string, {}] }, "unknown"],
  [{ anyOf: [{ type: "object" }, { type: "array" }] }, "{}"],
  [{ allOf: [{ enum: [1, 2] }, {}, { type: "number" }] }, "(1 | 2) & number"],
  [{ allOf: [string, { items: ref("none") }] }, "unknown"],
  [{ ...ref("a~1b"), $defs: { "a/b": string } }, "string"],
  [{ ...ref("toString"), $defs: {} }, "unknown"],
  [{ ...ref("node"), $defs: { node: { type: "array", items: ref("node") } } }, "Array<unknown>"],
  [{ type: "object", properties: { a: null } }, "unknown"],
  [tangled, "unknown"],
  [{ allOf: [ref("0")], $defs: doubling }, "unknown"],
  [
    {
      properties: {
        $a: { ...string, description: "Ends */ here", default: "x" },
        "b-c": { anyOf: [{ properties: { d: string } }, { type: "null" }], deprecated: true },
      },
      required: ["$a"],
      additionalProperties: { type: "boolean" },
    },
    `{
  /**
   * Ends * / here
   * @default "x"
   */
  $a: string,
  /** @deprecated */
  "b-c"?: {
      d?: string,
    } | null,
  [key: string]: boolean,
}`,
  ],
])("writes schema %# as a type", (schema, type) => {
  expect(jsonSchemaToTypeScript(schema)).toBe(type)
})

it("writes either side of a schema object", () => {
  expect([false, true].map((decoded) => toTypeScript(Schema.NumberFromString, decoded))).toEqual(["string", "number"])
})

it("lets namespaces take turns with their cheapest tools, and lists these in the order of the tree", () => {
  const of = (description: string) => tool(() => Effect.void, description)
  const tools = { b: { dear: of("x".repeat(121)), z: of("Zed\nmore"), y: of("") }, a: { big: of("y".repeat(100)) } }
  const listing = (catalogBudget: number) =>
    CodeMode.make({ tools, discovery: { catalogBudget } }).instructions().split("## Available tools ")[1]
  expect(listing(25)).toBe(`(PARTIAL - 2 of 4 shown; find the rest with tools.$codemode.search)

- a (1 tool, none shown)
- b (3 tools, 2 shown)
  - tools.b.z(input: {}): Promise<unknown> // Zed
  - tools.b.y(input: {}): Promise<unknown>

Search returns complete callable signatures:
- tools.$codemode.search(input: {
  query?: string,
  namespace?: string,
  limit?: number,
  offset?: number,
}): Promise<{
  items: Array<{
      path: string,
      description: string,
      signature: string,
    }>,
  remaining: number,
  next: {
      offset: number,
    } | null,
}>`)
  expect(listing(2000)).toMatch(/^\(COMPLETE.* \/\/ x{119}\.\.\.\n/s)
  expect(CodeMode.make().instructions()).toMatch(/^[^\n]+\n\n## Language.*No tools are currently available\.$/s)
})

it("shows a part of two hundred tools", () => {
  expect(CodeMode.make({ tools: manyTools }).instructions()).toMatch(/PARTIAL - \d+ of 200 shown/)
})

it.each<[string, unknown]>([
  ["query: 'createIssues', limit: 1, offset: undefined", [["tools.tracker.create_issue"], 198, { offset: 1 }]],
  ["query: ' tools[\"my-notes\"].create_note '", [['tools["my-notes"].create_note'], 0, null]],
  ["query: 'tools.tracker.list_1'", [["tools.tracker.list_1"], 0, null]],
  ["namespace: 'tracker', offset: 198", [["tools.tracker.tangled"], 0, null]],
  ["query: 'nothing'", [[], 0, null]],
  ["limit: 0", expect.stringMatching(/^InvalidToolInput/)],
])("searches with %s", async (input, found) => {
  const code = `const { items, remaining, next } = await tools.$codemode.search({ ${input} })
    return [items.map(({ path }) => path), remaining, next]`
  expect(await outcome(code, { tools: manyTools })).toEqual(found)
})

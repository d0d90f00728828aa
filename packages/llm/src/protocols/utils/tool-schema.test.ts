/*
 * Compares the rewritten tool schemas for Gemini, Moonshot and OpenAI with the exact result
 * expected. toStrictEqual also fails on a key that is left behind with the value undefined. The
 * OpenAI rows leave out `type: "object"`, which the last line adds to each expectation.
 */
import { expect, test } from "vitest"
import { gemini, moonshot, openAI } from "./tool-schema.ts"

const text = { type: "string" }
const number = { type: "number" }

// In the last row `empty` vanishes as an object without properties, so `required` must lose it
// too.
test.each([
  [
    { type: ["string", "null"], enum: [1, null], title: "x" },
    { ...text, nullable: true, enum: ["1", "null"] },
  ],
  [
    { type: "integer", enum: [1], required: ["a"] },
    { ...text, enum: ["1"] },
  ],
  [{ ...number, const: 2 }, number],
  [{ type: "array" }, { type: "array", items: text }],
  [{ anyOf: [{ const: "a" }, { type: "object" }, true] }, { anyOf: [{ enum: ["a"] }] }],
  [{ type: "object", properties: {} }, {}],
  [
    { type: "object", properties: { a: text, empty: { type: "object" } }, required: ["a", "empty", "toString"] },
    { type: "object", properties: { a: text }, required: ["a"] },
  ],
])("Gemini: %j", (schema, projected) => expect(gemini(schema)).toStrictEqual(projected))

// A tuple of one member becomes that member, a tuple of two an `anyOf`.
test.each([
  [{ properties: { a: { $ref: "#/a", description: "x" } } }, { properties: { a: { $ref: "#/a" } } }],
  [{ prefixItems: [text], unevaluatedItems: false }, { items: text }],
  [{ prefixItems: [text], items: [text, number] }, { items: { anyOf: [text, number] } }],
])("Moonshot: %j", (schema, projected) => expect(moonshot(schema)).toStrictEqual(projected))

// Where two schemas define `a`, the earlier one wins: text stays although a later variant says
// number. The `required` of a variant isn't carried to the root.
test.each([
  [
    { properties: { a: { description: "x", anyOf: [text, { type: "null" }] } } },
    { properties: { a: { description: "x", ...text } } },
  ],
  [
    { anyOf: [{ properties: { a: text } }, { properties: { a: number, b: number } }] },
    { properties: { a: text, b: number }, additionalProperties: false },
  ],
  [
    { properties: { a: text }, anyOf: [{ required: ["a"] }, { properties: { a: number, b: number } }] },
    { properties: { a: text, b: number }, additionalProperties: false },
  ],
])("OpenAI: %j", (schema, projected) => expect(openAI(schema)).toStrictEqual({ type: "object", ...projected }))

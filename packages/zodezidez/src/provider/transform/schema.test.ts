/*
 * Runs schema on small inputs and compares the whole result, one group for each dialect. The model
 * built for a case decides which rewritings take part: the SDK package selects OpenAI's, while the
 * model id selects those for Kimi and Gemini. The last test covers a model that needs two
 * rewritings in a row and one that needs none.
 */
import { describe, expect, it } from "vitest"
import { model } from "../../testing/provider.ts"
import { schema } from "./schema.ts"

const text = { type: "string" }

describe("OpenAI", () => {
  // The package brings in OpenAI's rewriting here; the id gpt-5 plays no part in that choice.
  const openai = model("gpt-5", { npm: "@ai-sdk/openai" })
  it.each([
    [
      { type: "string", format: "uri", minLength: 1, title: "t", description: "d" },
      { type: "string", description: "d" },
    ],
    [{ minimum: 1 }, { type: "number" }],
    [{ format: "date" }, text],
    [{ description: "d" }, {}],
    [{ const: "a" }, { enum: ["a"], type: "string" }],
    [{ enum: [1, 2] }, { enum: [1, 2], type: "number" }],
    [{ enum: ["a", 1, null] }, { enum: ["a", 1, null], type: ["string", "number", "null"] }],
    [{ type: "object" }, { type: "object", properties: {} }],
    [{ type: "array" }, { type: "array", items: text }],
    [{ type: ["string", "null"] }, { type: ["string", "null"] }],
    [{ anyOf: [text, { $ref: "#/$defs/a" }] }, { anyOf: [text, { $ref: "#/$defs/a" }] }],
    [
      { properties: { a: true, title: { minimum: 0 } }, required: ["a", 1], additionalProperties: false },
      {
        type: "object",
        properties: { a: text, title: { type: "number" } },
        required: ["a"],
        additionalProperties: false,
      },
    ],
  ])("%j becomes %j", (given, expected) => {
    expect(schema(openai, given)).toEqual(expected)
  })
})

// The description beside the reference is lost, and of the two item schemas the first one stays.
// The bare true under c passes through, whereas OpenAI's rewriting would make it a string.
it("gives Kimi references without company and one schema for all items", () => {
  const given = {
    type: "object",
    properties: { a: { $ref: "#/a", description: "d" }, b: { type: "array", items: [text, {}] }, c: true },
  }
  expect(schema(model("kimi-k2"), given)).toEqual({
    type: "object",
    properties: { a: { $ref: "#/a" }, b: { type: "array", items: text }, c: true },
  })
})

describe("Gemini", () => {
  // Null moves out of a type list into nullable, and number enums turn into strings. A boolean
  // loses its enum, and required keeps just the names that have a property, so "b" disappears.
  it.each([
    [{ type: ["string", "null"] }, { anyOf: [text], nullable: true }],
    [{ type: ["null"] }, { type: "null" }],
    [
      { type: "integer", enum: [1, 2] },
      { type: "string", enum: ["1", "2"] },
    ],
    [
      { enum: [1, 2], type: "integer" },
      { type: "string", enum: ["1", "2"] },
    ],
    [{ type: "boolean", enum: [true] }, { type: "boolean" }],
    [{ const: true, type: "boolean" }, { type: "boolean" }],
    [{ const: 2, type: "integer" }, { type: "integer" }],
    [
      { type: ["boolean", "null"], enum: [true, null] },
      { anyOf: [{ type: "boolean" }], nullable: true },
    ],
    [{ type: "array" }, { type: "array", items: text }],
    [
      { type: "array", items: { description: "d" } },
      { type: "array", items: { description: "d", type: "string" } },
    ],
    [{ type: "string", properties: {}, required: [] }, text],
    [
      { type: "object", properties: { a: text }, required: ["a", "b"] },
      { type: "object", properties: { a: text }, required: ["a"] },
    ],
  ])("%j becomes %j", (given, expected) => {
    expect(schema(model("gemini-3-pro"), given)).toEqual(expected)
  })

  // Under properties, names such as type and enum belong to the tool's author. A rewriting that
  // took them for keywords would damage the schema, so the result must equal the input.
  it("takes properties that are named like keywords", () => {
    const given = {
      type: "object",
      properties: { type: text, properties: text, required: text, enum: text, items: text },
    }
    expect(schema(model("gemini-3-pro"), given)).toEqual(given)
  })
})

it("applies every rewriting that a model needs, and leaves other models' schemas as they are", () => {
  const given = { type: "object", properties: { a: { type: ["integer", "null"], minimum: 1 } } }
  // The package calls for OpenAI's rewriting, which drops minimum, and the id for Gemini's, which
  // then turns the type list into anyOf with nullable.
  expect(schema(model("gemini-3-pro", { npm: "@ai-sdk/openai" }), given)).toEqual({
    type: "object",
    properties: { a: { anyOf: [{ type: "integer" }], nullable: true } },
  })
  // Compares by identity: when no rewriting applies, the caller gets back the very object it
  // passed in.
  expect(schema(model("claude"), given)).toBe(given)
})

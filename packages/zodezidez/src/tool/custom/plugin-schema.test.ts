/*
 * Covers both ways through `jsonSchemaOf`. Arguments that are all zod schemas are converted
 * together as one object, while a set that holds anything else is sorted value by value and passed
 * on as it is.
 */
import { expect, it } from "vitest"
import { z } from "zod"
import { jsonSchemaOf } from "./plugin-schema.ts"

it("shows arguments as callers may send them, with their descriptions", () => {
  interface Tree {
    readonly children: ReadonlyArray<Tree>
  }
  const tree: z.ZodType<Tree> = z.lazy(() => z.object({ children: z.array(tree) }))
  const schema = jsonSchemaOf({
    count: z.number().positive().default(1).describe("How many"),
    list: z.array(z.string().meta({ title: "T" })).optional(),
    share: z.number().meta({ minimum: 0, exclusiveMinimum: true }).optional(),
    tree,
  })
  expect(schema).toMatchObject({
    type: "object",
    properties: {
      count: { type: "number", exclusiveMinimum: 0, description: "How many" },
      list: { items: { type: "string", title: "T" } },
    },
    required: ["tree"],
  })
  // `toHaveProperty` compares the whole value, so a leftover `exclusiveMinimum: true` fails here,
  // though `toMatchObject` would let it pass.
  expect(schema).toHaveProperty("properties.share", { type: "number", minimum: 0 })
  // What refers to itself can be looked up.
  const { $ref } = (schema.properties as { tree: { $ref: string } }).tree
  expect(schema.$defs).toHaveProperty($ref.replace("#/$defs/", ""))
  // Without arguments the zod way is taken, as `every` holds for an empty list.
  expect(jsonSchemaOf(undefined)).toMatchObject({ type: "object", properties: {} })
})

it("takes JSON Schema as it is, and leaves out what is none", () => {
  const text = { type: "string" }
  expect(jsonSchemaOf({ text, any: true, list: [], name: "x" })).toEqual({
    type: "object",
    properties: { text, any: true },
    required: ["text", "any"],
  })
})

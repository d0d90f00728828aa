/*
 * Pins down the JSON Schema that models are shown for a tool's arguments. Effect schemas go
 * through `fromSchema` or `fromTool`, and the results are compared with literal documents, so a
 * change in how Effect writes its schemas shows up here too. The tests cover plain forms, optional
 * fields, recursive definitions, and the reuse of a converted schema.
 */
import { optional } from "@zodezidez/schema/base"
import { Schema } from "effect"
import { expect, it } from "vitest"
import { fromSchema, fromTool } from "./json-schema.ts"

const $schema = "https://json-schema.org/draft/2020-12/schema"
/**
 * The bounds shown for an integer without a range of its own. The case with 1 to 5 expects the
 * narrower range in their place.
 */
const safe = { minimum: Number.MIN_SAFE_INTEGER, maximum: Number.MAX_SAFE_INTEGER }

it("Arguments are shown in plain forms", () => {
  const cases: ReadonlyArray<readonly [Schema.Codec<unknown, unknown>, unknown]> = [
    [Schema.String.annotate({ description: "Why" }), { type: "string", description: "Why" }],
    [Schema.Number, { type: "number" }],
    [Schema.Int, { type: "integer", ...safe }],
    [Schema.Int.check(Schema.isBetween({ minimum: 1, maximum: 5 })), { type: "integer", minimum: 1, maximum: 5 }],
    [Schema.NullOr(Schema.String), { anyOf: [{ type: "string" }, { type: "null" }] }],
    [Schema.Struct({}), { type: "object", properties: {} }],
    [Schema.String.check(Schema.isMinLength(1), Schema.isMaxLength(3)), { type: "string", minLength: 1, maxLength: 3 }],
    [
      Schema.Struct({ a: Schema.Boolean }).annotate({ identifier: "Named" }),
      {
        type: "object",
        properties: { a: { type: "boolean" } },
        required: ["a"],
      },
    ],
  ]
  // Each schema is tried as a required field, since arguments are an object at the root. This also
  // shows that simplifying reaches nested schemas.
  for (const [schema, expected] of cases) {
    expect(fromSchema(Schema.Struct({ value: schema }))).toEqual({
      $schema,
      type: "object",
      properties: { value: expected },
      required: ["value"],
    })
  }
})

it("Optional arguments are left out, not null", () => {
  // Two ways to declare an optional field must give the same form. With no field required, no
  // `required` list is expected, and the description of b outlives the removal of its null
  // alternative.
  const schema = Schema.Struct({
    a: optional(Schema.String),
    b: Schema.optional(Schema.Number).annotate({ description: "How many" }),
  })
  expect(fromSchema(schema)).toEqual({
    $schema,
    type: "object",
    properties: { a: { type: "string" }, b: { type: "number", description: "How many" } },
  })
})

it("Only definitions that hold themselves stay references", () => {
  interface Tree {
    readonly children: ReadonlyArray<Tree>
  }
  // `Schema.suspend` puts off reading `Tree` until it has been assigned.
  const Tree: Schema.Codec<Tree> = Schema.Struct({
    children: Schema.Array(Schema.suspend(() => Tree)),
  }).annotate({ identifier: "Tree" })
  // The definition is unfolded once, and the reference inside it stays, as unfolding that too
  // would never end. `$defs` must therefore still hold `Tree`.
  const inner = { type: "object", properties: { children: { type: "array", items: { $ref: "#/$defs/Tree" } } } }
  const schema = fromSchema(Schema.Struct({ tree: Tree }))
  expect(schema).toMatchObject({ properties: { tree: inner }, $defs: { Tree: inner } })
})

it("A tool's own schema goes first, and a schema is converted once", () => {
  const parameters = Schema.Struct({})
  expect(fromTool({ parameters, jsonSchema: { type: "string" } })).toEqual({ type: "string" })
  // `toBe` asks for the very same object, which shows that the second call took the stored result.
  expect(fromTool({ parameters })).toBe(fromSchema(parameters))
  expect(fromSchema(parameters)).toEqual({ $schema, type: "object", properties: {} })
})

// Rewrites the JSON Schema of a tool's input into the small dialect that Gemini takes.
import { Predicate, Record } from "effect"
import type { JsonSchema } from "../../schema/ids.ts"
import { isRecord } from "../../utils/record.ts"
import { defined } from "../shared.ts"

/**
 * Any one of these keys means that a node already says something about its values. Array items
 * that have none of them and no combiner, such as `{ description: "x" }`, are given the type
 * "string" in sanitizeNode.
 */
const SCHEMA_INTENT_KEYS = [
  ...["type", "properties", "items", "prefixItems", "enum", "const", "$ref", "additionalProperties"],
  ...["patternProperties", "required", "not", "if", "then", "else"],
]

const hasCombiner = (node: JsonSchema) => [node.anyOf, node.oneOf, node.allOf].some(Array.isArray)
const hasSchemaIntent = (node: JsonSchema) => hasCombiner(node) || SCHEMA_INTENT_KEYS.some((key) => key in node)

/**
 * Object.hasOwn keeps inherited names out: "toString" is `in` every plain object, yet it isn't a
 * property of the schema.
 */
const among = (names: ReadonlyArray<unknown>, properties: object) =>
  names.filter((name) => typeof name === "string" && Object.hasOwn(properties, name))

/**
 * A type may be one name or a list of names; flat brings both to a list.
 */
const includesBoolean = (type: unknown) => [type].flat().includes("boolean")

/**
 * Works from the leaves up: the children are rewritten first, then the node's own keywords are
 * made to agree with each other.
 */
const sanitizeNode = (input: unknown): unknown => {
  if (!isRecord(input)) return Array.isArray(input) ? input.map(sanitizeNode) : input
  // The map builds a new record, so the deletes and assignments below don't reach the caller's
  // schema. Enum members become texts here: `[1, null]` gives `["1", "null"]`.
  const node = Record.map(input, (value, key) =>
    key === "enum" && Array.isArray(value) ? value.map(String) : sanitizeNode(value),
  )
  // The members are texts by now, so a numeric type would contradict them: `{ type: "integer",
  // enum: [1] }` ends as type "string" with `["1"]`.
  if (Array.isArray(node.enum) && (node.type === "integer" || node.type === "number")) node.type = "string"
  // The enums are texts, which no boolean is. A `const` becomes an enum, and a number has none.
  if (includesBoolean(node.type)) delete node.enum
  if (includesBoolean(node.type) || typeof node.const === "number") delete node.const
  if (node.type === "object" && isRecord(node.properties) && Array.isArray(node.required)) {
    node.required = among(node.required, node.properties)
  }
  // Only a node with one plain type goes on. It loses `properties` and `required` at the end,
  // which mean nothing on a text or an array.
  if (typeof node.type !== "string" || node.type === "object" || hasCombiner(node)) return node
  if (node.type === "array") {
    // A bare `{ type: "array" }` first gets empty items, which the next line turns into `{ type:
    // "string" }`.
    node.items ??= {}
    if (isRecord(node.items) && !hasSchemaIntent(node.items)) node.items = { ...node.items, type: "string" }
  }
  const { properties: _, required: __, ...rest } = node
  return rest
}

/**
 * A truthy `additionalProperties` saves an object without named properties, because it still takes
 * free keys.
 */
const emptyObjectSchema = ({ type, properties, additionalProperties }: JsonSchema) =>
  type === "object" && !(isRecord(properties) && Object.keys(properties).length > 0) && !additionalProperties

/**
 * Undefined for anything but a list, so that `items` can fall back to a single node. Members
 * without a projection, such as `true`, drop out.
 */
const projectList = (list: unknown) =>
  Array.isArray(list) ? list.map(projectNode).filter(Predicate.isNotUndefined) : undefined

/**
 * Copies known keywords only, so a keyword that isn't named here, such as `title`, disappears.
 * Undefined means that the parent should leave the node out.
 */
const projectNode = (node: unknown): JsonSchema | undefined => {
  if (!isRecord(node) || emptyObjectSchema(node)) return undefined
  const { type, required } = node
  const properties = isRecord(node.properties) ? defined(Record.map(node.properties, projectNode)) : undefined
  return defined({
    description: node.description,
    // Gemini refuses a schema that requires a property which the projection left out.
    required: properties && Array.isArray(required) ? among(required, properties) : required,
    format: node.format,
    type: Array.isArray(type) ? type.find((member) => member !== "null") : type,
    nullable: (Array.isArray(type) && type.includes("null")) || undefined,
    enum: node.const === undefined ? node.enum : [node.const],
    properties,
    items: projectList(node.items) ?? projectNode(node.items),
    allOf: projectList(node.allOf),
    anyOf: projectList(node.anyOf),
    oneOf: projectList(node.oneOf),
    minLength: node.minLength,
  })
}

/** Nothing, for a tool without parameters. */
export const convert = (schema: unknown) => projectNode(sanitizeNode(schema))

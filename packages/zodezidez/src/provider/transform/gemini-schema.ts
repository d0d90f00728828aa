// The part of JSON Schema that Gemini models accept: one type at a node, enums of texts, and no keyword that belongs to
// another type.

import { mapValues } from "@zodezidez/core/util/merge"
import { hasCombiner, isNode, type Node } from "./json-schema.ts"

/** Keywords whose value maps names to schemas. A property may be named like a keyword, so the map itself is no schema. */
const NAMED = ["properties", "patternProperties", "$defs", "definitions", "dependentSchemas"]

export const sanitizeGemini = (node: unknown): unknown => {
  if (Array.isArray(node)) return node.map(sanitizeGemini)
  if (!isNode(node)) return node
  const copy = mapValues(node, (value, keyword) => {
    if (keyword === "enum" && Array.isArray(value)) return value.map(String)
    return NAMED.includes(keyword) && isNode(value) ? mapValues(value, sanitizeGemini) : sanitizeGemini(value)
  })
  return onlyOwnKeywords(typedItems(knownRequired(oneType(withTextEnum(copy)))))
}

const without = (node: Node, ...keywords: ReadonlyArray<string>): Node =>
  Object.fromEntries(Object.entries(node).filter(([keyword]) => !keywords.includes(keyword)))

/** The enums are texts, which no boolean is. A `const` is sent as an enum, and a number has none. */
const withTextEnum = (node: Node): Node => {
  if ([node.type].flat().includes("boolean")) return without(node, "enum", "const")
  return typeof node.const === "number" ? without(node, "const") : node
}

const oneType = (node: Node): Node => {
  const { type } = node
  if (Array.isArray(node.enum) && (type === "integer" || type === "number")) return { ...node, type: "string" }
  if (!Array.isArray(type)) return node
  const types = type.filter((name) => name !== "null")
  if (types.length === 0) return { ...node, type: "null" }
  const nullable = types.length < type.length && { nullable: true }
  return { ...without(node, "type"), anyOf: types.map((name) => ({ type: name })), ...nullable }
}

const knownRequired = (node: Node): Node => {
  const { type, properties, required } = node
  if (type !== "object" || !isNode(properties) || !Array.isArray(required)) return node
  return { ...node, required: required.filter((name) => Object.hasOwn(properties, name)) }
}

const SCHEMA_KEYWORDS = [
  "type",
  "properties",
  "items",
  "prefixItems",
  "enum",
  "const",
  "$ref",
  "additionalProperties",
  "patternProperties",
  "required",
  "not",
  "if",
  "then",
  "else",
]

const hasSchemaIntent = (node: Node) => hasCombiner(node) || SCHEMA_KEYWORDS.some((keyword) => keyword in node)

const typedItems = (node: Node): Node => {
  if (node.type !== "array" || hasCombiner(node)) return node
  const items = node.items ?? {}
  return { ...node, items: isNode(items) && !hasSchemaIntent(items) ? { ...items, type: "string" } : items }
}

const onlyOwnKeywords = (node: Node): Node =>
  node.type === undefined || node.type === "object" || hasCombiner(node)
    ? node
    : without(node, "properties", "required")

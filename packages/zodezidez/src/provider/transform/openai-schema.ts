// The part of JSON Schema that OpenAI's models accept: few keywords, and a type at every node.

import { mapValues } from "@zodezidez/core/util/merge"
import { hasCombiner, isNode, type Node } from "./json-schema.ts"

const TYPES = ["string", "number", "boolean", "integer", "object", "array", "null"]

/**
 * Rewrites from the inside out: keep sanitizes the children first, then the node gets its type. A
 * missing keyword arrives here as undefined and passes through unchanged, which keep relies on to
 * leave it out.
 */
export const sanitizeOpenAISchema = (node: unknown): unknown => {
  // Both true and false turn into a string schema, because a bare boolean has no place for a type.
  if (typeof node === "boolean") return { type: "string" }
  if (Array.isArray(node)) return node.map(sanitizeOpenAISchema)
  if (!isNode(node)) return node
  const kept = keep(node)
  // The type may be one name, a list or absent. Names outside TYPES fall away, so a node of type
  // "any" counts as undeclared and has its type inferred.
  const declared = [node.type].flat().filter((type) => typeof type === "string" && TYPES.includes(type))
  // A reference or combiner without a valid type of its own stays untyped, since its type comes
  // from what it points to or contains.
  if (declared.length === 0 && ("$ref" in kept || hasCombiner(kept))) return kept
  const types = declared.length > 0 ? declared : inferTypes(node, kept)
  if (types.length === 0) return {}
  return {
    ...kept,
    type: types.length === 1 ? types[0] : types,
    ...(types.includes("object") && !("properties" in kept) && { properties: {} }),
    ...(types.includes("array") && !("items" in kept) && { items: { type: "string" } }),
  }
}

const isText = (value: unknown) => typeof value === "string"
const schemas = (value: unknown) => (isNode(value) ? mapValues(value, sanitizeOpenAISchema) : undefined)
const list = (value: unknown) => (Array.isArray(value) ? value.map(sanitizeOpenAISchema) : undefined)

/** What is not named here is dropped. */
const keep = (node: Node): Node => {
  const { additionalProperties: others } = node
  const kept: Node = {
    $ref: isText(node.$ref) ? node.$ref : undefined,
    description: isText(node.description) ? node.description : undefined,
    enum: "const" in node ? [node.const] : Array.isArray(node.enum) ? [...node.enum] : undefined,
    properties: schemas(node.properties),
    required: Array.isArray(node.required) ? node.required.filter(isText) : undefined,
    items: sanitizeOpenAISchema(node.items),
    additionalProperties: typeof others === "boolean" ? others : sanitizeOpenAISchema(others),
    anyOf: list(node.anyOf),
    oneOf: list(node.oneOf),
    allOf: list(node.allOf),
    $defs: schemas(node.$defs),
    definitions: schemas(node.definitions),
  }
  // Undefined entries must go, as the "in" checks on the result would otherwise count them as
  // present.
  return Object.fromEntries(Object.entries(kept).filter(([, value]) => value !== undefined))
}

/**
 * The first match wins. Keywords are looked up in the given node because keep has already dropped
 * format, minimum and prefixItems, but the enum is read from the kept one, where a const has
 * become a list of one. An empty enum yields "string".
 */
const inferTypes = (node: Node, kept: Node): ReadonlyArray<unknown> => {
  const has = (...keywords: ReadonlyArray<string>) => keywords.some((keyword) => keyword in node)
  if (has("properties", "required", "additionalProperties")) return ["object"]
  if (has("items", "prefixItems")) return ["array"]
  if (Array.isArray(kept.enum) && kept.enum.length > 0) return [...new Set(kept.enum.map(typeOfValue))]
  if (kept.enum || has("format")) return ["string"]
  const numeric = has("minimum", "maximum", "exclusiveMinimum", "exclusiveMaximum", "multipleOf")
  return numeric ? ["number"] : []
}

const typeOfValue = (value: unknown) => {
  if (value === null) return "null"
  return Array.isArray(value) ? "array" : typeof value
}

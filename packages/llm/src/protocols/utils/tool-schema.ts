// Rewrites the JSON Schema of a tool's input into the dialect that a family of models takes.
import { Record } from "effect"
import type { JsonSchema } from "../../schema/ids.ts"
import type { Model } from "../../schema/model.ts"
import type { ModelToolSchemaCompatibility } from "../../schema/options.ts"
import type { ToolDefinition } from "../../schema/request.ts"
import { isRecord } from "../../utils/record.ts"
import * as GeminiToolSchema from "./gemini-tool-schema.ts"

/**
 * The conversion gives undefined for an object without parameters or a schema that is no record;
 * callers still get a record.
 */
export const gemini = (schema: unknown): JsonSchema => GeminiToolSchema.convert(schema) ?? {}

/**
 * An array schema here has one schema for all positions, so the members become alternatives and
 * their order is lost. An empty tuple, or a value that is no list, gives `{}`, which allows
 * anything.
 */
const tupleItemsSchema = (tuple: unknown) => {
  const members = Array.isArray(tuple) ? tuple.map(moonshotNode) : []
  return members.length > 1 ? { anyOf: members } : (members[0] ?? {})
}

const moonshotNode = (node: unknown): unknown => {
  if (!isRecord(node)) return Array.isArray(node) ? node.map(moonshotNode) : node
  // A reference stands alone: a `description` next to it is dropped.
  if (typeof node.$ref === "string") return { $ref: node.$ref }
  // Each entry maps to a list of none or one, so flatMap can remove a key as well as rewrite it.
  const entries = Object.entries(node).flatMap(([key, value]) => {
    // `items` wins over `prefixItems`. As both end up under the name "items", keeping the two
    // would let the later one overwrite the other.
    if (key === "unevaluatedItems" || (key === "prefixItems" && "items" in node)) return []
    const tuple = key === "prefixItems" || (key === "items" && Array.isArray(value))
    return [tuple ? ["items", tupleItemsSchema(value)] : [key, moonshotNode(value)]]
  })
  return Object.fromEntries(entries)
}

export const moonshot = (schema: unknown): JsonSchema => (isRecord(schema) ? (moonshotNode(schema) as JsonSchema) : {})

/**
 * Takes the null type out of each `anyOf`, at any depth. A single record left over is merged into
 * its parent: `{ description: "x", anyOf: [text, null] }` becomes a described text.
 */
const removeNullSchemas = (node: unknown): unknown => {
  if (!isRecord(node)) return Array.isArray(node) ? node.map(removeNullSchemas) : node
  if (!Array.isArray(node.anyOf)) return Record.map(node, removeNullSchemas)
  const { anyOf, ...others } = node
  const rest = Record.map(others, removeNullSchemas)
  const members = anyOf.filter((member) => !(isRecord(member) && member.type === "null")).map(removeNullSchemas)
  // The member is spread last, so its keywords win over the parent's.
  return members.length === 1 && isRecord(members[0]) ? { ...rest, ...members[0] } : { ...rest, anyOf: members }
}

/** Function parameters must be one object, so the variants of a union are folded into the root. */
export const openAI = (schema: JsonSchema): JsonSchema => {
  const { anyOf, ...root } = schema
  const variants = Array.isArray(anyOf) ? anyOf.filter(isRecord) : []
  // Without variants only the type is forced; `additionalProperties` stays as given.
  if (variants.length === 0) return removeNullSchemas({ ...schema, type: "object" }) as JsonSchema
  const union = new Map<string, unknown>()
  for (const { properties } of [root, ...variants]) {
    for (const [name, property] of Object.entries(isRecord(properties) ? properties : {})) {
      // The first definition wins, and the root comes before the variants.
      if (!union.has(name)) union.set(name, property)
    }
  }
  const properties = Object.fromEntries(union)
  // These keys follow `...root` in order to override it. Of the variants only the properties
  // survive.
  return removeNullSchemas({ ...root, type: "object", properties, additionalProperties: false }) as JsonSchema
}

/**
 * Without a compatibility setting the schema passes through untouched.
 */
export const modelCompatibility = (schema: JsonSchema, compatibility?: ModelToolSchemaCompatibility) =>
  compatibility ? { gemini, moonshot }[compatibility](schema) : schema

/** The input schema of a tool as this model takes it. */
export const inputSchema = (tool: ToolDefinition, model: Model) =>
  modelCompatibility(tool.inputSchema, model.compatibility?.toolSchema)

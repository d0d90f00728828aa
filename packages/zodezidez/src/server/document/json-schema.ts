// The JSON schemas of the API document: references, unions, and null.
import { Record } from "effect"

export interface JsonSchema {
  $ref?: string
  type?: string
  description?: string
  anyOf?: Array<JsonSchema>
  oneOf?: Array<JsonSchema>
  allOf?: Array<JsonSchema>
  items?: JsonSchema
  prefixItems?: Array<JsonSchema>
  properties?: Record<string, JsonSchema>
  additionalProperties?: JsonSchema | boolean
  /**
   * Other keywords, such as `enum` or `minimum`, are carried along untouched by the functions
   * below.
   */
  [keyword: string]: unknown
}

export type Components = Record<string, JsonSchema>

const PREFIX = "#/components/schemas/"

export const reference = (name: string) => ({ $ref: PREFIX + name })
/**
 * Cuts by length, so it expects a reference that begins with PREFIX:
 * "#/components/schemas/Session" gives "Session". A schema that is no reference gives undefined.
 */
export const referredName = (schema: JsonSchema | undefined) => schema?.$ref?.slice(PREFIX.length)

/** The schema itself, or the component that it refers to. */
export const resolve = (components: Components, schema: JsonSchema | undefined) => {
  // Follows one step only: a component that is itself a reference comes back as that reference.
  const name = referredName(schema)
  return name === undefined ? schema : components[name]
}

/** Every reference in any part of a document. */
export const referencesIn = (value: unknown, found: Array<JsonSchema> = []) => {
  if (typeof value !== "object" || value === null) return found
  // Collects the objects themselves, not copies, because normalizeComponentNames rewrites the
  // references through them. The walk keeps no record of where it has been, so the value must not
  // contain cycles; parsed JSON has none.
  if ("$ref" in value && typeof value.$ref === "string") found.push(value as JsonSchema)
  for (const each of Object.values(value)) referencesIn(each, found)
  return found
}

const members = (schema: JsonSchema) => schema.anyOf ?? schema.oneOf
/**
 * Unions within unions become one list: anyOf [A, oneOf [B, null]] gives [A, B, null]. A schema
 * that is no union gives undefined.
 */
const flattenOptions = (schema: JsonSchema): Array<JsonSchema> | undefined =>
  members(schema)?.flatMap((member) => flattenOptions(member) ?? [member])

const isNull = ({ type }: JsonSchema) => type === "null"
const isBareObject = (schema: JsonSchema) =>
  schema.type === "object" && !schema.properties && schema.additionalProperties === undefined
const isBareArray = (schema: JsonSchema) => schema.type === "array" && !schema.items && !schema.prefixItems

/**
 * A union that has null at any depth is returned as it is, so a second call adds nothing.
 */
export const nullable = (schema: JsonSchema): JsonSchema =>
  flattenOptions(schema)?.some(isNull) ? schema : { anyOf: [schema, { type: "null" }] }

/** A copy without the null that the generator adds to optional fields, and without needless wrappers. */
export const stripOptionalNull = (schema: JsonSchema): JsonSchema => {
  // The copy is shallow. Nested schemas are replaced by new ones below, never changed, so the
  // input keeps its nulls.
  const { allOf, ...result }: JsonSchema = schema
  // The only member of an allOf is merged into the schema around it, and its keywords win over
  // those beside it. The merged result starts again from the top, as it may be a union itself.
  if (allOf?.length === 1) return stripOptionalNull({ ...result, ...allOf[0] })

  const pair = members(schema)
  // A union of an object and an array that both say nothing about their contents is written as a
  // plain object.
  if (pair?.length === 2 && pair.some(isBareObject) && pair.some(isBareArray)) return { type: "object", properties: {} }

  const options = flattenOptions(schema)?.filter((option) => !isNull(option))
  // The one remaining option takes the place of the whole union: anyOf [string, null] becomes
  // {type: "string"}. Keywords beside the union are dropped with it.
  if (options?.length === 1) return stripOptionalNull(options[0]!)
  if (options) result[schema.anyOf ? "anyOf" : "oneOf"] = options.map(stripOptionalNull)

  // With a type at hand the parts of an allOf are merged into it, the later ones winning: type
  // "integer" with allOf [{minimum: 1}, {maximum: 200}] becomes one schema with all three
  // keywords. Without a type they stay a list.
  if (allOf && schema.type) Object.assign(result, ...allOf.map(stripOptionalNull))
  else if (allOf) result.allOf = allOf.map(stripOptionalNull)

  // Where `items` is given, the positions in `prefixItems` are dropped and a tuple becomes an
  // ordinary array.
  if (result.items) {
    delete result.prefixItems
    result.items = stripOptionalNull(result.items)
  }
  if (result.properties) result.properties = Record.map(result.properties, stripOptionalNull)
  if (typeof result.additionalProperties === "object") {
    result.additionalProperties = stripOptionalNull(result.additionalProperties)
  }
  return result
}

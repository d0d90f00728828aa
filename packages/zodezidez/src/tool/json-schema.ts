// The schema of a tool's arguments as models are shown it: JSON Schema in the plain forms that every provider accepts.
import { type JsonSchema, Predicate, Record as Records, Schema } from "effect"

type Parameters = Schema.ConstraintDecoder<unknown>
type Keywords = Readonly<Record<string, unknown>>

const isKeywords: (value: unknown) => value is Keywords = Predicate.isObject
const isNull = (schema: unknown) => isKeywords(schema) && schema.type === "null"

const nonFinite: ReadonlyArray<unknown> = ["NaN", "Infinity", "-Infinity"]
const isNonFinite = (schema: unknown) =>
  isKeywords(schema) && Array.isArray(schema.enum) && schema.enum.every((text) => nonFinite.includes(text))

/** The one alternative that says all that a model needs to know. */
const soleAlternative = (anyOf: ReadonlyArray<unknown>): Keywords | undefined => {
  const number = anyOf.find((schema) => isKeywords(schema) && schema.type === "number")
  const [first, ...others] = number ? [number, ...anyOf.filter((schema) => schema !== number)] : anyOf
  return isKeywords(first) && others.every((schema) => number && isNonFinite(schema)) ? first : undefined
}

/** All in one, unless two of them use the same key. */
const joined = (schemas: ReadonlyArray<unknown>): Keywords | undefined => {
  if (!schemas.every(isKeywords)) return undefined
  const keys = schemas.flatMap((schema) => Object.keys(schema))
  return new Set(keys).size === keys.length ? Object.assign({}, ...schemas) : undefined
}

/** The schema with one construct less that providers stumble over, or nothing when there is none. */
const simplified = (schema: Keywords, isOptional: boolean): Keywords | undefined => {
  if (isNull(schema.not)) {
    // Everything but null: that is what a record without fields accepts.
    const { not, ...rest } = schema
    return { type: "object", properties: {}, ...rest }
  }
  if (Array.isArray(schema.anyOf)) {
    const { anyOf, ...rest } = schema
    // An optional argument is left out, not null.
    const alternatives = isOptional ? schema.anyOf.filter((alternative) => !isNull(alternative)) : schema.anyOf
    if (alternatives.length < schema.anyOf.length) return { ...rest, anyOf: alternatives }
    const alternative = soleAlternative(alternatives)
    if (alternative) return { ...alternative, ...rest }
  }
  if (Array.isArray(schema.allOf)) {
    const { allOf, ...rest } = schema
    return joined([rest, ...schema.allOf])
  }
  return undefined
}

const plain = (schema: unknown, isOptional = false): unknown => {
  if (Array.isArray(schema)) return schema.map((each) => plain(each))
  if (!isKeywords(schema)) return schema
  const simpler = simplified(schema, isOptional)
  if (simpler) return plain(simpler)
  const required = Array.isArray(schema.required) ? schema.required : []
  const entries = Records.map(schema, (value, key) =>
    key === "properties" && isKeywords(value)
      ? Records.map(value, (property, name) => plain(property, !required.includes(name)))
      : plain(value),
  )
  // Objects are open when nothing is said about it.
  return Records.filter(entries, (value, key) => key !== "additionalProperties" || value !== true)
}

const definitionOf = (schema: Keywords) =>
  typeof schema.$ref === "string" ? /^#\/(?:\$defs|definitions)\/(.*)$/s.exec(schema.$ref)?.[1] : undefined

/** Puts definitions in the place of what refers to them. One that holds itself stays a reference there. */
const inlined = (schema: unknown, definitions: Keywords, open: ReadonlyArray<string> = []): unknown => {
  if (Array.isArray(schema)) return schema.map((each) => inlined(each, definitions, open))
  if (!isKeywords(schema)) return schema
  const name = definitionOf(schema)
  if (name !== undefined && !open.includes(name) && Object.hasOwn(definitions, name)) {
    const { $ref, ...rest } = schema
    const definition = definitions[name]
    return inlined({ ...(isKeywords(definition) && definition), ...rest }, definitions, [...open, name])
  }
  return Records.map(schema, (value) => inlined(value, definitions, open))
}

const hasReference = (schema: unknown): boolean =>
  Array.isArray(schema)
    ? schema.some(hasReference)
    : isKeywords(schema) && (definitionOf(schema) !== undefined || Object.values(schema).some(hasReference))

const convert = (parameters: Parameters): JsonSchema.JsonSchema => {
  const { schema, definitions } = Schema.toJsonSchemaDocument(parameters)
  const $defs = plain(definitions) as Keywords
  const root = inlined(plain(schema), $defs) as Keywords
  return {
    $schema: "https://json-schema.org/draft/2020-12/schema",
    ...root,
    ...(hasReference(root) && { $defs }),
  }
}

const converted = new WeakMap<Parameters, JsonSchema.JsonSchema>()

/** Every step of a session asks for the schemas of all tools, so they are made once. Don't change the result. */
export const fromSchema = (parameters: Parameters): JsonSchema.JsonSchema => {
  const known = converted.get(parameters) ?? convert(parameters)
  converted.set(parameters, known)
  return known
}

export const fromTool = (tool: {
  readonly parameters: Parameters
  readonly jsonSchema?: JsonSchema.JsonSchema | undefined
}): JsonSchema.JsonSchema => tool.jsonSchema ?? fromSchema(tool.parameters)

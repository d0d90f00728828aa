// Writes a JSON Schema as the TypeScript type that a model reads in a tool's signature.
import type { JsonSchema } from "../tool.ts"
import { isObject } from "../values.ts"

/**
 * Levels 0 to 8 are written out, and whatever lies deeper becomes `unknown`.
 */
export const MAX_RENDER_DEPTH = 8

/** References add no depth, so definitions that refer to each other would be written out billions of times. */
const MAX_RENDER_NODES = 5000
/**
 * Long text uses up the same budget: 250 characters of description and key cost 2.5 nodes.
 */
const CHARACTERS_PER_NODE = 100

export const identifierSegment = /^[A-Za-z_$][A-Za-z0-9_$]*$/

const UNKNOWN = "unknown"

/**
 * Changes to the tables and to `expanding` are made on a copy, so they hold just for the branch
 * below. `spend` is the same function in each copy, which makes the budget one for the whole type.
 */
interface Context {
  /** Tables of definitions; a later one wins. */
  readonly definitions: ReadonlyArray<unknown>
  /** The definitions that are being written out. */
  readonly expanding: ReadonlyArray<string>
  /** Throws when the type has grown too large. */
  readonly spend: (nodes: number) => void
}

/**
 * `~1` is decoded before `~0`, since the other order would turn the name `~01` into `/` and not
 * into `~1`. A reference that goes deeper than one entry of a table gives undefined.
 */
const referenceName = (reference: string) =>
  /^#\/(?:\$defs|definitions)\/([^/]+)$/.exec(reference)?.[1]?.replaceAll("~1", "/").replaceAll("~0", "~")

export const findDefinition = (reference: string, tables: ReadonlyArray<unknown>) => {
  const name = referenceName(reference)
  if (name === undefined) return undefined
  // Going by own properties keeps a name such as `toString` from finding what a table inherits.
  // Callers may put undefined in the list, as entries that are no objects are passed over.
  const table = tables.findLast((each) => isObject(each) && Object.hasOwn(each, name)) as JsonSchema | undefined
  return table && { name, target: table[name] as JsonSchema }
}

/**
 * Gives undefined for a missing definition and for one already being written out, which ends
 * recursion. The name is added to a copy, so two properties side by side can both write out the
 * same definition.
 */
const follow = (reference: string, context: Context) => {
  const found = findDefinition(reference, context.definitions)
  if (!found || context.expanding.includes(found.name)) return undefined
  return { target: found.target, context: { ...context, expanding: [...context.expanding, found.name] } }
}

/**
 * `path` holds the schema objects between the start and this one, so an object that contains
 * itself ends the walk instead of looping.
 */
const hasUnresolvedRef = (schema: JsonSchema, context: Context, path: ReadonlyArray<unknown> = []): boolean => {
  context.spend(1)
  if (!isObject(schema) || path.includes(schema)) return false
  const here = [...path, schema]
  if (schema.$ref) {
    const followed = follow(schema.$ref, context)
    if (!followed || hasUnresolvedRef(followed.target, followed.context, here)) return true
  }
  const { anyOf = [], oneOf = [], allOf = [], properties = {}, items, additionalProperties } = schema
  return [...anyOf, ...oneOf, ...allOf, ...Object.values(properties), items, additionalProperties].some(
    (part) => isObject(part) && hasUnresolvedRef(part, context, here),
  )
}

/**
 * `unknown` adds nothing to an intersection, so it is dropped unless nothing else is left. Because
 * `&` binds tighter than `|`, `A | B` and `C` must become `(A | B) & C`.
 */
const intersection = (types: ReadonlyArray<string>) => {
  const known = types.filter((type) => type !== UNKNOWN)
  if (known.length <= 1) return known[0] ?? UNKNOWN
  return known.map((type) => (type.includes(" | ") ? `(${type})` : type)).join(" & ")
}

const charged = (text: string, context: Context) => {
  context.spend(text.length / CHARACTERS_PER_NODE)
  return text
}

const renderLiteral = (value: unknown) => JSON.stringify(value) ?? UNKNOWN

const defaultText = (value: unknown) => {
  try {
    return JSON.stringify(value)
  } catch {
    // The type is right without its default.
    return undefined
  }
}

const docTags = (schema: JsonSchema) => {
  const preset = defaultText(schema.default)
  return [
    schema.deprecated === true && "@deprecated",
    preset !== undefined && `@default ${preset}`,
    typeof schema.format === "string" && `@format ${schema.format}`,
    typeof schema.minItems === "number" && `@minItems ${schema.minItems}`,
    typeof schema.maxItems === "number" && `@maxItems ${schema.maxItems}`,
  ].filter((tag) => tag !== false)
}

const jsdoc = (schema: JsonSchema, pad: string) => {
  const description: Array<string> = typeof schema.description === "string" ? schema.description.split("\n") : []
  const all = [...description, ...docTags(schema)].map((line) => line.replaceAll("*/", "* /").trimEnd())
  // Drops blank lines at both ends. If all are blank, the slice runs from -1 to 0 and is empty.
  const lines = all.slice(all.findIndex(Boolean), all.findLastIndex(Boolean) + 1)
  if (lines.length === 0) return ""
  if (lines.length === 1) return `${pad}/** ${lines[0]} */\n`
  return [`${pad}/**`, ...lines.map((line) => `${pad} *${line && ` ${line}`}`), `${pad} */\n`].join("\n")
}

const renderObject = (schema: JsonSchema, context: Context, depth: number) => {
  const pad = "  ".repeat(depth + 1)
  const required = new Set(schema.required)
  const lines = Object.entries<JsonSchema>(schema.properties ?? {}).map(([name, property]) => {
    const key = `${identifierSegment.test(name) ? name : JSON.stringify(name)}${required.has(name) ? "" : "?"}`
    return `${charged(jsdoc(property, pad) + pad + key, context)}: ${renderSchema(property, context, depth + 1)},`
  })
  if (isObject(schema.additionalProperties)) {
    lines.push(`${pad}[key: string]: ${renderSchema(schema.additionalProperties, context, depth + 1)},`)
  }
  return lines.length === 0 ? "{}" : ["{", ...lines, `${"  ".repeat(depth)}}`].join("\n")
}

const isNumber = ({ type }: JsonSchema) => type === "number"

/** The schema library writes a number that need not be finite as a number or one of three texts. */
const isNonFinite = (schema: JsonSchema) =>
  schema.type === "string" &&
  schema.enum?.length > 0 &&
  schema.enum.every((text: string) => ["NaN", "Infinity", "-Infinity"].includes(text))

const renderAlternatives = ({ anyOf, oneOf, ...rest }: JsonSchema, context: Context, depth: number) => {
  const options: ReadonlyArray<JsonSchema> = anyOf ?? oneOf
  if (options.some(isNumber) && options.every((option) => isNumber(option) || isNonFinite(option))) return "number"
  const [first, second] = options
  const isAnyObject = first?.type === "object" && !first.properties && second?.type === "array" && !second.items
  if (options.length === 2 && isAnyObject) return "{}"
  const types = options.map((option) => renderSchema(option, context, depth + 1))
  // A union with `unknown` is `unknown`, whatever the other options are.
  if (types.includes(UNKNOWN)) return UNKNOWN
  return intersection([types.join(" | "), renderSchema(rest, context, depth + 1)])
}

const renderSchema = (given: JsonSchema, outer: Context, depth: number): string => {
  outer.spend(1)
  if (depth > MAX_RENDER_DEPTH) return UNKNOWN
  const { definitions, $defs, ...schema } = given
  const context = definitions || $defs ? { ...outer, definitions: [...outer.definitions, definitions, $defs] } : outer
  const deeper = (part: JsonSchema) => renderSchema(part, context, depth + 1)

  if (schema.$ref) {
    const { $ref, ...rest } = schema
    // The target stays at the same depth, so a chain of references is bounded by `expanding` and
    // the budget alone. Keywords beside the reference narrow the type further.
    const followed = follow($ref, context)
    return followed ? intersection([renderSchema(followed.target, followed.context, depth), deeper(rest)]) : UNKNOWN
  }
  if (schema.const !== undefined) return charged(renderLiteral(schema.const), context)
  if (schema.enum) return charged(schema.enum.map(renderLiteral).join(" | "), context)
  if (schema.anyOf || schema.oneOf) return renderAlternatives(schema, context, depth)
  if (schema.allOf) {
    const { allOf, ...rest } = schema
    // `intersection` drops `unknown`, so a member with a dead reference would vanish from the
    // type; the whole becomes `unknown` instead. Starting with nothing in `expanding` keeps a
    // member from failing merely because its definition is being written out further up.
    if (allOf.some((member: JsonSchema) => hasUnresolvedRef(member, { ...context, expanding: [] }))) return UNKNOWN
    return intersection([rest, ...allOf].map(deeper))
  }
  const { type } = schema
  // Each type keeps the other keywords: `["array", "null"]` with string items gives `Array<string>
  // | null`.
  if (Array.isArray(type)) return type.map((each) => deeper({ ...schema, type: each })).join(" | ")
  if (type === "integer") return "number"
  if (["string", "number", "boolean", "null"].includes(type)) return type
  if (type === "array") return `Array<${deeper(schema.items ?? {})}>`
  return type === "object" || schema.properties ? renderObject(schema, context, depth) : UNKNOWN
}

/** Throws when the schema is malformed, or its type too large. */
export const renderType = (schema: JsonSchema, definitions?: unknown) => {
  let left = MAX_RENDER_NODES
  const spend = (nodes: number) => {
    left -= nodes
    // The whole type is given up, not just the part that went over; `toTypeScript` and
    // `jsonSchemaToTypeScript` turn the error into `unknown`.
    if (left < 0) throw new RangeError("The type is too large.")
  }
  return renderSchema(schema, { definitions: [definitions], expanding: [], spend }, 0)
}

// How the arguments of a plugin's tool are shown to models. Plugins declare each of them with a schema of the zod
// library, of whatever copy they have, or as JSON Schema.
import { type JsonSchema, Predicate } from "effect"
import { z } from "zod"

type Arguments = Readonly<Record<string, unknown>>

const isLibrarySchema = (value: unknown): value is z.ZodType => Predicate.isObject(value) && "_zod" in value

/** Titles and descriptions. The plugin's copy of the library keeps them in a registry of its own. */
const descriptions = (root: z.ZodType) => {
  const registry = z.registry<z.GlobalMeta>()
  const seen = new Set<unknown>()
  const visit = (value: unknown) => {
    if (!Predicate.isObjectOrArray(value) || seen.has(value)) return
    seen.add(value)
    if (!isLibrarySchema(value)) return Object.values(value).forEach(visit)
    const { description } = value
    const meta = { ...value.meta?.(), ...(description !== undefined && { description }) }
    if (Object.keys(meta).length > 0) registry.add(value, meta)
    visit(value._zod.def)
  }
  visit(root)
  return registry
}

/** An older draft wrote exclusive bounds as booleans, which providers refuse. A plugin's metadata may still hold them. */
const dropBooleanBounds = ({ jsonSchema }: { readonly jsonSchema: Record<string, unknown> }) => {
  for (const key of ["exclusiveMinimum", "exclusiveMaximum"]) {
    if (typeof jsonSchema[key] === "boolean") delete jsonSchema[key]
  }
}

/**
 * Throws when an argument can't be told in JSON Schema, as a date can't. Definitions stay under `$defs`, where the
 * references to them point.
 */
export const pluginArgsJsonSchema = (schema: z.ZodType): JsonSchema.JsonSchema =>
  z.toJSONSchema(schema, { io: "input", metadata: descriptions(schema), override: dropBooleanBounds })

const isJsonSchema = (value: unknown) => typeof value === "boolean" || Predicate.isObject(value)

export const legacyJsonSchema = (args: Arguments): JsonSchema.JsonSchema => {
  const properties = Object.fromEntries(Object.entries(args).filter(([, value]) => isJsonSchema(value)))
  return { type: "object", properties, required: Object.keys(properties) }
}

export const jsonSchemaOf = (args: Arguments = {}): JsonSchema.JsonSchema => {
  const entries = Object.entries(args)
  return entries.every((entry): entry is [string, z.ZodType] => isLibrarySchema(entry[1]))
    ? pluginArgsJsonSchema(z.object(Object.fromEntries(entries)))
    : legacyJsonSchema(args)
}

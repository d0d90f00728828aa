// What is read from a tool's schemas: the types of its signature, the properties that a search finds it by, and the
// check of its input and output.
import { Schema } from "effect"
import type { Definition, JsonSchema, ToolSchema } from "./tool.ts"
import { findDefinition, renderType } from "./tool-schema/render.ts"

/** A tool stays callable when its schema can't be described. */
const orElse = <A>(fallback: A, read: () => A) => {
  try {
    return read()
  } catch {
    return fallback
  }
}

export const toTypeScript = (schema: Schema.Top, decoded = false) =>
  orElse("unknown", () => {
    const document = Schema.toJsonSchemaDocument(decoded ? Schema.toType(schema) : schema)
    return renderType(document.schema, document.definitions)
  })

export const jsonSchemaToTypeScript = (schema: JsonSchema) => orElse("unknown", () => renderType(schema))

const typeOf = (schema: ToolSchema, decoded: boolean) =>
  Schema.isSchema(schema) ? toTypeScript(schema, decoded) : jsonSchemaToTypeScript(schema)

type Schemas = Pick<Definition, "input" | "output">

/** What a script must pass. */
export const inputTypeScript = ({ input }: Schemas) => typeOf(input, false)

/** What a script receives. */
export const outputTypeScript = ({ output }: Schemas) => (output ? typeOf(output, true) : "unknown")

export interface InputProperty {
  readonly name: string
  readonly description?: string
  readonly required: boolean
}

export const inputProperties = ({ input }: Schemas) =>
  orElse<ReadonlyArray<InputProperty>>([], () => {
    const document = Schema.isSchema(input) ? Schema.toJsonSchemaDocument(input) : undefined
    const schema: JsonSchema = document?.schema ?? input
    const tables = [document?.definitions, schema.definitions, schema.$defs]
    const root = schema.$ref ? findDefinition(schema.$ref, tables)?.target : schema
    const required = new Set(root?.required)
    return Object.entries<JsonSchema>(root?.properties ?? {}).map(([name, { description }]) => ({
      name,
      ...(typeof description === "string" && { description }),
      required: required.has(name),
    }))
  })

const decode = (schema: ToolSchema | undefined, value: unknown) =>
  Schema.isSchema(schema) ? Schema.decodeUnknownSync(schema as Schema.Codec<unknown>)(value) : value

export const decodeInput = ({ input }: Schemas, value: unknown) => decode(input, value)

export const decodeOutput = ({ output }: Schemas, value: unknown) => decode(output, value)

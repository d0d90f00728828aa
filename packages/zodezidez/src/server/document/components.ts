// What the API document says about single components, beyond what their declarations give.
import { type Components, type JsonSchema, nullable, resolve } from "./json-schema.ts"

const LegacyComponentDescriptions = new Map([
  ["LogLevel", "Log level"],
  ["ServerConfig", "Server configuration for zodezidez serve and web commands"],
  ["LayoutConfig", "Deprecated: the stretch layout is always used."],
])

/**
 * Changes the schema in place. Names that it does not declare are skipped, and without a schema
 * nothing happens, so callers can pass a component that may be absent.
 */
export const allowNull = (schema: JsonSchema | undefined, ...names: ReadonlyArray<string>) => {
  const properties = schema?.properties ?? {}
  for (const name of names) if (properties[name]) properties[name] = nullable(properties[name])
}

const allowAnyProperty = (schema: JsonSchema | undefined) => {
  if (schema) schema.additionalProperties = {}
}

/** The schema of the values of a map. */
const valuesOf = (schema: JsonSchema | undefined) =>
  typeof schema?.additionalProperties === "object" ? schema.additionalProperties : undefined

/**
 * Two properties are treated inside rather than as a whole: `share` keeps its type while its `url`
 * may be null, and `time` keeps its type while each of its fields may be null. With `time:
 * {created, updated}` the result still demands an object, but `created: null` fits.
 */
const makePropertiesNullable = (schema: JsonSchema) => {
  for (const [name, property] of Object.entries(schema.properties ?? {})) {
    if (name === "share" && property.properties?.url) allowNull(property, "url")
    else if (name === "time" && property.properties) makePropertiesNullable(property)
    else allowNull(schema, name)
  }
}

/**
 * Finds components by their flat names, so it has to run after normalizeComponentNames. One that
 * is absent is passed over.
 */
export const applyLegacySchemaOverrides = (components: Components) => {
  const { AgentConfig, Command, Workspace, GlobalSession, ProviderConfig, SyncEventSessionUpdated } = components
  allowAnyProperty(AgentConfig)
  if (Command?.properties?.template) Command.properties.template = { type: "string" }
  allowNull(Workspace, "branch", "directory", "extra")
  allowNull(GlobalSession, "project")
  allowAnyProperty(ProviderConfig?.properties?.options)
  // Two maps deep: `models` maps to model schemas, and the `variants` of each of those map to the
  // schemas that are opened here.
  allowAnyProperty(valuesOf(valuesOf(ProviderConfig?.properties?.models)?.properties?.variants))

  const update = SyncEventSessionUpdated?.properties?.syncEvent?.properties?.data?.properties
  // `info` may be a reference. Resolving it first means that the copy below holds the fields
  // themselves, which a copied reference would not.
  const info = resolve(components, update?.info)
  if (update && info) {
    // A copy: everywhere else a session has no nulls.
    update.info = structuredClone(info)
    makePropertiesNullable(update.info)
  }
}

/**
 * Drops the description of every component that the table does not list. Only the component's own
 * text is concerned; descriptions on its properties stay.
 */
export const normalizeComponentDescriptions = (components: Components) => {
  for (const [name, schema] of Object.entries(components)) {
    const description = LegacyComponentDescriptions.get(name)
    if (description) schema.description = description
    else delete schema.description
  }
}

const legacyError = (name: string, details: Components = {}): JsonSchema => ({
  type: "object",
  required: ["name", "data"],
  properties: {
    name: { type: "string", enum: [name] },
    data: { type: "object", required: ["message"], properties: { message: { type: "string" }, ...details } },
  },
})

/**
 * Replaces whatever the generator wrote under these two names. normalizeOperation points error
 * answers at them. The literal in `name` is "BadRequest", without the suffix of its component, as
 * BadRequestError in errors.ts has it.
 */
export const addLegacyErrorSchemas = (components: Components) => {
  const kind = { type: "string", enum: ["Params", "Headers", "Query", "Body", "Payload"] }
  components.BadRequestError = legacyError("BadRequest", { kind })
  components.NotFoundError = legacyError("NotFoundError")
}

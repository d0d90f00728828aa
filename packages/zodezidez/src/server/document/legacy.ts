// Brings the generated API document into the shape that clients of the first generation were made from: flat names,
// optional fields without null, one form of errors, and streams that name their events.
import { Record } from "effect"
import { normalizeComponentNames } from "./component-names.ts"
import { addLegacyErrorSchemas, applyLegacySchemaOverrides, normalizeComponentDescriptions } from "./components.ts"
import { type Components, referencesIn, referredName, stripOptionalNull } from "./json-schema.ts"
import { normalizeOperation, type Operation } from "./operation.ts"

const methods = ["get", "post", "put", "delete", "patch"] as const

interface Document {
  paths: Record<string, Partial<Record<(typeof methods)[number], Operation>>>
  components: { schemas: Components; securitySchemes?: unknown }
}

/** The errors of the HTTP layer itself, which may have lost their last use. */
const builtInErrors = ["UnauthorizedError", "effect_HttpApiError_BadRequest", "effect_HttpApiError_NotFound"]

const deleteUnusedLegacyErrorComponents = ({ paths, components }: Document) => {
  const used = new Set(referencesIn(paths).map(referredName))
  for (const name of builtInErrors) if (!used.has(name)) delete components.schemas[name]
}

/**
 * The generator can leave a component that refers to itself alone. The document without annotations has its schema:
 * `regenerate` makes that one, which takes a while.
 */
export const fixSelfReferencingComponents = (components: Components, regenerate: () => { components: object }) => {
  const hollow = Object.keys(components).filter((name) => referredName(components[name]) === name)
  if (hollow.length === 0) return
  const { schemas } = JSON.parse(JSON.stringify(regenerate().components)) as Document["components"]
  for (const name of hollow) if (schemas[name]) components[name] = schemas[name]
}

export const matchLegacyOpenApi = (generated: object, regenerate: () => { components: object }) => {
  // Through text, since the generator uses one object in several places, and these are changed one by one.
  const document: Document = JSON.parse(JSON.stringify(generated))
  fixSelfReferencingComponents(document.components.schemas, regenerate)
  const components = Record.map(document.components.schemas, stripOptionalNull)
  document.components.schemas = components
  delete document.components.securitySchemes

  normalizeComponentNames(document, components)
  applyLegacySchemaOverrides(components)
  normalizeComponentDescriptions(components)
  addLegacyErrorSchemas(components)
  for (const [path, item] of Object.entries(document.paths)) {
    for (const method of methods) if (item[method]) normalizeOperation(method, path, item[method], components)
  }
  deleteUnusedLegacyErrorComponents(document)
  return document
}

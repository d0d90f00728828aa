// Gives the components of the API document flat names, and one name to those that the generator wrote twice.
import { isDeepStrictEqual } from "node:util"
import { type Components, type JsonSchema, reference, referencesIn, referredName } from "./json-schema.ts"

const capitalized = (part: string) => part.charAt(0).toUpperCase() + part.slice(1)

export const componentTypeName = (name: string) => {
  const parts = name.split(".")
  return parts.length === 1
    ? name
    : parts
        .filter((part) => !/^\d+$/.test(part))
        .map(capitalized)
        .join("")
}

/** The generator numbers the copies of a schema: `Session_1`. */
const unnumbered = (name: string) => name.replace(/_?\d+$/, "")

/** It names an error class by the form in which that travels: `NotFoundErrorEncoded`. */
const unencoded = (name: string) => name.replace(/(?<=Error)Encoded$/, "")

/** Changes `components`, and the references anywhere in `document`. */
export const normalizeComponentNames = (document: object, components: Components) => {
  // The references are rewritten once, at the end: the document is large.
  const renamed = new Map<string, string>()
  const current = (name: string): string => (renamed.has(name) ? current(renamed.get(name)!) : name)

  const canonical = (value: unknown): unknown => {
    if (typeof value !== "object" || value === null) return value
    if (Array.isArray(value)) return value.map(canonical)
    if ("$ref" in value && typeof value.$ref === "string") {
      const name = current(referredName(value as JsonSchema)!)
      return reference(components[unnumbered(name)] ? unnumbered(name) : name)
    }
    const entries = Object.entries(value).filter(([key]) => key !== "description")
    return Object.fromEntries(entries.map(([key, each]) => [key, canonical(each)]))
  }

  /** A name that another schema has taken stays with that one. */
  const rename = (from: string, to: string) => {
    if (from === to) return
    if (components[to] && !isDeepStrictEqual(canonical(components[from]), canonical(components[to]))) return
    components[to] ??= components[from]!
    delete components[from]
    renamed.set(from, to)
  }

  for (const name of Object.keys(components)) rename(name, componentTypeName(unencoded(name)))
  for (const name of Object.keys(components)) if (components[unnumbered(name)]) rename(name, unnumbered(name))
  for (const found of referencesIn(document)) Object.assign(found, reference(current(referredName(found)!)))
}

// The documented tools of a tree, as the instructions show them and as the search finds them.
import { type Definition, isDefinition, type Tools } from "../tool.ts"
import { identifierSegment } from "../tool-schema/render.ts"
import { inputProperties, inputTypeScript, outputTypeScript } from "../tool-schema.ts"

export interface DescribedTool {
  /** With dots between its segments. */
  readonly path: string
  readonly description: string
  readonly signature: string
}

export interface SearchEntry {
  readonly description: DescribedTool
  /**
   * The first segment of the path, so deeper levels belong to the same group.
   */
  readonly namespace: string
  /** In lower case. */
  readonly searchText: string
}

/** How a script writes a path. */
export const toolExpression = (path: string) => {
  // A segment that is no plain identifier goes in brackets: `a.my-note` becomes
  // `tools.a["my-note"]`.
  const member = (name: string) => (identifierSegment.test(name) ? `.${name}` : `[${JSON.stringify(name)}]`)
  return `tools${path.split(".").map(member).join("")}`
}

/**
 * Needs only the description and the schemas, so the type leaves out the parts that matter for
 * running.
 */
export const describeDefinition = (path: string, definition: Omit<Definition, "_tag" | "run">): DescribedTool => ({
  path,
  description: definition.description,
  signature: `${toolExpression(path)}(input: ${inputTypeScript(definition)}): Promise<${outputTypeScript(definition)}>`,
})

/**
 * Walks the namespaces in depth and extends the prefix on the way: a definition at `b` inside `a`
 * gets the path "a.b".
 */
const definitions = (tools: Tools, prefix = ""): Array<readonly [path: string, definition: Definition]> =>
  Object.entries(tools).flatMap(([name, member]) => {
    // Tested first, because a definition is an object as well and would otherwise be walked like a
    // namespace.
    if (isDefinition(member)) return [[prefix + name, member] as const]
    // Bare functions have no description or schema to show. They can be called but are neither
    // listed nor found by a search.
    return typeof member === "function" ? [] : definitions(member, `${prefix}${name}.`)
  })

const toSearchEntry = (path: string, definition: Definition): SearchEntry => {
  // Names and descriptions of the input's properties can be searched too, so a tool is found by a
  // word that occurs only there.
  const properties = inputProperties(definition).flatMap(({ name, description }) =>
    description === undefined ? [name] : [name, description],
  )
  return {
    description: describeDefinition(path, definition),
    namespace: path.split(".")[0]!,
    searchText: [path, definition.description, ...properties].join("\n").toLowerCase(),
  }
}

/** In the order of the tree. */
export const searchIndex = (tools: Tools): ReadonlyArray<SearchEntry> =>
  definitions(tools).map(([path, definition]) => toSearchEntry(path, definition))

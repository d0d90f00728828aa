// The tool with which a script finds the tools that the instructions had no room for.
import { Effect, Schema } from "effect"
import * as Tool from "../tool.ts"
import { describeDefinition, type SearchEntry, toolExpression } from "./catalog.ts"

export const reservedNamespace = "$codemode"
export const defaultSearchLimit = 10

/** Every term is tried on every tool without a pause, and a script can make a query of millions. */
const MAX_QUERY_LENGTH = 2000

/**
 * A limit of 0 would return an empty page whose next offset equals the present one, so a script
 * that follows `next` would never get to the end.
 */
const PositiveInt = Schema.Int.check(Schema.isGreaterThanOrEqualTo(1))
const NonNegativeInt = Schema.Int.check(Schema.isGreaterThanOrEqualTo(0))

const SearchInput = Schema.Struct({
  query: Schema.optionalKey(Schema.String),
  namespace: Schema.optionalKey(Schema.String),
  limit: Schema.optionalKey(PositiveInt),
  offset: Schema.optionalKey(NonNegativeInt),
})
/** Also takes `offset: next?.offset`. In a signature it would promise to take null. */
const LenientSearchInput = SearchInput.mapFields(({ query, namespace, limit, offset }) => ({
  query: Schema.optional(query.schema),
  namespace: Schema.optional(namespace.schema),
  limit: Schema.optional(limit.schema),
  offset: Schema.optional(offset.schema),
}))
const SearchItem = Schema.Struct({ path: Schema.String, description: Schema.String, signature: Schema.String })
const SearchOutput = Schema.Struct({
  items: Schema.Array(SearchItem),
  remaining: NonNegativeInt,
  next: Schema.NullOr(Schema.Struct({ offset: NonNegativeInt })),
})

const declaration = { description: "Search available Code Mode tools", input: SearchInput, output: SearchOutput }

export const searchSignature = describeDefinition(`${reservedNamespace}.search`, declaration).signature

/** Each word of the query, with what its singular may be. */
const termsOf = (query: string) =>
  query
    .slice(0, MAX_QUERY_LENGTH)
    .replace(/([a-z0-9])([A-Z])/g, "$1 $2")
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter(Boolean)
    .map((term) => [
      term,
      ...(term.endsWith("es") && term.length > 3 ? [term.slice(0, -2)] : []),
      ...(term.endsWith("s") && term.length > 2 ? [term.slice(0, -1)] : []),
    ])

/**
 * The tests add up: for the path `github.issues.list` the term "list" earns 20 and 8, then 4 and 2
 * if the description and `searchText` have it too. The forms of one term share each test, so
 * "issues", "issu" and "issue" can't score it twice. `searchText` is compared as it stands, and
 * since terms are lower case, capitals in it match nothing.
 */
const scoreOf = (entry: SearchEntry, terms: ReadonlyArray<ReadonlyArray<string>>) => {
  const path = entry.description.path.toLowerCase()
  const description = entry.description.description.toLowerCase()
  let score = 0
  for (const forms of terms) {
    if (forms.some((form) => path === form || path.endsWith(`.${form}`))) score += 20
    if (forms.some((form) => path.includes(form))) score += 8
    if (forms.some((form) => description.includes(form))) score += 4
    if (forms.some((form) => entry.searchText.includes(form))) score += 2
  }
  return score
}

const rank = (scope: ReadonlyArray<SearchEntry>, query: string) => {
  const wanted = query.replace(/^tools\./, "")
  // An exact path, with or without `tools.`, hides the other tools in scope, even those whose path
  // contains it. The check of `wanted` below keeps an empty query out of this shortcut.
  const exact = scope.find(({ description: { path } }) => path === wanted || toolExpression(path) === query)
  if (wanted && exact) return [exact.description]
  const terms = termsOf(query)
  // A query without terms, whether empty or just punctuation, keeps every tool at score 0, so the
  // tie-break lists them by path.
  return scope
    .map((entry) => ({ tool: entry.description, score: scoreOf(entry, terms) }))
    .filter(({ score }) => terms.length === 0 || score > 0)
    .sort((a, b) => b.score - a.score || a.tool.path.localeCompare(b.tool.path))
    .map(({ tool }) => tool)
}

export const makeSearchTool = (index: ReadonlyArray<SearchEntry>) =>
  Tool.make({
    ...declaration,
    input: LenientSearchInput,
    run: ({ query = "", namespace, limit = defaultSearchLimit, offset = 0 }: typeof LenientSearchInput.Type) =>
      Effect.sync(() => {
        const scope = index.filter((entry) => namespace === undefined || entry.namespace === namespace)
        const found = rank(scope, query.trim())
        const items = found.slice(offset, offset + limit).map((tool) => ({ ...tool, path: toolExpression(tool.path) }))
        // With 25 found and an offset of 40 the difference is -15, which the output schema would
        // refuse.
        const remaining = Math.max(0, found.length - offset - items.length)
        // With 25 found and the default limit, the offsets are 0, 10 and 20, then `next` is null.
        // A script has to stop there: `next?.offset` is then undefined, and the default starts
        // over at 0.
        return { items, remaining, next: remaining > 0 ? { offset: offset + items.length } : null }
      }),
  })

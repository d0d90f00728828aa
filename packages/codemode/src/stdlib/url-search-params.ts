// Query lists. One that belongs to a URL changes that URL's query.
import { boundedData } from "../data-boundary.ts"
import { failure } from "../interpreter/errors.ts"
import { Budget, checkItems } from "../sizes.ts"
import { entriesOf, isDataObject, isObject, SandboxMap, SandboxURLSearchParams } from "../values.ts"
import { applyCollectionCallback, forEachEntry } from "./callbacks.ts"
import { uriArgument } from "./url.ts"
import { type Arguments, coerceToString, type Method, methods, spreadItems } from "./value.ts"

/**
 * Arrays, Maps and other query lists are spread, and the caller checks their items as pairs. A
 * plain object is first copied through `boundedData`, and its entries serve as the pairs. When the
 * copy is no data object, the result is an empty list rather than an error.
 */
const pairsOf = (initial: object): ReadonlyArray<unknown> => {
  if (Array.isArray(initial) || initial instanceof SandboxMap || initial instanceof SandboxURLSearchParams) {
    // The assertion holds because `spreadItems` gives a list for each of the three kinds tested
    // above.
    return spreadItems(initial)!
  }
  const copy = boundedData(initial, "new URLSearchParams input")
  return isDataObject(copy) ? entriesOf(copy) : []
}

/**
 * The default stands in for a missing or `undefined` argument only, not for `null`. A value that
 * is no object is read as query text, and an object as a list of pairs.
 */
export const constructURLSearchParams = ([initial = ""]: Arguments) => {
  if (!isObject(initial)) {
    return new SandboxURLSearchParams(new URLSearchParams(uriArgument(initial, "new URLSearchParams input")))
  }
  const params = new URLSearchParams()
  // One budget serves all the pairs, so that names and values count together and not each text by
  // itself.
  const budget = new Budget("new URLSearchParams input")
  for (const pair of pairsOf(initial)) {
    // The entries of a Map or of a plain object have this form already, so the check matters for
    // arrays that a script wrote itself.
    if (!Array.isArray(pair) || pair.length !== 2) {
      throw failure("new URLSearchParams(...) expects an array of [name, value] pairs.").as("TypeError")
    }
    const name = budget.text(uriArgument(pair[0], "URLSearchParams name"))
    params.append(name, budget.text(uriArgument(pair[1], "URLSearchParams value")))
  }
  return new SandboxURLSearchParams(params)
}

const requireArguments = (args: Arguments, count: number, name: string) => {
  if (args.length >= count) return
  throw failure(`URLSearchParams.${name} requires ${count} ${count === 1 ? "argument" : "arguments"}.`).as("TypeError")
}

const textAt = (args: Arguments, index: number, name: string) =>
  uriArgument(args[index], `URLSearchParams.${name} argument ${index + 1}`)

/**
 * Serves both `append` and `set`: the name it is called by picks the native method, so the cast
 * holds only while the table lists it under those two.
 */
const adding: Method<SandboxURLSearchParams> = ({ params }, args, name) => {
  requireArguments(args, 2, name)
  params[name as "append" | "set"](textAt(args, 0, name), textAt(args, 1, name))
  // Counted after the change, because `set` may replace or remove pairs and the new size is not
  // known before.
  checkItems(params.size)
}

/**
 * The second argument comes as a function, so that it is converted only when used: `get` and
 * `getAll` never ask for it. When it is `undefined`, `delete` and `has` go by the name alone.
 */
const byName =
  (
    use: (params: URLSearchParams, key: string, value: () => string | undefined) => unknown,
  ): Method<SandboxURLSearchParams> =>
  ({ params }, args, name) => {
    requireArguments(args, 1, name)
    return use(params, textAt(args, 0, name), () => (args[1] === undefined ? undefined : textAt(args, 1, name)))
  }

export const urlSearchParamsMethods = methods<SandboxURLSearchParams>({
  append: adding,
  set: adding,
  delete: byName((params, key, value) => params.delete(key, value())),
  has: byName((params, key, value) => params.has(key, value())),
  get: byName((params, key) => params.get(key)),
  getAll: byName((params, key) => params.getAll(key)),
  sort: ({ params }) => params.sort(),
  // An array taken at the time of the call, so later changes to the query do not show in it.
  keys: ({ params }) => [...params.keys()],
  values: ({ params }) => [...params.values()],
  entries: spreadItems,
  toString: (self: SandboxURLSearchParams) => coerceToString(self),
  forEach: (self, args, name, run) => {
    requireArguments(args, 1, name)
    return forEachEntry(applyCollectionCallback(run, args[0], "URLSearchParams.forEach"), self.params, self)
  },
})

// The functions of `Object`. They work on copies, so none changes an argument: not even `assign` its target.
import { boundedData } from "../data-boundary.ts"
import { failure, rejectBlockedKey } from "../interpreter/errors.ts"
import { Budget } from "../sizes.ts"
import { dataObject, entriesOf, isDataObject, isSandboxValue, SandboxMap, SandboxURLSearchParams } from "../values.ts"
import { coerceToString, functions } from "./value.ts"

/**
 * Runs the functions of `Object` on copies that the data boundary has limited. `copyOf` turns a
 * sandbox value such as a Map into an empty object, so its keys are `[]`. `fieldsOf` builds on it
 * and also refuses whatever isn't a data object. `fromEntries` has its own path, since its source
 * may be a Map or search parameters.
 */
const copyOf = (value: unknown, name: string) => {
  const copy = boundedData(value, `Object.${name} input`)
  return isSandboxValue(copy) ? dataObject() : copy
}

/**
 * Arrays fail here, so `values` and `entries` refuse them. `keys` calls `copyOf` directly and
 * accepts them.
 */
const fieldsOf = (value: unknown, name: string, expected = "a data object") => {
  const copy = copyOf(value, name)
  if (!isDataObject(copy)) throw failure(`Object.${name} expects ${expected}.`)
  return copy
}

const toKey = (value: unknown) => (isSandboxValue(value) ? "[object Object]" : coerceToString(value))

/**
 * One budget adds up the keys of all pairs. The key is tested before it is written, and a later
 * pair replaces an earlier one with the same key.
 */
const fromPairs = (pairs: Iterable<unknown>, keyOf: (value: unknown) => string) => {
  const object = dataObject()
  const budget = new Budget("Object.fromEntries input")
  for (const pair of pairs) {
    if (!Array.isArray(pair)) throw failure("Object.fromEntries expects [key, value] pairs.")
    const key = budget.text(keyOf(pair[0]))
    rejectBlockedKey(key)
    object[key] = pair[1]
  }
  return object
}

export const objectStatics = functions({
  keys: ([value], name) => {
    const copy = copyOf(value, name)
    if (!isDataObject(copy) && !Array.isArray(copy)) throw failure("Object.keys expects a data object or array.")
    return Array.isArray(copy) ? copy.map((_, index) => String(index)) : Object.keys(copy)
  },
  values: ([value], name) => entriesOf(fieldsOf(value, name)).map(([, item]) => item),
  entries: ([value], name) => entriesOf(fieldsOf(value, name)),
  hasOwn: ([value, key], name) => Object.hasOwn(fieldsOf(value, name), toKey(key)),
  // Later sources win: `assign({a: 1}, null, {a: 2})` gives `{a: 2}`.
  assign: (sources, name) => {
    const object = dataObject()
    for (const source of sources) {
      if (source == null) continue
      for (const [key, item] of entriesOf(fieldsOf(source, name, "data objects"))) object[key] = item
    }
    return object
  },
  fromEntries: ([source]) => {
    // Read directly, because `copyOf` would see no fields in it. The values are copied later, when
    // `invokeGlobalMethod` bounds the result.
    if (source instanceof SandboxMap) return fromPairs(source.map, coerceToString)
    if (source instanceof SandboxURLSearchParams) return fromPairs(source.params, coerceToString)
    const pairs = boundedData(source, "Object.fromEntries input")
    if (!Array.isArray(pairs)) throw failure("Object.fromEntries expects an array of [key, value] pairs.")
    return fromPairs(pairs, toKey)
  },
})

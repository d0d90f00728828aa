// What the whole library stands on: the form of its tables, and how a value becomes a text, a number or a list.
import { boundedData } from "../data-boundary.ts"
import { failure } from "../interpreter/errors.ts"
import type { CoercionFunction, Interpreter } from "../interpreter/model.ts"
import { Budget, checkText, collect } from "../sizes.ts"
import {
  isObject,
  isoText,
  SandboxDate,
  SandboxMap,
  SandboxRegExp,
  SandboxSet,
  SandboxURL,
  SandboxURLSearchParams,
} from "../values.ts"

/**
 * A missing argument reads as `undefined`, so functions that must tell the two apart look at the
 * length.
 */
export type Arguments = ReadonlyArray<unknown>

/**
 * The name is that of the entry called, which lets one function serve several entries and name
 * itself in errors.
 */
export type LibraryFunction = (args: Arguments, name: string) => unknown

/** A method that calls a function of the script is a generator. */
export type Method<Receiver> = (receiver: Receiver, args: Arguments, name: string, run: Interpreter) => unknown

// Maps, since a script picks the names and an object would answer to `constructor`.
export const functions = (table: Record<string, LibraryFunction>) => new Map(Object.entries(table))
export const methods = <Receiver>(table: Record<string, Method<Receiver>>) => new Map(Object.entries(table))

/** Entries of a table that differ only in their name. */
export const forNames = <const Name extends string, A>(names: ReadonlyArray<Name>, make: (name: Name) => A) =>
  Object.fromEntries(names.map((name) => [name, make(name)]))

/**
 * The outermost call makes the budget and hands it down, so nested arrays count against the same
 * one. Inner arrays are joined with commas whatever the separator: `[1, [2, 3], null]` with "-"
 * gives "1-2,3-".
 */
export const joinItems = (list: Arguments, separator: string, budget = new Budget("The text of an array")): string =>
  list
    .map((item, index) => {
      // Items that add no text, such as `null`, are counted here as well.
      budget.visit()
      if (index > 0) budget.text(separator)
      if (Array.isArray(item)) return joinItems(item, ",", budget)
      return item == null ? "" : budget.text(coerceToString(item))
    })
    .join(separator)

/**
 * Gives the text back unchanged, so that the check can wrap an expression.
 */
export const limitedText = (text: string) => {
  checkText(text.length)
  return text
}

/**
 * Works by the kind of the value and calls no `toString` that a script put on an object: such an
 * object gives "[object Object]". Arrays go to `joinItems`, which comes back here for each item
 * that is neither an array nor nullish.
 */
export const coerceToString = (value: unknown): string => {
  if (!isObject(value)) return String(value)
  if (Array.isArray(value)) return joinItems(value, ",")
  // The ISO form, unlike the long local form of a native Date. A time without such a form falls to
  // the fixed text.
  if (value instanceof SandboxDate) return isoText(value.time) ?? "Invalid Date"
  if (value instanceof SandboxRegExp) return String(value.regex)
  if (value instanceof SandboxMap) return "[object Map]"
  if (value instanceof SandboxSet) return "[object Set]"
  if (value instanceof SandboxURL) return limitedText(value.url.href)
  if (value instanceof SandboxURLSearchParams) return limitedText(value.params.toString())
  return "[object Object]"
}

export const coerceToNumber = (value: unknown) => {
  if (!isObject(value)) return Number(value)
  if (value instanceof SandboxDate) return value.time
  // An array counts as its text: `[]` becomes "" and so 0, `["5"]` gives 5, and `[1, 2]` becomes
  // "1,2" and so NaN. The remaining objects are NaN.
  return Array.isArray(value) ? Number(coerceToString(value)) : Number.NaN
}

/** An array is given as it is, anything else as a new one. */
export const spreadItems = (value: unknown): Array<unknown> | undefined => {
  // Not a copy, so whoever changes the result changes the script's own array.
  if (Array.isArray(value)) return value
  if (typeof value === "string") return collect(value)
  if (value instanceof SandboxMap) return collect(value.map)
  if (value instanceof SandboxSet) return collect(value.set)
  // `undefined` tells the caller that the value cannot be spread, which an empty list does not.
  return value instanceof SandboxURLSearchParams ? collect(value.params) : undefined
}

export const parseInteger = (value: unknown, radix: unknown, label: string) => {
  // The radix is not converted: "16" as a text is refused. Left out, it lets `Number.parseInt`
  // choose, which reads "0x1f" as 31.
  if (radix !== undefined && typeof radix !== "number") throw failure(`${label} expects a numeric radix.`)
  return Number.parseInt(coerceToString(value), radix)
}

export const coercions = functions({
  Number: ([value]) => coerceToNumber(value),
  String: ([value]) => coerceToString(value),
  // Plain truthiness, so an empty array or an empty Map is true.
  Boolean: ([value]) => Boolean(value),
  parseInt: ([value, radix], name) => parseInteger(value, radix, name),
  parseFloat: ([value]) => Number.parseFloat(coerceToString(value)),
})

/**
 * Only the value passes the boundary. The radix goes on as it is, since `parseInteger` accepts
 * nothing but a number or `undefined`.
 */
export const invokeCoercion = ({ name }: CoercionFunction, [value, radix]: Arguments) =>
  coercions.get(name)!([boundedData(value, `${name} input`), radix], name)

/**
 * Checks without converting, and gives the same list back. An empty list passes, and so does NaN.
 */
export const numberArguments = (args: Arguments, label: string) => {
  if (!args.every((value) => typeof value === "number")) throw failure(`${label} expects number arguments.`)
  return args
}

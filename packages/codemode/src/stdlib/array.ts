// The functions of `Array`, and the methods of arrays that call nothing back. No array of a script has holes.
import { boundedData } from "../data-boundary.ts"
import { failure, unsupported } from "../interpreter/errors.ts"
import { append, Budget, checkItems, checkTexts, MAX_TEXT } from "../sizes.ts"
import { isDataObject, isSandboxValue } from "../values.ts"
import { callbackMethods } from "./array-callbacks.ts"
import { rejectCircularInsertion } from "./containment.ts"
import { type Arguments, functions, joinItems, methods, spreadItems } from "./value.ts"

type List = Array<unknown>

const from = (args: Arguments) => {
  if (args.length > 1) {
    throw unsupported("Array.from(...) does not support a map function in CodeMode; call .map() on the result instead.")
  }
  // A sandbox value such as a Map or Set goes on as it is, and anything else must first pass
  // `boundedData`.
  const source = isSandboxValue(args[0]) ? args[0] : boundedData(args[0], "Array.from input")
  const items = spreadItems(source)
  if (items) return items
  if (!isDataObject(source) || typeof source.length !== "number") {
    throw failure("Array.from expects an array, string, Map, Set, or array-like value.")
  }
  // A length is just a number that the script wrote, so it is checked before the host allocates
  // for it. NaN and negative lengths pass, and the host reads them as 0.
  checkItems(source.length)
  // Absent indexes are filled with `undefined`, which keeps the array free of holes: { length: 2,
  // 0: "a" } gives ["a", undefined].
  return Array.from({ length: source.length }, (_, index) => source[index])
}

export const arrayStatics = functions({ isArray: ([value]) => Array.isArray(value), of: (items) => items, from })

/**
 * `undefined` passes through, so that each caller can apply its own default, while `null` is
 * refused.
 */
const numeric = (value: unknown, name: string, role: string) => {
  if (value !== undefined && typeof value !== "number") throw failure(`Array.${name} expects ${role} to be a number.`)
  return value
}

/** A search reads every text that is as long as the wanted one. */
const searchable = (list: List, wanted: unknown) => {
  // The product is the most that the texts of equal length can add up to, so below the limit the
  // list needn't be scanned. A wanted text of 1,000 characters in 40,000 items stays under it; in
  // 60,000 items the matching lengths are summed.
  if (typeof wanted === "string" && wanted.length * list.length > MAX_TEXT) {
    checkTexts(list.filter((item) => typeof item === "string" && item.length === wanted.length))
  }
  return list
}

const insertable = (list: List, items: Arguments, name: string) => {
  // This throws before the caller has changed the list. A single item is checked by itself,
  // several as one array.
  rejectCircularInsertion(list, items.length === 1 ? items[0] : items, `Array.${name} result`)
  return items
}

/** The host's `splice` takes its items as arguments, of which it can have only so many. */
const replaceRange = (list: List, start: number, count: number, items: Arguments) => {
  // On [1, 2, 3, 4] with start 1 and count 2, the tail is [2, 3, 4], of which [2, 3] is removed
  // and [4] stays. The list is cut to [1], then gets the new items and the 4. A negative start
  // counts from the end, as `slice` does.
  const tail = list.slice(start)
  const removed = tail.splice(0, count)
  // Checked while the list is still whole, since the next line cuts it.
  checkItems(list.length - removed.length + items.length)
  list.length -= removed.length + tail.length
  append(append(list, items), tail)
  return removed
}

/**
 * One budget is shared by the whole recursion, so an array that is met twice is paid for twice. A
 * depth below 1, or NaN, copies nested arrays without opening them.
 */
const flatten = (list: List, depth: number, into: List, budget: Budget) => {
  for (const item of list) {
    budget.visit()
    if (Array.isArray(item) && depth >= 1) flatten(item, depth - 1, into, budget)
    else into.push(item)
  }
  return into
}

export const arrayMethods = methods<List>({
  ...callbackMethods,
  join: (list, args) => {
    const separator = args.length === 0 ? "," : args[0]
    if (args.length > 1 || typeof separator !== "string") {
      throw failure("Array.join expects zero arguments or one string separator.")
    }
    return joinItems(boundedData(list, "Array.join input") as List, separator)
  },
  includes: (list, args, name) => {
    if (args.length < 1 || args.length > 2) throw failure("Array.includes expects a value and optional start index.")
    return searchable(list, args[0]).includes(args[0], numeric(args[1], name, "start index"))
  },
  indexOf: (list, [value, start], name) => searchable(list, value).indexOf(value, numeric(start, name, "start index")),
  // The host reads an explicit `undefined` here as 0 and would look at the first item only, so a
  // missing start becomes -1, the last item.
  lastIndexOf: (list, [value, start], name) =>
    searchable(list, value).lastIndexOf(value, numeric(start, name, "start index") ?? -1),
  at: (list, [index], name) => list.at(numeric(index, name, "index") ?? 0),
  slice: (list, [start, end], name) => list.slice(numeric(start, name, "start"), numeric(end, name, "end")),
  // Starts from a copy, so `list` is unchanged, and `append` checks the size before each addition.
  // Array arguments are opened one level.
  concat: (list, items) =>
    items.reduce<List>((joined, item) => append(joined, Array.isArray(item) ? item : [item]), list.slice()),
  flat: (list, [depth], name) => flatten(list, numeric(depth, name, "depth") ?? 1, [], new Budget("Array.flat input")),
  reverse: (list) => list.toReversed(),
  toReversed: (list) => list.toReversed(),
  with: (list, [given, value], name) => {
    // A missing index or NaN becomes 0, and fractions are cut before the range check: with three
    // items, -3 to 2 are accepted, and 2.7 means 2.
    const index = Math.trunc(numeric(given, name, "index") || 0)
    if (index < -list.length || index >= list.length) throw failure("Array.with index is out of range.")
    return list.with(index, value)
  },
  push: (list, items, name) => append(list, insertable(list, items, name)).length,
  unshift: (list, items, name) => {
    checkItems(list.length + items.length)
    // One item goes through the host's `unshift`. Any other number goes through `replaceRange`,
    // which removes nothing and puts the whole list back behind the new items.
    if (items.length === 1) list.unshift(insertable(list, items, name)[0])
    else replaceRange(list, 0, 0, insertable(list, items, name))
    return list.length
  },
  pop: (list) => list.pop(),
  shift: (list) => list.shift(),
  splice: (list, args, name) => {
    const start = numeric(args[0], name, "start") ?? 0
    // A start alone removes everything after it: `splice(1)` on [1, 2, 3] removes 2 and 3. With no
    // arguments, or with an explicit `undefined` as count, nothing is removed.
    const count = args.length === 1 ? list.length : (numeric(args[1], name, "delete count") ?? 0)
    if (args.length <= 2) return list.splice(start, count)
    return replaceRange(list, start, count, insertable(list, args.slice(2), name))
  },
  // The one value is put in each slot of the range, so an object is shared by them all, not
  // copied.
  fill: (list, [value, start, end], name) =>
    list.fill(insertable(list, [value], name)[0], numeric(start, name, "start"), numeric(end, name, "end")),
  copyWithin: (list, [target, start, end], name) =>
    list.copyWithin(
      numeric(target, name, "target index") ?? 0,
      numeric(start, name, "start") ?? 0,
      numeric(end, name, "end"),
    ),
  keys: (list) => list.map((_, index) => index),
  values: (list) => list.slice(),
  entries: (list) => list.map((item, index) => [index, item]),
})

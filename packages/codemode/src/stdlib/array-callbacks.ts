// The methods of arrays that call back. They go over a copy, one call after the other, whatever a callback awaits or
// does to the array. Sorting gives a new array.
import { failure } from "../interpreter/errors.ts"
import { CodeModeFunction, type Task } from "../interpreter/model.ts"
import { append, Budget } from "../sizes.ts"
import { applyCollectionCallback, type Callback } from "./callbacks.ts"
import { type Arguments, coerceToNumber, coerceToString, type Method } from "./value.ts"

type List = Array<unknown>

/**
 * The callback is checked before the walk begins, so a wrong one fails even on an empty array. The
 * `list` itself never reaches `visit`: the loops and the callback's third argument both use the
 * copy.
 */
const overCopy =
  (visit: (items: List, call: Callback, args: Arguments, name: string) => Task): Method<List> =>
  (list, args, name, run) =>
    visit(list.slice(), applyCollectionCallback(run, args[0], `Array.${name}`), args, name)

/**
 * `take` decides what one call adds to the answer: `map` pushes the result, `filter` pushes the
 * item if the result is truthy. What `take` returns is ignored.
 */
const gathering = (take: (into: List, result: unknown, item: unknown) => unknown) =>
  overCopy(function* (items, call) {
    const gathered: List = []
    // The count is read once, so items that a callback pushes onto its third argument don't
    // lengthen the walk.
    for (let index = 0, count = items.length; index < count; index++) {
      const item = items[index]
      take(gathered, yield call([item, index, items]), item)
    }
    return gathered
  })

/** Stops at the first result whose truth is `wanted`. `answer` gets -1 when there is none. */
const searching = (answer: (index: number, item?: unknown) => unknown, { wanted = true, backwards = false } = {}) =>
  overCopy(function* (items, call) {
    for (let step = 0, count = items.length; step < count; step++) {
      // With four items, going backwards visits the indexes 3, 2, 1, 0. The index handed to the
      // callback and to `answer` is the real one, not the step.
      const index = backwards ? count - 1 - step : step
      const item = items[index]
      // `some` looks for a truthy result and `every` for a falsy one. An empty array therefore
      // answers -1 to both, which makes `some` false and `every` true.
      if (Boolean(yield call([item, index, items])) === wanted) return answer(index, item)
    }
    return answer(-1)
  })

const reducing = (backwards: boolean) =>
  overCopy(function* (items, call, args, name) {
    const count = items.length
    // The arguments are counted, so an `undefined` that is passed explicitly still serves as the
    // initial value.
    const hasInitial = args.length > 1
    if (!hasInitial && count === 0) throw failure(`Array.${name} of an empty array with no initial value.`)
    let accumulator = hasInitial ? args[1] : items.at(backwards ? -1 : 0)
    // Without an initial value the first item visited is already the accumulator, so the steps
    // start at 1. For `reduceRight` on [1, 2, 3] the accumulator starts as 3, and the calls get
    // the indexes 1 and 0.
    for (let step = hasInitial ? 0 : 1; step < count; step++) {
      const index = backwards ? count - 1 - step : step
      accumulator = yield call([accumulator, items[index], index, items])
    }
    return accumulator
  })

/** The host's sort can't pause in its comparator. */
function* mergeSort(items: List, compare: Callback): Task<List> {
  if (items.length <= 1) return items
  // From two items up, both halves have at least one item, so the recursion ends: five items split
  // into two and three.
  const middle = items.length >> 1
  const left = yield* mergeSort(items.slice(0, middle), compare)
  const right = yield* mergeSort(items.slice(middle), compare)
  return yield merge(left, right, compare)
}

function* merge(left: List, right: List, compare: Callback): Task<List> {
  const merged: List = []
  let [leftIndex, rightIndex] = [0, 0]
  while (leftIndex < left.length && rightIndex < right.length) {
    const order = coerceToNumber(yield compare([left[leftIndex], right[rightIndex]]))
    // The right item goes first only if the order is above 0. Both 0 and NaN take the left one, so
    // items that compare as equal keep their order.
    merged.push(order > 0 ? right[rightIndex++] : left[leftIndex++])
  }
  // One side is used up by now, so at most one of these slices has items, and they are already
  // sorted.
  return merged.concat(left.slice(leftIndex), right.slice(rightIndex))
}

/** The host's sort is fastest, and done within a slice up to this many items. */
const SHORT_SORT = 10_000

function* sortByText(items: List): Task<List> {
  const budget = new Budget("The text to sort by")
  // Each item is turned into text once, however many comparisons follow, and the budget stops the
  // run when all the texts together pass the limit.
  const keyed = items.map((item) => ({ item, text: budget.text(coerceToString(item)) }))
  // Texts compare by UTF-16 code units, so "10" comes before "9".
  const compare = (a: any, b: any) => (a.text > b.text ? 1 : a.text < b.text ? -1 : 0)
  // Both branches use the same comparison and keep equal items in order, so the length of the
  // array doesn't affect the outcome.
  const sorted =
    keyed.length <= SHORT_SORT
      ? keyed.sort(compare)
      : yield* mergeSort(keyed, function* ([a, b]) {
          return compare(a, b)
        })
  return (sorted as typeof keyed).map(({ item }) => item)
}

const sortArray: Method<List> = function* (list, [comparator], _name, run): Task {
  // Stricter than the other methods here: the coercions and URI functions that
  // `applyCollectionCallback` takes are refused.
  if (comparator !== undefined && !(comparator instanceof CodeModeFunction)) {
    throw failure("Array.sort expects an arrow function comparator.")
  }
  // `undefined` is never given to the comparator and always ends up last: [3, undefined, 1] sorts
  // to [1, 3, undefined]. Filtering also makes the new array, so `list` stays as it is.
  const defined = list.filter((item) => item !== undefined)
  const missing = list.filter((item) => item === undefined)
  const sorted = yield* comparator
    ? mergeSort(defined, (args) => run.invokeFunction(comparator, args))
    : sortByText(defined)
  return sorted.concat(missing)
}

export const callbackMethods: Record<string, Method<List>> = {
  map: gathering((into, result) => into.push(result)),
  flatMap: gathering((into, result) => append(into, Array.isArray(result) ? result : [result])),
  filter: gathering((into, result, item) => result && into.push(item)),
  find: searching((_, item) => item),
  findIndex: searching((index) => index),
  findLast: searching((_, item) => item, { backwards: true }),
  findLastIndex: searching((index) => index, { backwards: true }),
  some: searching((index) => index !== -1),
  every: searching((index) => index === -1, { wanted: false }),
  forEach: overCopy(function* (items, call) {
    for (let index = 0, count = items.length; index < count; index++) yield call([items[index], index, items])
  }),
  reduce: reducing(false),
  reduceRight: reducing(true),
  sort: sortArray,
  toSorted: sortArray,
}

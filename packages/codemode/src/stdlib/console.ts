// The text of a log entry. `console` prints nowhere: the run hands its entries back with its result.
import { boundedData, copyIn, copyOut } from "../data-boundary.ts"
import { notAvailable } from "../interpreter/errors.ts"
import { Budget, checkItems, joinTexts } from "../sizes.ts"
import {
  type DataObject,
  entriesOf,
  isDataObject,
  isObject,
  isSandboxValue,
  SandboxMap,
  SandboxPromise,
  SandboxSet,
} from "../values.ts"
import { containsOpaqueReference, containsRuntimeReference } from "./containment.ts"
import { type Arguments, coerceToString, forNames, spreadItems } from "./value.ts"

/**
 * Turns the arguments of one `console` call into a single text of limited size.
 * `formatConsoleMessage` finds the formatter by name and gives it a fresh budget, which the whole
 * call shares. `formatConsoleValue` and `formatContainer` call each other to walk nested values,
 * and the first of them handles depth and cycles. `console.table` instead lays its rows out as
 * lines of tab-separated cells.
 */
export const MAX_CONSOLE_DEPTH = 32

const REFERENCE = "[CodeMode reference]"

/**
 * `path` holds the containers that are open around this value. Each is pushed before its items and
 * popped after them, so an array listed twice side by side prints twice, and only one inside
 * itself prints as `[Circular]`.
 */
const formatConsoleValue = (value: unknown, budget: Budget, path: Array<object>): string => {
  budget.visit()
  // A nested `undefined` also prints as `null`. At the top level `formatConsoleArgument` catches
  // it first.
  if (value == null) return "null"
  if (typeof value === "string") return JSON.stringify(budget.quoted(value))
  if (!isObject(value)) return String(value)
  if (value instanceof SandboxPromise) return "[Promise (await it to get its value)]"
  const isCollection = value instanceof SandboxMap || value instanceof SandboxSet
  if (isSandboxValue(value) && !isCollection) return budget.text(coerceToString(value))
  // The outermost container sees an empty path, so 33 nested containers are printed and the next
  // becomes `...`. A Map or Set formats its items as a value of their own, which uses up a further
  // level.
  if (path.length > MAX_CONSOLE_DEPTH) return "..."
  if (path.includes(value)) return "[Circular]"
  path.push(value)
  const text = formatContainer(value, (item) => formatConsoleValue(item, budget, path), budget)
  path.pop()
  return text
}

const formatContainer = (value: object, format: (item: unknown) => string, budget: Budget) => {
  if (value instanceof SandboxMap) return `Map(${value.map.size}) ${format(spreadItems(value))}`
  if (value instanceof SandboxSet) return `Set(${value.set.size}) ${format(spreadItems(value))}`
  if (Array.isArray(value)) return `[${joinTexts(value.map(format), ",")}]`
  if (!isDataObject(value)) return REFERENCE
  const fields = Object.keys(value).map((key) => `${JSON.stringify(budget.quoted(key))}:${format(value[key])}`)
  return `{${joinTexts(fields, ",")}}`
}

/**
 * Only a string that is itself an argument goes without quotes: `log("a", ["a"])` gives `a ["a"]`.
 */
const formatConsoleArgument = (value: unknown, budget: Budget) =>
  value === undefined || typeof value === "string" ? String(value) : formatConsoleValue(value, budget, [])

/**
 * Without a usable array of names the result is `undefined`, and the table takes its columns from
 * its rows.
 */
const consoleTableColumns = (columns: unknown) => {
  if (containsRuntimeReference(columns)) return undefined
  const copy = copyOut(copyIn(columns, "console.table columns"), true)
  return Array.isArray(copy) ? copy.map(coerceToString) : undefined
}

/**
 * An item without fields gets a single column, `Value`. The null prototype keeps a column name
 * from finding an inherited member.
 */
const consoleTableRow = (index: string | number, item: unknown): { index: string; cells: DataObject } => ({
  index: String(index),
  cells: isDataObject(item) ? item : Object.assign(Object.create(null), { Value: item }),
})

const consoleTableRows = (data: unknown) => {
  if (isDataObject(data)) return entriesOf(data).map(([key, item]) => consoleTableRow(key, item))
  return (Array.isArray(data) ? data : [data]).map((item, index) => consoleTableRow(index, item))
}

const formatConsoleTable = ([value, columns]: Arguments, budget: Budget) => {
  if (value === undefined) return "undefined"
  if (containsOpaqueReference(value)) return REFERENCE
  const rows = consoleTableRows(boundedData(value, "console.table argument"))
  // The union of all keys in the order of first sight: rows `{a:1}` and `{b:2}` give the columns a
  // and b.
  const names = consoleTableColumns(columns) ?? [...new Set(rows.flatMap(({ cells }) => Object.keys(cells)))]
  // Rows with different keys multiply: 1,000 rows with one key of their own each make a million
  // cells, so the product is tested before any is built.
  checkItems(rows.length * names.length)
  // A missing cell stays empty, whereas `null` is printed.
  const cell = (item: unknown) => (item === undefined ? "" : formatConsoleArgument(item, budget))
  const lines = [
    ["(index)", ...names],
    ...rows.map(({ index, cells }) => [index, ...names.map((name) => cell(cells[name]))]),
  ]
  // A second budget, shared by all lines, also covers the indexes and column names, which the
  // budget for cells never sees.
  const total = new Budget("A log entry")
  return lines.map((fields) => total.text(joinTexts(fields, "\t"))).join("\n")
}

const formatArguments = (args: Arguments, budget: Budget) =>
  joinTexts(
    args.map((value) => formatConsoleArgument(value, budget)),
    " ",
  )

export const consoleMethods = new Map(
  Object.entries<typeof formatArguments>({
    log: formatArguments,
    info: formatArguments,
    ...forNames(
      ["debug", "warn", "error"],
      (name) => (args: Arguments, budget: Budget) => `[${name}] ${formatArguments(args, budget)}`,
    ),
    dir: ([value], budget) => formatConsoleArgument(value, budget),
    table: formatConsoleTable,
  }),
)

export const formatConsoleMessage = (name: string, args: Arguments) => {
  const format = consoleMethods.get(name)
  if (!format) throw notAvailable(`console.${name}`)
  return format(args, new Budget("A log entry"))
}

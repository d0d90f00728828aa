// The copy that every value takes between host and script. It lets data through, converts dates and their kin, and
// refuses the rest. A value that leaves takes both steps: `copyIn` checks it, `copyOut` makes ordinary objects of it.
import { Budget } from "./sizes.ts"
import { ToolRuntimeError } from "./tool-error.ts"
import {
  type DataObject,
  dataObject,
  entriesOf,
  isBlockedMember,
  isObject,
  isoText,
  isSandboxValue,
  SandboxDate,
  SandboxMap,
  SandboxPromise,
  SandboxRegExp,
  SandboxSet,
  SandboxURL,
  SandboxURLSearchParams,
  ToolReference,
} from "./values.ts"

export const MAX_VALUE_DEPTH = 32

const isPrimitive = (value: unknown) =>
  value == null || typeof value === "string" || typeof value === "number" || typeof value === "boolean"

/** These two give undefined for an object of any other class. */
const preserved = (value: object, copy: (item: unknown) => unknown) => {
  if (isSandboxValue(value)) return value
  if (value instanceof Date) return new SandboxDate(value.getTime())
  if (value instanceof RegExp) return new SandboxRegExp(value.source, value.flags)
  if (value instanceof Map) return new SandboxMap(Array.from(value, ([key, item]) => [copy(key), copy(item)] as const))
  if (value instanceof Set) return new SandboxSet(Array.from(value, copy))
  if (value instanceof URL) return new SandboxURL(new URL(value.href))
  if (value instanceof URLSearchParams) return new SandboxURLSearchParams(new URLSearchParams(value))
}

const converted = (value: object) => {
  if (value instanceof SandboxDate) return isoText(value.time)
  if (value instanceof Date) return isoText(value.getTime())
  if (value instanceof SandboxURL) return value.url.href
  if (value instanceof URL) return value.href
  if (isSandboxValue(value) || [RegExp, Map, Set, URLSearchParams].some((kind) => value instanceof kind)) {
    return dataObject()
  }
}

/** `label` names the value at the start of a refusal. */
export const copyIn = (root: unknown, label: string, preserveSandboxValues = false): unknown => {
  const refusal = (reason: string) => new ToolRuntimeError("InvalidDataValue", `${label} ${reason}`)
  const budget = new Budget(label)
  const path: Array<object> = []
  // What leaves is written out as JSON sooner or later, so its texts count as one.
  const counted = <A>(value: A) => {
    if (!preserveSandboxValues && typeof value === "string") budget.text(value)
    return value
  }

  const copyFields = (value: object, depth: number) => {
    const copy = dataObject()
    for (const key of Object.keys(value)) {
      if (isBlockedMember(key)) throw refusal(`contains blocked property '${key}'.`)
      copy[counted(key)] = copyBounded((value as Record<string, unknown>)[key], depth + 1)
    }
    return copy
  }

  const copyInstance = (value: object, depth: number) => {
    if (value instanceof SandboxPromise) {
      throw refusal(
        "contains an un-awaited Promise; await tool calls (e.g. `const result = await tools.ns.tool(...)`) before using their results.",
      )
    }
    const copy = preserveSandboxValues ? preserved(value, (item) => copyBounded(item, depth + 1)) : converted(value)
    if (copy === undefined) throw refusal("must contain plain objects only.")
    return counted(copy)
  }

  const copyBounded = (value: unknown, depth: number): unknown => {
    if (depth > MAX_VALUE_DEPTH) throw refusal(`exceeds the maximum value depth of ${MAX_VALUE_DEPTH}.`)
    budget.visit()
    if (isPrimitive(value)) return counted(value)
    if (!isObject(value)) throw refusal("must contain data only.")
    const isList = Array.isArray(value)
    const prototype = isList ? null : Object.getPrototypeOf(value)
    if (prototype !== null && prototype !== Object.prototype) return copyInstance(value, depth)
    if (path.includes(value)) throw refusal("contains a circular value.")
    path.push(value)
    const copy = isList ? value.map((item) => copyBounded(item, depth + 1)) : copyFields(value, depth)
    path.pop()
    return copy
  }

  return copyBounded(root, 0)
}

/** The check of a value that stays inside the script. */
export const boundedData = (value: unknown, label: string) => (isPrimitive(value) ? value : copyIn(value, label, true))

/** `indent` is that of the JSON text which the copy is meant for. It only counts towards the size. */
export const copyOut = (root: unknown, undefinedAsNull = false, indent = 0): unknown => {
  const budget = new Budget("The JSON text of a value")
  const copy = (value: unknown, depth: number): unknown => {
    budget.visit()
    budget.characters(depth * indent)
    if (value === undefined) return undefinedAsNull ? null : undefined
    if (typeof value === "number") return Number.isFinite(value) ? value : null
    if (typeof value === "string") return budget.quoted(value)
    if (Array.isArray(value)) return value.map((item) => copy(item, depth + 1))
    if (!isObject(value) || value instanceof ToolReference) return value
    // No data has the key `__proto__`, which would set the prototype here.
    const fields: DataObject = {}
    for (const [key, item] of entriesOf(value)) fields[budget.quoted(key)] = copy(item, depth + 1)
    return fields
  }
  return copy(root, 0)
}

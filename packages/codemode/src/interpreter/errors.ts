// How evaluation fails, and the error values that a script makes and catches.
import type { Node } from "acorn"
import type { DiagnosticKind } from "../result.ts"
import { dataObject, isBlockedMember, isObject } from "../values.ts"

/**
 * Defines the failures that the interpreter raises and the error objects that scripts handle, and
 * keeps the two apart. A failure is an `InterpreterRuntimeError`, made by small factories that
 * return it, so the caller writes the `throw`; `rejectBlockedKey` is the exception and throws by
 * itself. An error value is a plain data object whose constructor name is held in a side table.
 * `ProgramThrow` wraps a thrown value of any kind while it travels through the host's own
 * exceptions.
 */
export const supportedSyntaxMessage =
  "Supported orchestration syntax: tools.* calls (they return promises - resolve them with await), data literals, destructuring, optional chaining, template literals, conditionals, switch, loops (incl. for...of and for...in over object/array/tools keys), arrow functions, spread, try/catch, array methods (map/filter/find/findIndex/some/every/reduce/flatMap/forEach/sort/slice/concat/indexOf/lastIndexOf/at/flat/reverse/includes/join), string methods (incl. match/matchAll/replace/split with regular expressions), Date/RegExp/Map/Set/URL/URLSearchParams, URI encoding helpers, Object/Math/JSON helpers, captured console.log/warn/error/dir/table, and Promise.all/allSettled/race/resolve/reject over arrays mixing promises and plain values for parallel tool calls (promise chaining with .then/.catch is not supported - use await with try/catch)."

export class InterpreterRuntimeError extends Error {
  /**
   * Stays the same for each failure; the name that a script sees is `errorName`, which
   * `caughtErrorValue` copies into the value it makes.
   */
  override readonly name = "InterpreterRuntimeError"
  readonly kind: DiagnosticKind
  readonly suggestions: ReadonlyArray<string> | undefined
  /** The library knows no syntax and leaves it out; `locate` puts the call in. */
  node: Node | undefined
  /** The name that a script sees when it catches the error. */
  errorName = "Error"

  constructor(
    message: string,
    node?: Node,
    kind: DiagnosticKind = "ExecutionFailure",
    suggestions?: ReadonlyArray<string>,
  ) {
    super(message)
    this.node = node
    this.kind = kind
    this.suggestions = suggestions
  }

  /**
   * Changes this failure and returns it, so it can be chained onto a factory within a `throw`.
   */
  as(errorName: string) {
    this.errorName = errorName
    return this
  }
}

export const failure = (message: string, node?: Node) => new InterpreterRuntimeError(message, node)

export const invalidData = (message: string, node?: Node) =>
  new InterpreterRuntimeError(message, node, "InvalidDataValue")

export const unsupported = (message: string, node?: Node) =>
  new InterpreterRuntimeError(message, node, "UnsupportedSyntax", [supportedSyntaxMessage])

export const unsupportedSyntax = (node: Node) =>
  unsupported(`Syntax '${node.type}' is not supported in CodeMode. ${supportedSyntaxMessage}`, node)

export const notAvailable = (what: string, node?: Node) => failure(`${what} is not available in CodeMode.`, node)

export const rejectBlockedKey = (key: string | number, node?: Node) => {
  if (isBlockedMember(key)) throw notAvailable(`Property '${key}'`, node)
}

/**
 * Only fills in a missing node, so the innermost position wins when several callers add theirs on
 * the way out. It returns the error, of whatever kind, and leaves the throwing to the caller.
 */
export const locate = (error: unknown, node: Node) => {
  if (error instanceof InterpreterRuntimeError) error.node ??= node
  return error
}

/** Carries what a script has thrown. */
export class ProgramThrow {
  readonly value: unknown
  constructor(value: unknown) {
    this.value = value
  }
}

/**
 * Read by `new`, by the global scope and by `caughtErrorValue`, so a name added here takes effect
 * in all three.
 */
export const errorConstructors: ReadonlySet<string> = new Set([
  "Error",
  "TypeError",
  "RangeError",
  "SyntaxError",
  "ReferenceError",
  "EvalError",
  "URIError",
])

/** Kept beside the value, so that only `instanceof` can tell an error value from other data. */
const brands = new WeakMap<object, string>()

/**
 * The brand is fixed at creation: a script that later assigns `e.name` does not change it, and a
 * spread copy of the value has none.
 */
export const createErrorValue = (name: string, message: string) => {
  const value = Object.assign(dataObject(), { name, message })
  brands.set(value, name)
  return value
}

export const errorBrand = (value: unknown) => (isObject(value) ? brands.get(value) : undefined)

// What the operators make of values. They are those of JavaScript, but take only data, and turn objects into text in
// one fixed way.
import type { Node } from "acorn"
import { checkText } from "../sizes.ts"
import { containsOpaqueReference } from "../stdlib/containment.ts"
import { coerceToString } from "../stdlib/value.ts"
import {
  isObject,
  isSandboxValue,
  OpaqueReference,
  SandboxDate,
  SandboxMap,
  SandboxPromise,
  SandboxRegExp,
  SandboxSet,
  SandboxURL,
  SandboxURLSearchParams,
  ToolReference,
} from "../values.ts"
import { errorBrand, failure, invalidData } from "./errors.ts"
import { CoercionFunction, ErrorConstructorReference, GlobalNamespace, PromiseNamespace } from "./model.ts"

/** Gives a primitive, on which the host's operators run no code. */
const coerceOperand = (value: unknown, operator?: string): any => {
  // A primitive passes as it is, and the host's operator converts it: '3' * 2 is 6.
  if (!isObject(value)) return value
  // A date counts as its time unless it is added: new Date(5) - new Date(2) is 3, but new Date(0)
  // + 1 joins two texts. Callers that pass no operator, such as == and unary +, get the time too.
  return value instanceof SandboxDate && operator !== "+" ? value.time : coerceToString(value)
}

const add = (left: any, right: any) => {
  const sum = left + right
  // Joining can double a text at every step, so the length of the result is checked here. A sum of
  // numbers can't grow in that way and skips the check.
  if (typeof sum === "string") checkText(sum.length)
  return sum
}

/**
 * Both operands have been through coerceOperand when one of these runs. An operator that is not
 * listed gives undefined, which applyBinaryOperator turns into a failure.
 */
const arithmetic = new Map(
  Object.entries<(left: any, right: any) => unknown>({
    "+": add,
    "-": (left, right) => left - right,
    "*": (left, right) => left * right,
    "/": (left, right) => left / right,
    "%": (left, right) => left % right,
    "**": (left, right) => left ** right,
    "<": (left, right) => left < right,
    "<=": (left, right) => left <= right,
    ">": (left, right) => left > right,
    ">=": (left, right) => left >= right,
    "&": (left, right) => left & right,
    "|": (left, right) => left | right,
    "^": (left, right) => left ^ right,
    "<<": (left, right) => left << right,
    ">>": (left, right) => left >> right,
    ">>>": (left, right) => left >>> right,
  }),
)

/**
 * Two objects are equal only if they are the same one. A single object is coerced first: [1] == 1
 * becomes '1' == 1, which is true.
 */
const looselyEqual = (left: unknown, right: unknown) => {
  // null and undefined equal each other and nothing else, so this answers before an object would
  // be turned into text for nothing.
  if (left == null || right == null) return left == null && right == null
  // biome-ignore lint/suspicious/noDoubleEquals: it is the operator that the script wrote
  return isObject(left) && isObject(right) ? left === right : coerceOperand(left) == coerceOperand(right)
}

export const applyBinaryOperator = (operator: string, left: unknown, right: unknown, node: Node) => {
  // Comes before the operator is looked at, so === and 'in' refuse such operands as well.
  if (containsOpaqueReference(left) || containsOpaqueReference(right)) {
    throw invalidData("Binary operators require data values in CodeMode.", node)
  }
  switch (operator) {
    case "===":
      return left === right
    case "!==":
      return left !== right
    case "==":
      return looselyEqual(left, right)
    case "!=":
      return !looselyEqual(left, right)
    case "in":
      if (!isObject(right)) throw failure("The 'in' operator requires a data object on the right-hand side.", node)
      // Only own keys count: 'toString' in {} is false. So is 'a' in new Map([['a', 1]]), as a
      // sandbox value shows no keys. 0 in [1] is true, since the key becomes '0'.
      return !isSandboxValue(right) && Object.hasOwn(right, coerceOperand(left))
  }
  const apply = arithmetic.get(operator)
  if (!apply) throw failure(`Unsupported binary operator '${operator}'.`, node)
  // The operator goes along because + wants the text of a date and the others its time.
  return apply(coerceOperand(left, operator), coerceOperand(right, operator))
}

/** Whether `&&`, `||` or `??` goes on to its right side. */
export const needsRight = (operator: string, left: unknown) => {
  if (operator === "??") return left == null
  // Whatever is not ?? or && is taken for ||, so the caller must pass one of these three.
  return operator === "&&" ? Boolean(left) : !left
}

const typeofValue = (value: unknown) => {
  if (value instanceof ToolReference) return value.path.length === 0 ? "object" : "function"
  if (value instanceof GlobalNamespace) return ["Math", "JSON", "console"].includes(value.name) ? "object" : "function"
  if (value instanceof SandboxPromise) return "object"
  return value instanceof OpaqueReference ? "function" : typeof value
}

export const applyUnaryOperator = (operator: string, value: unknown, node: Node) => {
  // typeof and ! need no coercion, so they answer before the data check and also work on a tool or
  // a function.
  if (operator === "typeof") return typeofValue(value)
  if (operator === "!") return !value
  if (containsOpaqueReference(value)) throw invalidData("Unary operators require data values in CodeMode.", node)
  if (operator === "+") return +coerceOperand(value)
  if (operator === "-") return -coerceOperand(value)
  if (operator === "~") return ~coerceOperand(value)
  throw failure(`Unsupported unary operator '${operator}'.`, node)
}

const classes = new Map(
  Object.entries<abstract new (...args: any) => unknown>({
    Array,
    Date: SandboxDate,
    RegExp: SandboxRegExp,
    Map: SandboxMap,
    Set: SandboxSet,
    URL: SandboxURL,
    URLSearchParams: SandboxURLSearchParams,
  }),
)

export const instanceofValue = (left: unknown, right: unknown, node: Node) => {
  if (right instanceof ErrorConstructorReference) {
    const brand = errorBrand(left)
    // Error matches any brand, the other names only their own: a TypeError is an instance of Error
    // and TypeError, not of RangeError.
    return brand !== undefined && (right.name === "Error" || right.name === brand)
  }
  if (right instanceof PromiseNamespace) return left instanceof SandboxPromise
  if (right instanceof CoercionFunction && ["Number", "String", "Boolean"].includes(right.name)) return false
  if (right instanceof GlobalNamespace) {
    if (right.name === "Object") return isObject(left)
    const kind = classes.get(right.name)
    // A namespace without a class, such as Math, falls through to the failure below.
    if (kind) return left instanceof kind
  }
  throw failure(
    "The right-hand side of 'instanceof' must be a constructor CodeMode knows: Error (or a specific error type like TypeError), Date, RegExp, Map, Set, URL, URLSearchParams, Array, Object, or Promise.",
    node,
  )
}

// Destructuring, as declarations, loop heads, catch clauses and parameters use it.
import type * as ES from "acorn"
import { dataObject, isDataObject } from "../values.ts"
import { failure, invalidData, rejectBlockedKey } from "./errors.ts"
import type { Interpreter, Task } from "./model.ts"
import type { Scope } from "./scope.ts"

/**
 * Gives the names that get bound, not the keys, in source order: { a, b: [c, , ...d] } gives a, c
 * and d. A hole in an array pattern is null and adds nothing.
 */
export const collectPatternNames = (pattern: ES.Pattern | ES.AssignmentProperty | null): Array<string> => {
  switch (pattern?.type) {
    case "Identifier":
      return [pattern.name]
    case "AssignmentPattern":
      return collectPatternNames(pattern.left)
    case "RestElement":
      return collectPatternNames(pattern.argument)
    case "Property":
      return collectPatternNames(pattern.value)
    case "ArrayPattern":
      return pattern.elements.flatMap(collectPatternNames)
    case "ObjectPattern":
      return pattern.properties.flatMap(collectPatternNames)
    default:
      return []
  }
}

function* declareFields(run: Interpreter, pattern: ES.ObjectPattern, value: unknown, scope: Scope, mutable: boolean) {
  // Also refuses null and undefined, before any default inside the pattern is considered.
  if (!isDataObject(value)) throw invalidData("Object destructuring requires a data object value.", pattern)
  const used: Array<string> = []
  for (const property of pattern.properties) {
    if (property.type === "RestElement") {
      const rest = dataObject()
      // Relies on the rest element being last, as the grammar demands, so that used is complete by
      // now: { a, ...rest } of { a: 1, z: 6 } leaves { z: 6 }.
      for (const key in value) if (!used.includes(key)) rest[key] = value[key]
      yield* declarePattern(run, property.argument, rest, scope, mutable)
      continue
    }
    if (property.computed) throw failure("Only named object destructuring properties are supported.", property)
    const key = property.key.type === "Identifier" ? property.key.name : String((property.key as ES.Literal).value)
    // Must come before value[key] is read below.
    rejectBlockedKey(key, property.key)
    // Notes the key, not the bound name: after { a: x, ...rest } it is a that rest lacks.
    used.push(key)
    yield* declarePattern(run, property.value, value[key], scope, mutable)
  }
}

/** Binds by position: the elements of an array pattern, or the parameters of a function. */
export function* declareItems(
  run: Interpreter,
  patterns: ReadonlyArray<ES.Pattern | null>,
  items: ReadonlyArray<unknown>,
  scope: Scope,
  mutable: boolean,
): Task<void> {
  // The patterns set the count: surplus items are ignored and missing ones are undefined. A hole
  // binds nothing but still uses up its index, so [a, , b] takes items 0 and 2.
  for (let index = 0; index < patterns.length; index++) {
    const pattern = patterns[index]
    // A plain name is bound directly, which spares a generator for each simple parameter.
    if (pattern?.type === "Identifier") scope.declare(pattern.name, items[index], mutable, pattern)
    else if (pattern?.type === "RestElement")
      yield* declarePattern(run, pattern.argument, items.slice(index), scope, mutable)
    else if (pattern) yield* declarePattern(run, pattern, items[index], scope, mutable)
  }
}

export function* declarePattern(
  run: Interpreter,
  pattern: ES.Pattern,
  value: unknown,
  scope: Scope,
  mutable: boolean,
): Task<void> {
  switch (pattern.type) {
    case "Identifier":
      return scope.declare(pattern.name, value, mutable, pattern)
    case "AssignmentPattern": {
      // Only undefined calls for the default; null is kept. The default is evaluated in the scope
      // being filled, so it can use names to its left: with (a, b = a + 1) and the argument 1, b
      // is 2.
      const given = value === undefined ? yield* run.evaluateExpression(pattern.right, scope) : value
      return yield* declarePattern(run, pattern.left, given, scope, mutable)
    }
    case "ObjectPattern":
      return yield* declareFields(run, pattern, value, scope, mutable)
    case "ArrayPattern":
      // Strings, maps and sets are refused too, though a for...of loop takes them.
      if (!Array.isArray(value)) throw failure("Array destructuring requires an array value.", pattern)
      return yield* declareItems(run, pattern.elements, value, scope, mutable)
    default:
      throw failure(`Unsupported binding pattern '${pattern.type}'.`, pattern)
  }
}

// The expressions that build data: objects, arrays and templates.
import type * as ES from "acorn"
import { boundedData } from "../data-boundary.ts"
import { append, checkText } from "../sizes.ts"
import { coerceToString, spreadItems } from "../stdlib/value.ts"
import { dataObject, isDataObject, isSandboxValue } from "../values.ts"
import { failure, invalidData, rejectBlockedKey } from "./errors.ts"
import { toPropertyKey } from "./members.ts"
import type { Interpreter, Task } from "./model.ts"
import type { Scope } from "./scope.ts"

/**
 * Builds objects, argument lists, arrays and template text by evaluating their parts in source
 * order. Parts are added one at a time, with size checks for lists and text as they grow. Keys
 * written in an object literal pass the blocked-name check before their value is evaluated, and a
 * later field overwrites an earlier one of the same name.
 */
export function* evaluateObjectExpression(run: Interpreter, node: ES.ObjectExpression, scope: Scope): Task {
  const object = dataObject()
  for (const property of node.properties) {
    if (property.type === "SpreadElement") {
      const source = yield* run.evaluateExpression(property.argument, scope)
      // Null, undefined and sandbox values such as a Map add no fields, as in plain JavaScript.
      if (source == null || isSandboxValue(source)) continue
      if (!isDataObject(source)) throw invalidData("Object spread requires a data object in CodeMode.", property)
      for (const key in source) object[key] = source[key]
      continue
    }
    const { kind, key: name, computed, value } = property
    if (kind !== "init") throw failure("Only init object properties are supported.", property)
    // In `{ a: 1 }` the key is the name itself; in `{ [a]: 1 }`, `{ "a": 1 }` and `{ 1: 2 }` the
    // key node is evaluated.
    const isBare = name.type === "Identifier" && !computed
    const key = isBare ? name.name : toPropertyKey(yield* run.evaluateExpression(name, scope), name)
    rejectBlockedKey(key, name)
    object[key] = yield* run.evaluateExpression(value, scope)
  }
  return object
}

/** The items of an array, or the arguments of a call. */
export function* evaluateItems(
  run: Interpreter,
  nodes: ES.ArrayExpression["elements"],
  scope: Scope,
  subject: "Array spread requires" | "Spread arguments require",
): Task<Array<unknown>> {
  const items: Array<unknown> = []
  for (let index = 0; index < nodes.length; index++) {
    const node = nodes[index]
    if (node?.type !== "SpreadElement") {
      // A hole has a null node and becomes undefined, so `[1, , 2]` gives three items.
      append(items, [node ? yield* run.evaluateExpression(node, scope) : undefined])
      continue
    }
    const spread = spreadItems(yield* run.evaluateExpression(node.argument, scope))
    if (!spread) throw failure(`${subject} an array, string, Map, or Set in CodeMode.`, node)
    append(items, spread)
  }
  return items
}

export function* evaluateTemplateLiteral(run: Interpreter, node: ES.TemplateLiteral, scope: Scope): Task {
  let text = node.quasis[0]!.value.cooked!
  // There is always one more piece of text than there are expressions, so `index + 1` exists: for
  // `a${1}b` the text starts as "a" and then gains "1" and "b".
  for (const [index, expression] of node.expressions.entries()) {
    const value = boundedData(yield* run.evaluateExpression(expression, scope), "Template interpolation")
    text += coerceToString(value) + node.quasis[index + 1]!.value.cooked
    // Checked on each turn, so that text over the limit fails before later expressions are
    // evaluated.
    checkText(text.length)
  }
  return text
}

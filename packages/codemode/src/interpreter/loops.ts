// The five loops. Each gives way after a turn when the slice is used up, so an endless one stalls nothing but itself.
import type * as ES from "acorn"
import { spreadItems } from "../stdlib/value.ts"
import { isDataObject, ToolReference } from "../values.ts"
import { failure } from "./errors.ts"
import type { Completion, Interpreter, Task } from "./model.ts"
import { declarePattern } from "./patterns.ts"
import { Scope } from "./scope.ts"

/**
 * Runs the loops of a script by evaluating the body again and again and acting on the completion
 * it returns. Undefined and "continue" let the loop go on; "break" ends it and is used up here,
 * while a `return` ends it and is passed on to the enclosing function. `for...of` and `for...in`
 * first turn their right side into a list and then share `iterate`. The bare `yield` at the end of
 * a turn is what gives way.
 */
const endsLoop = (completion: Completion) => completion !== undefined && completion !== "continue"

const afterLoop = (completion: Completion) => (completion === "break" ? undefined : completion)

export function* evaluateWhile(
  run: Interpreter,
  node: ES.WhileStatement | ES.DoWhileStatement,
  scope: Scope,
): Task<Completion> {
  // Only `while` tests before the first turn; after that both forms test at the end of each turn.
  if (node.type === "WhileStatement" && !(yield* run.evaluateExpression(node.test, scope))) return
  do {
    const completion = yield* run.evaluateStatement(node.body, scope)
    if (endsLoop(completion)) return afterLoop(completion)
    if (run.isDue()) yield
  } while (yield* run.evaluateExpression(node.test, scope))
}

export function* evaluateFor(run: Interpreter, node: ES.ForStatement, outer: Scope): Task<Completion> {
  const { init, test, update, body } = node
  let scope = new Scope(outer)
  if (init?.type === "VariableDeclaration") yield* run.evaluateStatement(init, scope)
  else if (init) yield* run.evaluateExpression(init, scope)
  // With `let` or `const` each turn has its own scope; with `var`, an expression or no
  // initializer, all turns share one.
  const isPerIteration = init?.type === "VariableDeclaration" && init.kind !== "var"
  // Functions created in the initializer keep the first scope and do not see the changes made by
  // later turns.
  if (isPerIteration) scope = scope.copy()
  while (!test || (yield* run.evaluateExpression(test, scope))) {
    const completion = yield* run.evaluateStatement(body, scope)
    if (endsLoop(completion)) return afterLoop(completion)
    // Must come before the update, so that the increment lands in the new scope. A function made
    // in the body while `i` is 0 still reads 0 after the update has made it 1.
    if (isPerIteration) scope = scope.copy()
    if (update) yield* run.evaluateExpression(update, scope)
    if (run.isDue()) yield
  }
}

/** Items that the body appends are visited too. */
function* iterate(
  run: Interpreter,
  { type, left, body }: ES.ForOfStatement | ES.ForInStatement,
  items: ReadonlyArray<unknown>,
  outer: Scope,
): Task<Completion> {
  if (left.type !== "VariableDeclaration" && left.type !== "Identifier") {
    throw failure(`Unsupported ${type === "ForOfStatement" ? "for...of" : "for...in"} binding.`, left)
  }
  for (let index = 0; index < items.length; index++) {
    // A new scope for each item, so that functions created in the body keep the item of their own
    // turn.
    const scope = new Scope(outer)
    // A bare name assigns to a variable that already exists; a declaration creates one for this
    // turn.
    if (left.type === "Identifier") scope.setIdentifierValue(left.name, items[index], left)
    else yield* declarePattern(run, left.declarations[0]!.id, items[index], scope, left.kind !== "const")
    const completion = yield* run.evaluateStatement(body, scope)
    if (endsLoop(completion)) return afterLoop(completion)
    if (run.isDue()) yield
  }
}

export function* evaluateForOf(run: Interpreter, node: ES.ForOfStatement, scope: Scope): Task<Completion> {
  if (node.await) throw failure("for await...of is not supported.", node)
  const items = spreadItems(yield* run.evaluateExpression(node.right, scope))
  if (!items) throw failure("for...of requires an array, string, Map, or Set value in CodeMode.", node)
  return yield* iterate(run, node, items, scope)
}

/**
 * For arrays and data objects the keys are listed once before the first turn, so what the body
 * adds is not visited. Array keys are strings, "0" and not 0, as in plain JavaScript.
 */
const enumerableKeys = (run: Interpreter, value: unknown) => {
  if (value instanceof ToolReference) return run.tools.keys(value.path)
  if (Array.isArray(value)) return value.map((_, index) => String(index))
  return isDataObject(value) ? Object.keys(value) : undefined
}

export function* evaluateForIn(run: Interpreter, node: ES.ForInStatement, scope: Scope): Task<Completion> {
  const keys = enumerableKeys(run, yield* run.evaluateExpression(node.right, scope))
  if (!keys) {
    throw failure(
      "for...in requires a plain object, array, or tools reference in CodeMode. Use for...of for arrays/strings/Maps/Sets, or Object.keys(value) for a key list.",
      node,
    )
  }
  return yield* iterate(run, node, keys, scope)
}

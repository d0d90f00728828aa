// Runs statements. Syntax that is not supported fails only when it is reached.
import type * as ES from "acorn"
import { LimitError } from "../sizes.ts"
import { containsOpaqueReference } from "../stdlib/containment.ts"
import { caughtErrorValue } from "./diagnostics.ts"
import { invalidData, ProgramThrow, unsupportedSyntax } from "./errors.ts"
import { hoistFunctions } from "./functions.ts"
import { evaluateFor, evaluateForIn, evaluateForOf, evaluateWhile } from "./loops.ts"
import type { Completion, Interpreter, Task } from "./model.ts"
import { declarePattern } from "./patterns.ts"
import { Scope } from "./scope.ts"

function* evaluateList(run: Interpreter, statements: ReadonlyArray<ES.AnyNode>, scope: Scope): Task<Completion> {
  for (let index = 0; index < statements.length; index++) {
    const completion = yield* evaluateStatement(run, statements[index]!, scope)
    // Undefined means that the statement ended normally. A bare return gives { returned: undefined
    // }, which is an object and so still stops the list.
    if (completion) return completion
    // An empty yield ends the slice and lets the host's event loop go on.
    if (run.isDue()) yield
  }
}

/**
 * Not a generator itself: the scope is made and filled at the call, and the statements run once
 * the caller delegates to the result. Hoisting comes first, so a function can be called above its
 * declaration.
 */
export const evaluateBlock = (run: Interpreter, { body }: ES.BlockStatement | ES.Program, outer: Scope) => {
  const scope = new Scope(outer)
  hoistFunctions(body, scope)
  return evaluateList(run, body, scope)
}

function* evaluateSwitch(run: Interpreter, node: ES.SwitchStatement, outer: Scope): Task<Completion> {
  const { discriminant, cases } = node
  const value = yield* run.evaluateExpression(discriminant, outer)
  if (containsOpaqueReference(value)) {
    throw invalidData("Switch discriminants must be data values in CodeMode.", discriminant)
  }
  const scope = new Scope(outer)
  // All cases share one scope, and even the functions of skipped cases are hoisted: a case can
  // return f() with f declared below.
  for (const { consequent } of cases) hoistFunctions(consequent, scope)
  // Starts at the default clause, or at -1 if there is none. A match replaces it, so default is
  // taken last wherever it stands.
  let start = cases.findIndex(({ test }) => !test)
  for (const [index, { test }] of cases.entries()) {
    if (!test) continue
    const candidate = yield* run.evaluateExpression(test, scope)
    if (containsOpaqueReference(candidate))
      throw invalidData("Switch case values must be data values in CodeMode.", test)
    // Strict comparison, so '1' doesn't match 1 and NaN matches nothing. Tests after the match are
    // not evaluated.
    if (candidate !== value) continue
    start = index
    break
  }
  if (start === -1) return
  // Joining the rest of the cases gives fall-through. With the cases 1, default, 2 and 3, the
  // value 9 matches none, starts at index 1 and runs default and then case 2 until its break.
  const statements = cases.slice(start).flatMap(({ consequent }) => consequent)
  const completion = yield* evaluateList(run, statements, scope)
  // The switch uses up a break; continue and return go on to the loop or function around it.
  return completion === "break" ? undefined : completion
}

function* evaluateCatch(run: Interpreter, { block, handler }: ES.TryStatement, outer: Scope): Task<Completion> {
  try {
    // The block must be run here with yield*. Handing its generator back unrun would let its
    // errors pass by this catch.
    return yield* evaluateBlock(run, block, outer)
  } catch (error) {
    if (!handler) throw error
    const caught = caughtErrorValue(error)
    // The parameter gets a scope of its own around that of the body. Errors from the pattern or
    // the body are outside the try and go to the caller.
    const scope = new Scope(outer)
    if (handler.param) yield* declarePattern(run, handler.param, caught, scope, true)
    return yield* evaluateBlock(run, handler.body, scope)
  }
}

/** A run that is cancelled is never resumed, so neither clause sees a cancellation. */
function* evaluateTry(run: Interpreter, node: ES.TryStatement, scope: Scope): Task<Completion> {
  if (!node.finalizer) return yield* evaluateCatch(run, node, scope)
  let completion: Completion
  try {
    completion = yield* evaluateCatch(run, node, scope)
  } catch (error) {
    // A script that has hit a limit gets no further work done in its finally block.
    if (error instanceof LimitError) throw error
    const replacement = yield* evaluateBlock(run, node.finalizer, scope)
    // A return, break or continue in finally replaces the error: try { throw 1 } finally { return
    // 2 } gives 2.
    if (replacement) return replacement
    throw error
  }
  // Without a completion of its own, finally leaves the earlier one: try { return 3 } finally { 4
  // } gives 3.
  return (yield* evaluateBlock(run, node.finalizer, scope)) ?? completion
}

function* evaluateSimple(run: Interpreter, node: ES.AnyNode, scope: Scope): Task<Completion> {
  switch (node.type) {
    case "ExpressionStatement":
      // Kept because it becomes the result of a script that ends without a return.
      run.lastValue = yield* run.evaluateExpression(node.expression, scope)
      return
    case "VariableDeclaration":
      for (const { id, init } of node.declarations) {
        const value = init ? yield* run.evaluateExpression(init, scope) : undefined
        // let and var are treated alike: both bind in the current scope, so a var ends with its
        // block.
        yield* declarePattern(run, id, value, scope, node.kind !== "const")
      }
      return
    case "ReturnStatement":
      return { returned: node.argument ? yield* run.evaluateExpression(node.argument, scope) : undefined }
    case "IfStatement": {
      const branch = (yield* run.evaluateExpression(node.test, scope)) ? node.consequent : node.alternate
      return branch ? yield* evaluateStatement(run, branch, scope) : undefined
    }
    case "BreakStatement":
      return "break"
    case "ContinueStatement":
      return "continue"
    case "ThrowStatement":
      throw new ProgramThrow(yield* run.evaluateExpression(node.argument, scope))
    // Nothing to do for either: a function was bound by hoistFunctions when its block was entered.
    case "EmptyStatement":
    case "FunctionDeclaration":
      return
    default:
      throw unsupportedSyntax(node)
  }
}

/**
 * Only picks the generator, so a caller must delegate to it with yield* before anything runs. What
 * no case names goes to evaluateSimple, which refuses unknown syntax.
 */
export const evaluateStatement = (run: Interpreter, node: ES.AnyNode, scope: Scope): Task<Completion> => {
  switch (node.type) {
    case "BlockStatement":
      return evaluateBlock(run, node, scope)
    case "SwitchStatement":
      return evaluateSwitch(run, node, scope)
    case "WhileStatement":
    case "DoWhileStatement":
      return evaluateWhile(run, node, scope)
    case "ForStatement":
      return evaluateFor(run, node, scope)
    case "ForOfStatement":
      return evaluateForOf(run, node, scope)
    case "ForInStatement":
      return evaluateForIn(run, node, scope)
    case "TryStatement":
      return evaluateTry(run, node, scope)
    default:
      return evaluateSimple(run, node, scope)
  }
}

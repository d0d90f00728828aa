// A script's own functions: how they are made, hoisted and called. `async` changes nothing, since any function may wait.
import type * as ES from "acorn"
import { unsupported } from "./errors.ts"
import { CodeModeFunction, type Interpreter, type Task } from "./model.ts"
import { collectPatternNames, declareItems } from "./patterns.ts"
import { Scope } from "./scope.ts"

export const createFunction = (node: ES.Function, scope: Scope) => {
  if (node.generator) throw unsupported("Generator functions are not supported in CodeMode.", node)
  if (node.type !== "FunctionExpression" || !node.id) return new CodeModeFunction(node, scope)
  // The name of a function expression is known only inside it.
  const named = new CodeModeFunction(node, new Scope(scope))
  named.scope.declare(node.id.name, named, false)
  return named
}

export const hoistFunctions = (statements: ReadonlyArray<ES.AnyNode>, scope: Scope) => {
  for (const node of statements) {
    if (node.type === "FunctionDeclaration") scope.declare(node.id!.name, createFunction(node, scope), true, node)
  }
}

const isPlain = ({ type }: ES.Pattern) => type === "Identifier"

export function* invokeFunction(run: Interpreter, callee: CodeModeFunction, args: ReadonlyArray<unknown>): Task {
  const { parameters, body } = callee
  const scope = new Scope(callee.scope)
  // A default must not take an outer name for a parameter that comes after it.
  if (!parameters.every(isPlain)) for (const name of parameters.flatMap(collectPatternNames)) scope.reserve(name)
  yield* declareItems(run, parameters, args, scope, true)
  if (body.type !== "BlockStatement") return yield* run.evaluateExpression(body, scope)
  const completion = yield* run.evaluateStatement(body, scope)
  return typeof completion === "object" ? completion.returned : undefined
}

// A call: of a script's own function, of a tool, or of something in the library.
import type * as ES from "acorn"
import { formatConsoleMessage } from "../stdlib/console.ts"
import { invokeGlobalMethod, invokeIntrinsic } from "../stdlib/dispatch.ts"
import { invokeUriFunction } from "../stdlib/url.ts"
import { invokeCoercion } from "../stdlib/value.ts"
import { isObject, ToolReference } from "../values.ts"
import { constructError } from "./constructors.ts"
import { failure, invalidData, locate } from "./errors.ts"
import { evaluateItems } from "./literals.ts"
import {
  CodeModeFunction,
  CoercionFunction,
  ErrorConstructorReference,
  GlobalMethodReference,
  type Interpreter,
  IntrinsicReference,
  OptionalShortCircuit,
  PromiseMethodReference,
  type Task,
  UriFunction,
} from "./model.ts"
import { createToolCallPromise, promiseStatics } from "./promises.ts"
import type { Scope } from "./scope.ts"

const invokeObjectMethodOnTools = (run: Interpreter, name: string, { path }: ToolReference) => {
  if (name === "keys") return run.tools.keys(path)
  throw invalidData(
    `Object.${name}(...) cannot read tool references: they are not plain data. Use Object.keys(tools) for names, or tools.$codemode.search({ query }) for signatures.`,
  )
}

/** Gives the result, or a task for it where the callee may wait or call back. */
const invokeBuiltIn = (run: Interpreter, callee: unknown, args: Array<unknown>, node: ES.CallExpression) => {
  if (callee instanceof IntrinsicReference) return invokeIntrinsic(run, callee, args)
  if (callee instanceof GlobalMethodReference) {
    const { namespace, name } = callee
    if (namespace === "console") return run.log(formatConsoleMessage(name, args))
    if (namespace === "Object" && args[0] instanceof ToolReference) return invokeObjectMethodOnTools(run, name, args[0])
    return invokeGlobalMethod(callee, args)
  }
  if (callee instanceof ToolReference) {
    if (callee.path.length === 0) throw failure("The tools root is not callable.", node.callee)
    return createToolCallPromise(run, callee.path, args)
  }
  if (callee instanceof PromiseMethodReference) return promiseStatics.get(callee.name)!(run, args[0])
  if (callee instanceof CoercionFunction) return invokeCoercion(callee, args)
  if (callee instanceof UriFunction) return invokeUriFunction(callee, args)
  if (callee instanceof ErrorConstructorReference) return constructError(callee.name, args[0])
  throw failure("Only tools are callable in CodeMode.", node.callee)
}

/** No value of a script is a generator. */
const isTask = (value: unknown): value is Task => isObject(value) && (value as Task)[Symbol.toStringTag] === "Generator"

export function* evaluateCallExpression(run: Interpreter, node: ES.CallExpression, scope: Scope): Task {
  const callee = yield* run.evaluateExpression(node.callee, scope)
  if (callee === OptionalShortCircuit || (node.optional && callee == null)) return OptionalShortCircuit
  const args = yield* evaluateItems(run, node.arguments, scope, "Spread arguments require")
  if (callee instanceof CodeModeFunction) return yield run.invokeFunction(callee, args)
  try {
    const result = invokeBuiltIn(run, callee, args, node)
    if (run.isDue()) yield
    return isTask(result) ? yield* result : result
  } catch (error) {
    throw locate(error, node)
  }
}

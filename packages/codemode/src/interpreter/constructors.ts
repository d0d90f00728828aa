// `new`. The constructor is chosen by the name as it is written, not by what the name is bound to.
import type * as ES from "acorn"
import { constructMap, constructSet } from "../stdlib/collections.ts"
import { constructDate } from "../stdlib/date.ts"
import { constructRegExp } from "../stdlib/regexp.ts"
import { constructURL } from "../stdlib/url.ts"
import { constructURLSearchParams } from "../stdlib/url-search-params.ts"
import { coerceToString, functions } from "../stdlib/value.ts"
import { createErrorValue, errorConstructors, locate, unsupported, unsupportedSyntax } from "./errors.ts"
import { evaluateItems } from "./literals.ts"
import type { Interpreter, Task } from "./model.ts"
import type { Scope } from "./scope.ts"

/**
 * Evaluates `new` for a script. The callee must be a bare name, so `new a.B()` is refused as
 * unsupported syntax, and that name is looked up first among the error constructors, then among
 * the library constructors held here. Arguments are evaluated before the constructor runs, and
 * what it throws is given the place of the `new` expression. The keys of this table also name
 * globals in `globalScope`, so an entry added here becomes visible to scripts as a value too.
 */
export const valueConstructors = functions({
  Date: constructDate,
  RegExp: constructRegExp,
  Map: constructMap,
  Set: constructSet,
  URL: constructURL,
  URLSearchParams: constructURLSearchParams,
})

/**
 * Both `new Error()` and `new Error(undefined)` get an empty message; other values are turned into
 * text.
 */
export const constructError = (name: string, message: unknown) =>
  createErrorValue(name, message === undefined ? "" : coerceToString(message))

export function* evaluateNewExpression(run: Interpreter, node: ES.NewExpression, scope: Scope): Task {
  if (node.callee.type !== "Identifier") throw unsupportedSyntax(node)
  const { name } = node.callee
  if (name === "Promise") {
    throw unsupported(
      "new Promise(...) is not supported in CodeMode; tool calls already return promises - call the tool and await the result.",
      node,
    )
  }
  if (errorConstructors.has(name)) {
    const [message] = node.arguments
    return constructError(name, message && (yield* run.evaluateExpression(message, scope)))
  }
  const construct = valueConstructors.get(name)
  if (!construct) throw unsupportedSyntax(node)
  const args = yield* evaluateItems(run, node.arguments, scope, "Spread arguments require")
  try {
    return construct(args, name)
  } catch (error) {
    // Library constructors know no syntax node, so the position is added here.
    throw locate(error, node)
  }
}

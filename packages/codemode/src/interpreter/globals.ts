// The outermost scope. A script can reach nothing but what is named here.
import { uriFunctions } from "../stdlib/url.ts"
import { coercions } from "../stdlib/value.ts"
import { ToolReference } from "../values.ts"
import { valueConstructors } from "./constructors.ts"
import { errorConstructors } from "./errors.ts"
import { CoercionFunction, ErrorConstructorReference, GlobalNamespace, PromiseNamespace, UriFunction } from "./model.ts"
import { Scope } from "./scope.ts"

/**
 * Builds a new outermost scope on each call and declares in it the constants and the opaque
 * references that stand for built-in functions and namespaces. The bindings are declared with
 * `false`, as `const` variables are, so they are not assignable.
 */
export const globalScope = () => {
  const scope = new Scope()
  // `undefined`, `NaN` and `Infinity` are identifiers in the syntax tree, not literals, so they
  // need bindings like other names.
  const constants = { tools: new ToolReference([]), Promise: new PromiseNamespace(), undefined, NaN, Infinity }
  for (const [name, value] of Object.entries(constants)) scope.declare(name, value, false)
  const references = [
    [GlobalNamespace, ["Object", "Math", "JSON", "Array", "console", ...valueConstructors.keys()]],
    [CoercionFunction, coercions.keys()],
    [UriFunction, uriFunctions.keys()],
    [ErrorConstructorReference, errorConstructors],
  ] as const
  for (const [Reference, names] of references) {
    for (const name of names) scope.declare(name, new Reference(name), false)
  }
  return scope
}

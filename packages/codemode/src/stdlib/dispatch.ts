// Finds the library's function for a name: by the kind of value that it was read from, or by its namespace.
import { boundedData } from "../data-boundary.ts"
import { notAvailable } from "../interpreter/errors.ts"
import type { GlobalMethodReference, Interpreter, IntrinsicReference } from "../interpreter/model.ts"
import { SandboxDate, SandboxMap, SandboxRegExp, SandboxSet, SandboxURL, SandboxURLSearchParams } from "../values.ts"
import { arrayMethods, arrayStatics } from "./array.ts"
import { mapMethods, setMethods } from "./collections.ts"
import { dateMethods, dateStatics } from "./date.ts"
import { jsonStatics } from "./json.ts"
import { mathMethods } from "./math.ts"
import { numberMethods, numberStatics } from "./number.ts"
import { objectStatics } from "./object.ts"
import { regexpMethods } from "./regexp.ts"
import { stringMethods, stringStatics } from "./string.ts"
import { urlMethods, urlStatics } from "./url.ts"
import { urlSearchParamsMethods } from "./url-search-params.ts"
import { type Arguments, limitedText, type Method } from "./value.ts"

export const methodsOf = (value: unknown): ReadonlyMap<string, Method<any>> | undefined => {
  if (Array.isArray(value)) return arrayMethods
  if (typeof value === "string") return stringMethods
  if (typeof value === "number") return numberMethods
  if (value instanceof SandboxMap) return mapMethods
  if (value instanceof SandboxSet) return setMethods
  if (value instanceof SandboxDate) return dateMethods
  if (value instanceof SandboxRegExp) return regexpMethods
  if (value instanceof SandboxURL) return urlMethods
  return value instanceof SandboxURLSearchParams ? urlSearchParamsMethods : undefined
}

export const namespaces = new Map(
  Object.entries({
    Object: objectStatics,
    Math: mathMethods,
    Array: arrayStatics,
    Number: numberStatics,
    String: stringStatics,
    URL: urlStatics,
    Date: dateStatics,
    JSON: jsonStatics,
  }),
)

/** A text that can grow only a few times over, as in `toUpperCase`, is measured afterwards. */
const limited = (result: unknown) => (typeof result === "string" ? limitedText(result) : result)

/** Such a reference is made only for a name that the table has. */
export const invokeIntrinsic = (run: Interpreter, { receiver, name }: IntrinsicReference, args: Arguments) =>
  limited(methodsOf(receiver)!.get(name)!(receiver, args, name, run))

/** The result is a copy that shares no array or data object with the arguments. */
export const invokeGlobalMethod = ({ namespace, name }: GlobalMethodReference, args: Arguments) => {
  const invoke = namespaces.get(namespace)?.get(name)
  if (!invoke) throw notAvailable(`${namespace}.${name}`)
  return boundedData(limited(invoke(args, name)), `${namespace}.${name} result`)
}

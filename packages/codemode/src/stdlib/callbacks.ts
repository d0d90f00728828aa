// The functions that the library takes as callbacks: a script's own, the coercions and the URI functions.
import { failure } from "../interpreter/errors.ts"
import { CodeModeFunction, CoercionFunction, type Interpreter, type Task, UriFunction } from "../interpreter/model.ts"
import { invokeUriFunction } from "./url.ts"
import { type Arguments, invokeCoercion } from "./value.ts"

/** Its task is yielded, which also lets the event loop in between two calls. */
export type Callback = (args: Arguments) => Task

export const isCallback = (value: unknown) =>
  value instanceof CodeModeFunction || value instanceof CoercionFunction || value instanceof UriFunction

export const applyCollectionCallback = (run: Interpreter, callback: unknown, label: string): Callback => {
  if (!isCallback(callback)) throw failure(`${label} expects a function callback.`)
  if (callback instanceof CodeModeFunction) return (args) => run.invokeFunction(callback, args)
  return function* (args) {
    return callback instanceof CoercionFunction ? invokeCoercion(callback, args) : invokeUriFunction(callback, args)
  }
}

/** `forEach` of a collection: over the entries that it had at the start. */
export function* forEachEntry(
  call: Callback,
  entries: Iterable<readonly [key: unknown, value: unknown]>,
  collection: unknown,
): Task<void> {
  for (const [key, value] of [...entries]) yield call([value, key, collection])
}

// `JSON`, which goes through the data boundary in both directions.
import { copyIn, copyOut, MAX_VALUE_DEPTH } from "../data-boundary.ts"
import { failure, unsupported } from "../interpreter/errors.ts"
import { CodeModeFunction } from "../interpreter/model.ts"
import { Budget, LimitError } from "../sizes.ts"
import { functions } from "./value.ts"

/**
 * Gives scripts `JSON.stringify` and `JSON.parse` on copies of their values. `parse` measures a
 * long text, lets the host parse it and copies the result in. An exceeded budget keeps its own
 * error, and other failures become a `SyntaxError`.
 */
const SHORT_TEXT = 100_000
/** The host's parser can't be stopped, and needs up to a second for this many. */
const MAX_PARSED_VALUES = 1_000_000

/** The host's parser builds whatever it is given, so a long text is measured first. */
const measure = (text: string) => {
  // A text this short can't hold a million values, so the count needs no scan.
  if (text.length <= SHORT_TEXT) return
  // Commas and opening brackets outside quotes stand in for the values: `[1,2,3]` counts 3.
  const budget = new Budget("JSON.parse input", MAX_PARSED_VALUES)
  let isQuoted = false
  let depth = 0
  for (let index = 0; index < text.length; index++) {
    // A backslash skips the character after it, so an escaped quote doesn't end the string.
    const character = text[index]
    if (character === '"') isQuoted = !isQuoted
    else if (character === "\\") index++
    else if (isQuoted) continue
    else if (character === ",") budget.visit()
    else if (character === "]" || character === "}") depth--
    else if (character === "[" || character === "{") {
      budget.visit()
      // The outermost bracket makes the depth 1, so `MAX_VALUE_DEPTH` more may open inside it.
      if (++depth > MAX_VALUE_DEPTH + 1) {
        throw new SyntaxError(`JSON.parse result exceeds the maximum value depth of ${MAX_VALUE_DEPTH}.`)
      }
    }
  }
}

/**
 * At most ten characters: 20 gives ten spaces, 2.7 gives two, and 0 or `NaN` none.
 */
const indentOf = (space: unknown) => {
  if (typeof space === "string") return space.slice(0, 10)
  return typeof space === "number" && space >= 1 ? " ".repeat(Math.min(10, space)) : ""
}

export const jsonStatics = functions({
  stringify: ([value, replacer, space]) => {
    if (Array.isArray(replacer) || replacer instanceof CodeModeFunction) {
      throw unsupported("JSON.stringify replacers are not supported in CodeMode.")
    }
    const indent = indentOf(space)
    return JSON.stringify(copyOut(copyIn(value, "JSON.stringify value"), false, indent.length), null, indent)
  },
  parse: ([text]) => {
    if (typeof text !== "string") throw failure("JSON.parse expects a string.")
    try {
      measure(text)
      return copyIn(JSON.parse(text), "JSON.parse result")
    } catch (error) {
      // Must come first, or a limit would be reported as invalid JSON.
      if (error instanceof LimitError) throw error
      throw failure(`JSON.parse received invalid JSON: ${(error as Error).message}`).as("SyntaxError")
    }
  },
})

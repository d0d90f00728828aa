// The methods of numbers, and the functions and constants of `Number`.
import { failure } from "../interpreter/errors.ts"
import { type Arguments, coerceToString, forNames, functions, methods, parseInteger } from "./value.ts"

/**
 * Offers the host's number functions and constants with stricter arguments. The `is` tests get
 * their argument unconverted, so `Number.isInteger("5")` is false, while `parseFloat` turns its
 * argument into text first.
 */
export const numberConstants = new Map<string, number>(
  (["MAX_SAFE_INTEGER", "MIN_SAFE_INTEGER", "MAX_VALUE", "MIN_VALUE", "EPSILON"] as const).map((name) => [
    name,
    Number[name],
  ]),
)

export const numberStatics = functions({
  ...forNames(
    ["isInteger", "isFinite", "isNaN", "isSafeInteger"],
    (name) => (args: Arguments) => Number[name](args[0]),
  ),
  parseInt: ([value, radix]) => parseInteger(value, radix, "Number.parseInt"),
  parseFloat: ([value]) => Number.parseFloat(coerceToString(value)),
})

export const numberMethods = methods<number>(
  forNames(["toFixed", "toExponential", "toPrecision", "toString"], (name) => (value: number, [digits]: Arguments) => {
    if (digits === undefined) return value[name]()
    if (typeof digits !== "number") throw failure(`Number.${name} expects a number argument.`)
    // Only the radix is tested here. The ranges of the other methods are left to the host, which
    // throws its own `RangeError`, as for `toFixed(101)`.
    if (name === "toString" && (digits < 2 || digits > 36)) {
      throw failure("Number.toString radix must be between 2 and 36.")
    }
    return value[name](digits)
  }),
)

// The functions and constants of `Math`. There are no random numbers.
import { type Arguments, forNames, functions, numberArguments } from "./value.ts"

export const mathConstants = new Map<string, number>(
  (["PI", "E", "LN2", "LN10", "LOG2E", "LOG10E", "SQRT2", "SQRT1_2"] as const).map((name) => [name, Math[name]]),
)

export const mathMethods = functions({
  ...forNames(
    ["abs", "floor", "ceil", "round", "trunc", "sign", "sqrt", "cbrt", "pow", "log", "log2", "log10", "exp"],
    (name) => (args: Arguments) => {
      const [first = Number.NaN, second = Number.NaN] = numberArguments(args, `Math.${name}`)
      return Math[name](first, second)
    },
  ),
  // One at a time: a script may spread more numbers than a call of the host can take.
  ...forNames(
    ["max", "min"],
    (name) => (args: Arguments) =>
      numberArguments(args, `Math.${name}`).reduce((best, value) => Math[name](best, value), Math[name]()),
  ),
  hypot: (args) => Math.hypot(...numberArguments(args, "Math.hypot")),
})

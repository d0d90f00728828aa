// Dates. They can't be changed, and as text they are always in the ISO form.
import { failure } from "../interpreter/errors.ts"
import { isoText, SandboxDate } from "../values.ts"
import { type Arguments, coerceToNumber, coerceToString, forNames, functions, methods } from "./value.ts"

/**
 * Builds dates from a script's arguments and answers their methods. `timeOf` reduces the arguments
 * to one number of milliseconds, `NaN` for an invalid date, and that number is all a date is made
 * from. The getters build a host `Date` from it at each call, so no host object is kept between
 * calls.
 */
const components = (args: Arguments) => args.slice(0, 7).map(coerceToNumber) as [number, number]

/**
 * Two or more arguments are read as local time, while `Date.UTC` reads the same components as UTC.
 * A single `null` or boolean gives an invalid date, not the converted number that the host would
 * use.
 */
const timeOf = (args: Arguments) => {
  if (args.length === 0) return Date.now()
  if (args.length > 1) return new Date(...components(args)).getTime()
  const [value] = args
  if (value instanceof SandboxDate) return value.time
  return typeof value === "number" || typeof value === "string" ? new Date(value).getTime() : Number.NaN
}

export const constructDate = (args: Arguments) => new SandboxDate(timeOf(args))

export const dateStatics = functions({
  now: () => Date.now(),
  parse: ([value]) => Date.parse(coerceToString(value)),
  UTC: (args) => Date.UTC(...components(args)),
})

const fields = ["FullYear", "Month", "Date", "Day", "Hours", "Minutes", "Seconds", "Milliseconds"] as const
const getters = fields.flatMap((field) => [`get${field}`, `getUTC${field}`] as const)

export const dateMethods = methods<SandboxDate>({
  ...forNames(
    [...getters, "getTime", "valueOf", "getTimezoneOffset"],
    (name) => (date: SandboxDate) => new Date(date.time)[name](),
  ),
  // An invalid date throws here, but gives `null` in `toJSON`.
  toISOString: ({ time }) => {
    const text = isoText(time)
    if (text === null) throw failure("Invalid time value.")
    return text
  },
  toJSON: ({ time }) => isoText(time),
  toString: (date: SandboxDate) => coerceToString(date),
})

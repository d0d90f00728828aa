// Regular expressions: how they are compiled, what a match looks like to a script, and their methods.
import { failure } from "../interpreter/errors.ts"
import { Budget, collect, tooLarge } from "../sizes.ts"
import { dataObject, isBlockedMember, SandboxRegExp } from "../values.ts"
import { type Arguments, coerceToString, methods } from "./value.ts"

/**
 * Compiles a script's patterns and turns the host's matches into values for scripts.
 * `constructRegExp` and `toHostRegex` both go through `compile`, so the same limits hold for both,
 * and each words its own error. `firstMatch` and `allMatches` hand their matches to
 * `matchToValue`. The host expression's `lastIndex` is shared state: `firstMatch` moves it for a
 * global or sticky expression, and `allMatches` starts from it.
 */
export const regexpProperties: ReadonlySet<string> = new Set([
  "source",
  "flags",
  "lastIndex",
  "global",
  "ignoreCase",
  "multiline",
  "sticky",
  "unicode",
  "dotAll",
])

// A time-out stops matching, but not compiling. A Unicode property costs as much as thousands of characters.
const MAX_PATTERN_LENGTH = 50_000
const MAX_PATTERN_PROPERTIES = 100

const escapeRegexHint = String.raw`To match special characters like ( ) [ ] { } + * ? . literally, escape them with a backslash (e.g. "\\(") or test for them with String.includes instead.`

const invalidPattern = (pattern: string, reason: string) =>
  `${JSON.stringify(pattern)}, which is not a valid regular expression pattern (${reason}). ${escapeRegexHint}`

/**
 * `explain` gets the host's reason without its usual prefix and puts it into the caller's message.
 */
const compile = (pattern: string, flags: string, explain: (reason: string) => string) => {
  if (pattern.length > MAX_PATTERN_LENGTH) throw tooLarge("A regular expression", MAX_PATTERN_LENGTH, "characters")
  // Splitting gives one part more than there are properties. The `i` flag also counts the negated
  // form, `\P{`.
  if (pattern.split(/\\p\{/i).length - 1 > MAX_PATTERN_PROPERTIES) {
    throw tooLarge("A regular expression", MAX_PATTERN_PROPERTIES, "Unicode properties")
  }
  try {
    return new SandboxRegExp(pattern, flags)
  } catch (error) {
    throw failure(explain((error as Error).message.replace(/^Invalid regular expression:\s*/i, ""))).as("SyntaxError")
  }
}

const kindOf = (value: unknown) => (value === null ? "null" : typeof value)

/**
 * An expression as source passes on its flags only when none are given: from `/a/g` alone the copy
 * is global, but with `"i"` it only ignores case.
 */
export const constructRegExp = ([source = "", given]: Arguments) => {
  if (given !== undefined && typeof given !== "string") {
    throw failure(`RegExp flags must be a string of flag characters (e.g. "g", "gi"), not ${kindOf(given)}.`)
  }
  const original = source instanceof SandboxRegExp ? source.regex : undefined
  const pattern = original?.source ?? coerceToString(source)
  const flags = given ?? original?.flags ?? ""
  // The reason quotes the pattern, which may itself speak of flags.
  return compile(pattern, flags, (reason) =>
    /flag/i.test(reason.replace(`/${pattern}/`, ""))
      ? `new RegExp(...) received invalid flags ${JSON.stringify(flags)} (${reason}). Valid flags are d, g, i, m, s, u, v, and y.`
      : `new RegExp(...) received ${invalidPattern(pattern, reason)}`,
  )
}

/**
 * An expression is returned as it is, not copied, so a change to its `lastIndex` shows in the
 * script's own object. `flags` applies only to a string, which is read as a pattern: `"a.c"` also
 * matches `abc`.
 */
export const toHostRegex = (pattern: unknown, method: string, flags = "") => {
  if (pattern instanceof SandboxRegExp) return pattern.regex
  if (typeof pattern !== "string") {
    throw failure(
      `String.${method} expects a regular expression (a /pattern/flags literal or new RegExp(...)) or a string pattern, not ${kindOf(pattern)}.`,
    )
  }
  return compile(pattern, flags, (reason) => `String.${method} received the string ${invalidPattern(pattern, reason)}`)
    .regex
}

export const requireGlobal = ({ global, source, flags }: RegExp, method: string, alternative: string) => {
  if (global) return
  throw failure(
    `String.${method} requires a regular expression with the global (g) flag: write /${source}/${flags}g, or use ${alternative}.`,
  )
}

export type Match = Array<string | undefined> & { index: number; groups?: Record<string, unknown> }

/**
 * The spread keeps only the texts, so the index and the named groups are put back by hand.
 * `/(?<n>\d+)/` on `in 20` gives `["20", "20"]` with index 3 and `n` as `"20"`. Groups with
 * blocked names are left out.
 */
export const matchToValue = (match: RegExpExecArray): Match => {
  const value: Match = Object.assign([...match], { index: match.index })
  if (!match.groups) return value
  value.groups = dataObject()
  for (const [name, text] of Object.entries(match.groups)) if (!isBlockedMember(name)) value.groups[name] = text
  return value
}

export const firstMatch = (text: string, regex: RegExp) => {
  const match = regex.exec(text)
  return match && matchToValue(match)
}

/** From the expression's `lastIndex` on, which stays as it is. */
export const allMatches = (text: string, regex: RegExp) => {
  const budget = new Budget("The list of matches")
  return collect(
    text.matchAll(regex).map((match) => {
      // Each group counts, matched or not: a match with three groups costs four visits.
      for (const _ of match) budget.visit()
      return matchToValue(match)
    }),
  )
}

/**
 * `test` and `exec` continue from `lastIndex` when the expression is global: `/a/g` tested twice
 * on `a` gives true, then false.
 */
export const regexpMethods = methods<SandboxRegExp>({
  test: ({ regex }, [text]) => regex.test(coerceToString(text)),
  exec: ({ regex }, [text]) => firstMatch(coerceToString(text), regex),
  toString: (self: SandboxRegExp) => coerceToString(self),
})

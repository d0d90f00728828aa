// The methods of strings, and the functions of `String`. Arguments are tested for their type, never converted.
import { failure } from "../interpreter/errors.ts"
import { checkItems, checkText, collect, joinTexts, MAX_ITEMS, tooLarge } from "../sizes.ts"
import { SandboxRegExp } from "../values.ts"
import { applyCollectionCallback, isCallback } from "./callbacks.ts"
import { allMatches, firstMatch, requireGlobal, toHostRegex } from "./regexp.ts"
import { findMatches, replaceWithCallback, replaceWithText } from "./replace.ts"
import { indexOf, lastIndexOf, occurrences } from "./text-search.ts"
import { type Arguments, forNames, functions, type Method, methods, numberArguments } from "./value.ts"

/**
 * Implements the string methods on top of the host's, with arguments tested by type and sizes
 * tested before or while a result is built. `textAt`, `numberAt` and `optionalNumber` read the
 * arguments and name the method and position in their errors. Methods that take a pattern get a
 * host expression from `patternOf` or `toHostRegex`. Work that could grow large is collected
 * lazily or measured before the host starts it.
 */
const mistyped = (name: string, index: number, type: string) =>
  failure(`String.${name} expects argument ${index + 1} to be a ${type}.`)

const textAt = (args: Arguments, index: number, name: string) => {
  const value = args[index]
  if (typeof value !== "string") throw mistyped(name, index, "string")
  return value
}

const numberAt = (args: Arguments, index: number, name: string) => {
  const value = args[index]
  if (typeof value !== "number") throw mistyped(name, index, "number")
  return value
}

/**
 * An explicit `undefined` counts as left out, but `null` is an error.
 */
const optionalNumber = (args: Arguments, index: number, name: string) =>
  args[index] === undefined ? undefined : numberAt(args, index, name)

/**
 * A string stays a string here and is matched literally, unlike in `toHostRegex`, which compiles
 * it.
 */
const patternOf = (args: Arguments, name: string) =>
  args[0] instanceof SandboxRegExp ? args[0].regex : textAt(args, 0, name)

/**
 * Adapts a search function to the form of a method. The wanted text must be a string, so
 * `includes` and its like refuse a regular expression.
 */
const searching =
  (search: (text: string, wanted: string, position: number | undefined) => unknown): Method<string> =>
  (text, args, name) =>
    search(text, textAt(args, 0, name), optionalNumber(args, 1, name))

/**
 * Yields one piece more than there are separators: `a,b,` gives `a`, `b` and an empty text.
 */
function* pieces(text: string, separator: string) {
  let position = 0
  for (const found of occurrences(text, separator)) {
    yield text.slice(position, found)
    position = found + separator.length
  }
  yield text.slice(position)
}

const split: Method<string> = (text, args, name) => {
  if (args.length === 0) return [text]
  const separator = patternOf(args, name)
  // Without a limit, `-1 >>> 0` gives 4,294,967,295, as in the host. The cap is one above
  // `MAX_ITEMS`, so that too many pieces still fail the check and aren't silently cut off.
  const limit = Math.min((optionalNumber(args, 1, name) ?? -1) >>> 0, MAX_ITEMS + 1)
  // Pieces are made only as they are collected. An empty separator or an expression goes to the
  // host instead, and its parts are counted afterwards.
  if (typeof separator === "string" && separator !== "") return collect(pieces(text, separator).take(limit))
  const parts = text.split(separator, limit)
  checkItems(parts.length)
  return parts
}

/**
 * Serves `replaceAll` too, and `name` tells `findMatches` which one is meant. With a callback the
 * result is a task that the interpreter has to run, otherwise it is the finished text.
 */
const replace: Method<string> = (text, args, name, run) => {
  const pattern = patternOf(args, name)
  if (isCallback(args[1])) {
    const call = applyCollectionCallback(run, args[1], `String.${name}`)
    return replaceWithCallback(text, findMatches(text, pattern, name), call, name)
  }
  const template = textAt(args, 1, name)
  return replaceWithText(text, findMatches(text, pattern, name), template)
}

const MAX_MARKS = 1000
/**
 * Matches one mark more than allowed, so a run of exactly 1,000 passes.
 */
const tooManyMarks = new RegExp(`[\\p{M}\\uff9e\\uff9f]{${MAX_MARKS + 1}}`, "u")

/** Putting a run of combining marks in order takes the square of its length, and can't be stopped. */
const orderable = (text: string) => {
  if (text.length > MAX_MARKS && tooManyMarks.test(text)) throw tooLarge("A run of combining marks", MAX_MARKS, "marks")
  return text
}

const MAX_COLLATED = 5_000_000

const collatable = (text: string) => {
  if (text.length > MAX_COLLATED) throw tooLarge("String.localeCompare input", MAX_COLLATED, "characters")
  return orderable(text)
}

const CHUNK = 100_000

const normalize: Method<string> = (text, args, name) => {
  const form = args[0] === undefined ? "NFC" : textAt(args, 0, name)
  if (!["NFC", "NFD", "NFKC", "NFKD"].includes(form)) {
    throw failure(
      `String.normalize expects the form "NFC", "NFD", "NFKC", or "NFKD" (got ${JSON.stringify(form)}).`,
    ).as("RangeError")
  }
  orderable(text)
  // One character can become eighteen, so a long text is measured in chunks first.
  for (let start = 0, length = 0; start + CHUNK < text.length; start += CHUNK) {
    // With 250,000 characters, the chunks at 0 and 100,000 are measured. The remaining 50,000 are
    // not, and can add at most 900,000.
    length += text.slice(start, start + CHUNK).normalize(form).length
    checkText(length)
  }
  return text.normalize(form)
}

export const stringMethods = methods<string>({
  ...forNames(
    ["toLowerCase", "toUpperCase", "trim", "trimStart", "trimEnd", "trimLeft", "trimRight", "toString"],
    (name) => (text: string) => text[name](),
  ),
  ...forNames(
    ["slice", "substring", "substr"],
    (name) => (text: string, args: Arguments) =>
      text[name](optionalNumber(args, 0, name) ?? 0, optionalNumber(args, 1, name)),
  ),
  ...forNames(
    ["charAt", "charCodeAt", "codePointAt", "at"],
    (name) => (text: string, args: Arguments) => text[name](optionalNumber(args, 0, name) ?? 0),
  ),
  ...forNames(["padStart", "padEnd"], (name) => (text: string, args: Arguments) => {
    const length = numberAt(args, 0, name)
    const filler = args[1] === undefined ? " " : textAt(args, 1, name)
    // The host would build the full length at once, so it is tested first. An empty filler adds
    // nothing, whatever the length.
    if (filler !== "") checkText(length)
    return text[name](length, filler)
  }),
  includes: searching((text, wanted, position) => indexOf(text, wanted, position) !== -1),
  startsWith: searching((text, wanted, position) => text.startsWith(wanted, position)),
  endsWith: searching((text, wanted, position) => text.endsWith(wanted, position)),
  indexOf: searching(indexOf),
  lastIndexOf: searching(lastIndexOf),
  split,
  replace,
  replaceAll: replace,
  repeat: (text, args, name) => {
    const count = numberAt(args, 0, name)
    // Stricter than the host for fractions below zero: -0.5 is refused here, while the host would
    // round it to 0.
    if (!Number.isFinite(count) || count < 0) throw failure("String.repeat expects a finite non-negative count.")
    // The host drops the fraction too: `"ab"` repeated 2.9 times has four characters.
    checkText(text.length * Math.trunc(count))
    return text.repeat(count)
  },
  concat: (text, args, name) => joinTexts([text, ...args.map((_, index) => textAt(args, index, name))]),
  match: (text, [pattern], name) => {
    const regex = toHostRegex(pattern, name)
    // Without the global flag the result is one match with its groups and index. With it, the
    // result is a list of whole matches, or `null` when there are none.
    if (!regex.global) return firstMatch(text, regex)
    // `matchAll` starts at the expression's `lastIndex`, so an old position would hide earlier
    // matches.
    regex.lastIndex = 0
    const found = collect(text.matchAll(regex).map((match) => match[0]))
    return found.length > 0 ? found : null
  },
  matchAll: (text, [pattern], name) => {
    // The `g` is added only to a string pattern, so only a script's own expression can fail the
    // next check.
    const regex = toHostRegex(pattern, name, "g")
    requireGlobal(regex, name, "String.match for a single match")
    return allMatches(text, regex)
  },
  search: (text, [pattern], name) => text.search(toHostRegex(pattern, name)),
  // Both texts are tested before the comparison starts, as it can't be stopped midway.
  localeCompare: (text, args, name) => collatable(text).localeCompare(collatable(textAt(args, 0, name))),
  normalize,
})

/**
 * Each code is converted by a call of its own, so a long list of arguments never has to be spread
 * into one host call.
 */
export const stringStatics = functions(
  forNames(
    ["fromCharCode", "fromCodePoint"],
    (name) => (args: Arguments) =>
      numberArguments(args, `String.${name}`)
        .map((code) => String[name](code))
        .join(""),
  ),
)

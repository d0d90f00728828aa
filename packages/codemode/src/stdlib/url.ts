// URLs, and the four functions that encode and decode their parts.
import { boundedData } from "../data-boundary.ts"
import { failure } from "../interpreter/errors.ts"
import type { UriFunction } from "../interpreter/model.ts"
import { tooLarge } from "../sizes.ts"
import { SandboxURL } from "../values.ts"
import { type Arguments, coerceToString, forNames, functions, limitedText, methods } from "./value.ts"

/**
 * `origin` is listed too, although `setUrlProperty` refuses to write it.
 */
export const urlProperties: ReadonlySet<string> = new Set([
  "href",
  "origin",
  "protocol",
  "username",
  "password",
  "host",
  "hostname",
  "port",
  "pathname",
  "search",
  "hash",
])

/** Encoded, one character can become nine; and a query can have a pair for every two. */
const MAX_URI_LENGTH = 5_000_000

/**
 * The texts for URLs, queries and the URI functions pass through here. The length is that of the
 * text before encoding, and the label names the argument in the error.
 */
export const uriArgument = (value: unknown, label: string) => {
  const text = coerceToString(boundedData(value, label))
  if (text.length > MAX_URI_LENGTH) throw tooLarge(label, MAX_URI_LENGTH, "characters")
  return text
}

export const uriFunctions = new Map(Object.entries({ encodeURI, encodeURIComponent, decodeURI, decodeURIComponent }))

export const invokeUriFunction = ({ name }: UriFunction, [value]: Arguments) => {
  // Converted outside the `try`, so that a text that is too long keeps its own error and is not
  // reported as malformed.
  const text = uriArgument(value, `${name} input`)
  try {
    return uriFunctions.get(name)!(text)
  } catch (error) {
    // Reached for a broken escape such as `%` when decoding, and for half of a surrogate pair when
    // encoding.
    throw failure(`${name} received malformed URI data: ${(error as Error).message}`).as("URIError")
  }
}

/**
 * `URL.parse` gives `null` for an invalid URL instead of throwing, and each caller decides what
 * that means.
 */
const parseUrl = ([input, base]: Arguments, label: string) => {
  const text = uriArgument(input, `${label} input`)
  const url = URL.parse(text, base === undefined ? undefined : uriArgument(base, `${label} base`))
  // Called for its check alone. The finished address can be longer than the input, since a
  // character such as "é" in a path becomes the six of `%C3%A9`.
  if (url) limitedText(url.href)
  return url && new SandboxURL(url)
}

export const constructURL = (args: Arguments) => {
  if (args.length === 0) throw failure("new URL(...) requires a URL string and an optional base URL.").as("TypeError")
  const url = parseUrl(args, "new URL")
  if (url) return url
  // The base is blamed only if one was given.
  throw failure(`new URL(...) received an invalid URL${args[1] === undefined ? "" : " or base URL"}.`).as("TypeError")
}

export const urlStatics = functions(
  forNames(["canParse", "parse"], (name) => (args: Arguments) => {
    if (args.length === 0) throw failure(`URL.${name} requires a URL argument.`).as("TypeError")
    // `canParse` does the full work of `parse`, so an input beyond the limits throws there as well
    // and does not answer `false`.
    const url = parseUrl(args, `URL.${name}`)
    return name === "parse" ? url : url !== null
  }),
)

export const urlMethods = methods<SandboxURL>(forNames(["toString", "toJSON"], () => coerceToString))

/**
 * The native setters ignore many invalid values without a word, while `href` throws, which becomes
 * the TypeError below. The length is checked after the change, as the encoded form exists only
 * then.
 */
export const setUrlProperty = ({ url }: SandboxURL, name: string, value: unknown) => {
  if (name === "origin") throw failure(`URL.${name} is read-only.`).as("TypeError")
  const text = uriArgument(value, `URL.${name} value`)
  try {
    Reflect.set(url, name, text)
  } catch {
    throw failure(`URL.${name} received an invalid value.`).as("TypeError")
  }
  limitedText(url.href)
}

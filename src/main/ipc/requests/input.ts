// The building blocks of the validators. A validator answers a fresh record of the known fields, or throws the sentence
// that the user will read; its checks run in a fixed order, and the first that fails decides. Only `undefined` is
// absent: null is a value of the wrong type.
import { isPlainObject as isRecord } from "@zodezidez/core/util/merge"

export { isRecord }

export const refuse = (message: string): never => {
  throw new Error(message)
}

/** Anything but a record counts as one whose fields are all absent. */
export const recordInput = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {})

export const listInput = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

/** The text as sent; empty for anything else. */
export const textInput = (value: unknown) => (typeof value === "string" ? value : "")

export const trimmedInput = (value: unknown) => textInput(value).trim()

export const isNonBlank = (value: unknown): value is string => trimmedInput(value) !== ""

export const isOneOf = <const Choice>(value: unknown, choices: readonly Choice[]): value is Choice =>
  choices.includes(value as Choice)

/** A raw byte buffer, not a list of numbers. */
export const bytesInput = (value: unknown): Uint8Array | undefined => {
  if (value instanceof ArrayBuffer) return new Uint8Array(value)
  return value instanceof Uint8Array ? value : undefined
}

export const requiredName = (value: unknown, message: string) => trimmedInput(value) || refuse(message)

/** A name that somebody has given by hand, such as that of a file. Outer blanks belong to it. */
export const givenName = (value: unknown, message: string) => (isNonBlank(value) ? value : refuse(message))

/** Trimmed, and nothing when absent or blank. */
export const shortText = (value: unknown, message: string, limit = 200) => {
  if (value === undefined) return undefined
  if (typeof value !== "string" || value.trim().length > limit) return refuse(message)
  return value.trim() || undefined
}

export const stringMap = (value: unknown, message: string): Record<string, string> => {
  const entries = isRecord(value) ? Object.entries(value) : refuse(message)
  const fits = (entry: [string, unknown]): entry is [string, string] =>
    isNonBlank(entry[0]) && entry[0].length <= 100 && typeof entry[1] === "string" && entry[1].length <= 10_000
  return entries.length <= 30 && entries.every(fits) ? Object.fromEntries(entries) : refuse(message)
}

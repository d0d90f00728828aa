// Turns a failure of any kind, from an error with a stack to a bare number, into text or into fields of a log entry.
import { Predicate } from "effect"

const opaque = "[object Object]"
const unserializable = "Unexpected error (unserializable)"

const toText = (value: unknown) => {
  try {
    return String(value)
  } catch {
    // An object without a prototype, or whose `toString` is no function.
    return opaque
  }
}

const toJson = (value: unknown) => {
  try {
    return JSON.stringify(value, null, 2) ?? unserializable
  } catch {
    return unserializable
  }
}

const constructorName = (value: object): string | undefined => value.constructor?.name

/** The fullest description, with the stack where there is one. */
export const errorFormat = (value: unknown): string => {
  if (value instanceof Error) return value.stack || `${value.name}: ${value.message}`
  if (!Predicate.isObjectOrArray(value)) return toText(value)

  const json = toJson(value)
  if (json !== "{}") return json
  const text = toText(value)
  if (text && text !== opaque) return text
  const name = constructorName(value)
  const prefix = name && name !== "Object" ? name : "Error"
  const keys = Object.getOwnPropertyNames(value)
  return keys.length ? `${prefix} { ${keys.join(", ")} }` : `${prefix} (no message)`
}

const ownMessage = (value: unknown) =>
  Predicate.isObject(value) && typeof value.message === "string" ? value.message : ""

const readableText = (value: unknown) => {
  const text = toText(value)
  return text === opaque ? "" : text
}

/** The shortest text that still says what went wrong. */
export const errorMessage = (value: unknown): string =>
  ownMessage(value) ||
  (value instanceof Error && value.name) ||
  // The plain form of a named error.
  (Predicate.isObject(value) && ownMessage(value.data)) ||
  readableText(value) ||
  errorFormat(value) ||
  "unknown error"

/** Libraries and plugins throw other things than errors too. */
export const toError = (cause: unknown) => (cause instanceof Error ? cause : new Error(errorMessage(cause), { cause }))

/** Flat fields for a structured log entry. */
export const errorData = (value: unknown): Record<string, string | number | boolean> => {
  const common = { message: errorMessage(value), formatted: errorFormat(value) }
  if (value instanceof Error) {
    return {
      type: value.name,
      ...common,
      ...(value.stack && { stack: value.stack }),
      ...(value.cause !== undefined && { cause: errorFormat(value.cause) }),
    }
  }
  if (!Predicate.isObject(value)) return { type: typeof value, ...common }

  const fields = Object.fromEntries(
    Object.getOwnPropertyNames(value)
      .filter((key) => value[key] !== undefined)
      .map((key) => [key, toField(value[key])]),
  )
  return {
    ...fields,
    type: typeof fields.type === "string" ? fields.type : (constructorName(value) ?? "Object"),
    message: typeof fields.message === "string" ? fields.message : common.message,
    formatted: common.formatted,
  }
}

const toField = (value: unknown) => {
  if (typeof value === "string" || typeof value === "number" || typeof value === "boolean") return value
  return value instanceof Error ? value.message : toText(value)
}

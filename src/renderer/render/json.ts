/** Reading JSON that may be anything: stored text, pasted text, the arguments a model wrote. */

export type JsonObject = Record<string, unknown>

/** `undefined` for a text that is not JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

export function asObject(value: unknown): JsonObject | undefined {
  return typeof value === "object" && value !== null && !Array.isArray(value) ? (value as JsonObject) : undefined
}

export function parseObject(text: string): JsonObject | undefined {
  // Most tool output is plain text, and a thrown syntax error is slow.
  return /^\s*\{/.test(text) ? asObject(parseJson(text)) : undefined
}

// Reads the arguments of a tool call. Some models write the text of an object's text.
import { isRecord } from "./record.ts"

const objectIn = (text: string): unknown => {
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : undefined
  } catch {
    return undefined
  }
}

/** Throws for what is no JSON, as of a call that was cut off. */
export const readToolInput = (text: string): unknown => {
  const input: unknown = JSON.parse(text)
  return (typeof input === "string" && objectIn(input)) || input
}

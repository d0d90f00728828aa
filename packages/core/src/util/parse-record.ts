// Reads JSON from outside that should hold an object, and may hold anything.
import { isRecord } from "@zodezidez/llm/utils/record"

/** The object that a JSON text holds; nothing for any other text. */
export const parseRecord = (text: string): Record<string, unknown> | undefined => {
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : undefined
  } catch {
    return undefined
  }
}

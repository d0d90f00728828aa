// When a chat was last active.
import { textOf } from "./loose.ts"

function normalizeTimestamp(value: number) {
  if (!Number.isFinite(value) || value <= 0) return undefined
  return value < 1e10 ? value * 1000 : value
}

/** Milliseconds from seconds, milliseconds or a date in text. */
export function chatTimestamp(value: unknown): number | undefined {
  if (typeof value === "number") return normalizeTimestamp(value)
  const text = textOf(value)
  if (!text) return undefined
  if (Number.isFinite(Number(text))) return normalizeTimestamp(Number(text))
  return Date.parse(text) || undefined
}

// Reads the terminal requests. These never refuse: the handler answers false to what it cannot use.
import { trimmedInput } from "./input.ts"

export const terminalClientID = (value: unknown) => trimmedInput(value) || "default"

/** A whole number of columns or rows. */
export const terminalExtent = (value: unknown) =>
  typeof value === "number" && Number.isFinite(value) ? Math.max(1, Math.floor(value)) : undefined

// How the page reads a failure.

export type ErrorReporter = (error: unknown) => void

/** The text to show for a failure; `fallback` when it has none of its own. */
export const errorMessage = (error: unknown, fallback = "") =>
  (error instanceof Error ? error.message : String(error ?? "")) || fallback

/** The failure that a stop itself produces. */
export const isAbortError = (error: unknown) =>
  (error instanceof Error && error.name === "AbortError") || errorMessage(error).trim().toLowerCase() === "aborted"

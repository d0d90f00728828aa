// The failures that callers of the query layer see.
import { Data } from "effect"

interface Fields {
  readonly query: string
  /** The database's error, or that of a column's decoder. */
  readonly cause: unknown
}

export class QueryError extends Data.TaggedError("QueryError")<Fields & { readonly message: string }> {
  /** Parameters may be tokens or the user's text: code can read them, a log that prints the error does not. */
  declare readonly params: ReadonlyArray<unknown>

  constructor({ query, params, cause }: Fields & { readonly params: ReadonlyArray<unknown> }) {
    super({ query, cause, message: `${reason(cause)} (in: ${query})` })
    Object.defineProperty(this, "params", { enumerable: false, value: params })
  }
}

/** The innermost message says what the database objected to; those around it only say that it did. */
const reason = (error: unknown): string => {
  if (!(error instanceof Error)) return String(error)
  return error.cause === undefined ? error.message : reason(error.cause)
}

/** Fails a transaction's body on purpose, so that nothing of it is kept. */
export class RollbackError extends Data.TaggedError("RollbackError")<{ readonly message: string }> {
  constructor() {
    super({ message: "Rollback" })
  }
}

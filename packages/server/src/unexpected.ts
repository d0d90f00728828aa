// What every API does with a failure that is not the client's: the details go to the log, and the client gets a
// reference to them.
import { randomUUID } from "node:crypto"
import { Effect } from "effect"

/** Gives the fields of the answer. */
export const logUnexpected = Effect.fnUntraced(function* (line: string, details: object) {
  const ref = `err_${randomUUID().slice(0, 8)}`
  yield* Effect.logError(line, { ref, ...details })
  return { message: "Unexpected server error. Check server logs for details.", ref }
})

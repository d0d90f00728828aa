// What every API does with a request that does not match its declaration. They differ in the error that they answer.
import { Effect } from "effect"
import type { HttpApiSchemaError } from "effect/http-api/HttpApiError"

/** In UTF-16 code units. */
const REASON_LIMIT = 1024

export const truncateReason = (reason: string, ellipsis: string) => {
  const rest = reason.length - REASON_LIMIT
  return rest > 0 ? `${reason.slice(0, REASON_LIMIT)}${ellipsis} (${rest} more chars)` : reason
}

type RequestPart = Exclude<HttpApiSchemaError["kind"], "Body" | "ResponseHeaders">

export const reject =
  <E>(ellipsis: string, toError: (reason: string, kind: RequestPart) => E) =>
  ({ kind, cause }: HttpApiSchemaError): Effect.Effect<never, E> => {
    // The client is not to blame for an answer that does not match.
    if (kind === "Body" || kind === "ResponseHeaders") return Effect.die(cause)
    const reason = truncateReason(cause.message, ellipsis)
    return Effect.andThen(Effect.logWarning("schema rejection", { kind, reason }), Effect.fail(toError(reason, kind)))
  }

// Answers a request that does not match the declaration of its endpoint.
import { Effect } from "effect"
import * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import { BadRequestError } from "../errors.ts"

export class SchemaErrorMiddleware extends HttpApiMiddleware.Service<SchemaErrorMiddleware>()(
  "@zodezidez/HttpApiSchemaError",
  { error: BadRequestError },
) {}

/** In UTF-16 code units. */
const REASON_LIMIT = 1024

export const truncateReason = (reason: string) => {
  const rest = reason.length - REASON_LIMIT
  return rest > 0 ? `${reason.slice(0, REASON_LIMIT)}… (${rest} more chars)` : reason
}

export const layer = HttpApiMiddleware.layerSchemaErrorTransform(SchemaErrorMiddleware, ({ kind, cause }) => {
  // The client is not to blame for an answer that does not match.
  if (kind === "Body" || kind === "ResponseHeaders") return Effect.die(cause)
  const reason = truncateReason(cause.message)
  return Effect.andThen(
    Effect.logWarning("schema rejection", { kind, reason }),
    Effect.fail(new BadRequestError({ data: { message: reason, kind } })),
  )
})

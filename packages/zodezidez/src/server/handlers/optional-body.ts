// Reads the JSON body of a request that may come without one.

import { truncateReason } from "@zodezidez/server/schema-rejection"
import { Effect, Schema } from "effect"
import type { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as Errors from "../errors.ts"

export const optionalBody = <S extends Schema.ConstraintDecoder<unknown>>(schema: S) => {
  const decode = Schema.decodeUnknownEffect(Schema.fromJsonString(schema))
  return Effect.fnUntraced(function* (request: HttpServerRequest) {
    // A body that cannot be read becomes a defect, so callers see only the bad request below as a
    // failure.
    const text = yield* Effect.orDie(request.text)
    // A body of nothing but whitespace counts as none, so callers must expect `undefined` besides
    // a decoded value.
    if (!text.trim()) return undefined
    return yield* Effect.mapError(decode(text), ({ message }) => Errors.badRequest(truncateReason(message, "…")))
  })
}

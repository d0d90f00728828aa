// Turns a failure that nobody expected into an answer that gives away no more than a reference to the log. Expected ones
// are answered as their route declares them.
import { randomUUID } from "node:crypto"
import { NamedError } from "@zodezidez/core/util/error"
import * as ConfigError from "@zodezidez/core/v1/config/error"
import { Cause, Effect } from "effect"
import { isHttpServerError } from "effect/http/HttpServerError"
import { isRespondable } from "effect/http/HttpServerRespondable"
import * as HttpServerResponse from "effect/http/HttpServerResponse"

/** The owner of a configuration has to mend these, so the answer says what is wrong. */
const configurationErrors = [
  ConfigError.JsonError,
  ConfigError.InvalidError,
  ConfigError.FrontmatterError,
  ConfigError.DirectoryTypoError,
]
const isConfigurationError = (defect: unknown) => configurationErrors.some((kind) => kind.isInstance(defect))

/** Some defects are answers themselves, or know theirs. */
const isAnswer = (defect: unknown) =>
  HttpServerResponse.isHttpServerResponse(defect) || isHttpServerError(defect) || isRespondable(defect)

const answer = Effect.fnUntraced(function* (defect: unknown, cause: Cause.Cause<unknown>) {
  if (defect instanceof NamedError && isConfigurationError(defect)) {
    return HttpServerResponse.jsonUnsafe(defect.toObject(), { status: 400 })
  }
  const ref = `err_${randomUUID().slice(0, 8)}`
  yield* Effect.logError("failed", { ref, error: String(defect), cause: Cause.pretty(cause) })
  const message = "Unexpected server error. Check server logs for details."
  return HttpServerResponse.jsonUnsafe(new NamedError.Unknown({ message, ref }).toObject(), { status: 500 })
})

export const failures = <E, R>(handle: Effect.Effect<HttpServerResponse.HttpServerResponse, E, R>) =>
  Effect.catchCause(handle, (cause) => {
    const unexpected = cause.reasons.filter(Cause.isDieReason).find(({ defect }) => !isAnswer(defect))
    return unexpected ? answer(unexpected.defect, cause) : Effect.failCause(cause)
  })

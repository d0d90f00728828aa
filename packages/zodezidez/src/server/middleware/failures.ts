// Turns a failure that nobody expected into an answer that gives away no more than a reference to the log. Expected ones
// are answered as their route declares them.

import * as Database from "@zodezidez/core/database"
import { DatabaseFileError, isDamage, isDiskFull, reasonOf } from "@zodezidez/core/database/file-error"
import { NamedError } from "@zodezidez/core/util/error"
import { UpdateError } from "@zodezidez/core/util/file-update"
import * as ConfigError from "@zodezidez/core/v1/config/error"
import { logUnexpected } from "@zodezidez/server/unexpected"
import { Cause, Effect, Predicate } from "effect"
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

/** Whether a defect is an HTTP response, or can be turned into one. */
const isAnswer = (defect: unknown) =>
  HttpServerResponse.isHttpServerResponse(defect) || isHttpServerError(defect) || isRespondable(defect)

/** A named error has its message in its data. The rest of the data stays out of the log: an address may hold a key. */
const describe = (defect: unknown) =>
  defect instanceof NamedError && Predicate.hasProperty(defect.data, "message")
    ? `${defect.name}: ${defect.data.message}`
    : String(defect)

const answer = Effect.fnUntraced(function* (defect: unknown, cause: Cause.Cause<unknown>) {
  if (defect instanceof NamedError && isConfigurationError(defect)) {
    return HttpServerResponse.jsonUnsafe(defect.toObject(), { status: 400 })
  }
  if (isDamage(defect)) {
    const { name, data, message } = new DatabaseFileError(Database.path(), defect)
    yield* Effect.logError(message)
    return HttpServerResponse.jsonUnsafe({ name, data }, { status: 500 })
  }
  if (isDiskFull(defect)) {
    const message = reasonOf(defect)
    yield* Effect.logError(message)
    return HttpServerResponse.jsonUnsafe(new NamedError.Unknown({ message }).toObject(), { status: 500 })
  }
  if (defect instanceof UpdateError) {
    const { _tag: name, path, message } = defect
    yield* Effect.logError(message)
    return HttpServerResponse.jsonUnsafe({ name, data: { path, message } }, { status: 500 })
  }
  const fields = yield* logUnexpected("failed", { error: describe(defect), cause: Cause.pretty(cause) })
  return HttpServerResponse.jsonUnsafe(new NamedError.Unknown(fields).toObject(), { status: 500 })
})

export const failures = <E, R>(handle: Effect.Effect<HttpServerResponse.HttpServerResponse, E, R>) =>
  Effect.catchCause(handle, (cause) => {
    const unexpected = cause.reasons.filter(Cause.isDieReason).find(({ defect }) => !isAnswer(defect))
    return unexpected ? answer(unexpected.defect, cause) : Effect.failCause(cause)
  })

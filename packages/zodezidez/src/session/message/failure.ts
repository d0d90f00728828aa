// Turns whatever a model call failed with into the error that is kept on the message.
import { STATUS_CODES } from "node:http"
import { APICallError, JSONParseError, LoadAPIKeyError, TypeValidationError } from "@ai-sdk/provider"
import { NamedError } from "@zodezidez/core/util/error"
import { errorMessage } from "@zodezidez/core/util/error-format"
import * as V1 from "@zodezidez/core/v1/session"
import { LLMError } from "@zodezidez/llm/schema/errors"
import { Predicate } from "effect"
import * as ProviderError from "../../provider/error.ts"

interface Context {
  /**
   * Ends up in the error about a missing key and is handed to `parseAPICallError`.
   */
  readonly providerID: string
  /** The user has stopped the work. */
  readonly aborted?: boolean | undefined
}

/** Node's fetch hides what broke the connection behind an error of its own, and the SDK may add another. */
const systemError = (failure: unknown, codes: RegExp) => {
  // Starts with the failure itself and follows `cause` until something is no object; the outermost
  // matching code wins. For an SDK error around a `TypeError` around an error with `ECONNRESET`,
  // the third round finds it.
  for (let each = failure; Predicate.isObject(each); each = each.cause) {
    const { code, syscall } = each
    // Numeric codes are passed over, so an object with `code: 500` is left for the later steps of
    // `classify`.
    if (typeof code === "string" && codes.test(code)) return { code, syscall, message: errorMessage(each) }
  }
  return undefined
}

/**
 * Metadata values become strings: 50 turns into "50", and a missing `syscall` is kept as an empty
 * string.
 */
const retryable = (message: string, metadata: Record<string, unknown>) =>
  new V1.APIError({
    message,
    isRetryable: true,
    metadata: Object.fromEntries(Object.entries(metadata).map(([key, value]) => [key, `${value ?? ""}`])),
  })

/** The model client library has the answer that it failed with. */
const refusedAnswer = (failure: unknown) => {
  // Giving `undefined` lets `classify` go on to its next step.
  if (!(failure instanceof LLMError) || !("http" in failure.reason) || !failure.reason.http?.response) return undefined
  const { request, response, body: responseBody = "" } = failure.reason.http
  const { status: statusCode, headers: responseHeaders } = response
  // For 402 this is "Payment Required"; a status that Node has no text for falls back to the
  // reason's own message.
  const message = STATUS_CODES[statusCode] ?? failure.reason.message
  return { message, statusCode, responseHeaders, responseBody, url: request.url, isRetryable: failure.retryable }
}

/**
 * `isRetryable` stands before the spread, so it is only a default that the parsed data can
 * override.
 */
const fromParsed = ({ type, ...data }: ProviderError.ParsedError) =>
  type === "context_overflow" ? new V1.ContextOverflowError(data) : new V1.APIError({ isRetryable: false, ...data })

/** An error that is a plain text, for instance, has no form that the SDK packages know. */
const brokenEvent = (failure: unknown) => {
  // The text that couldn't be parsed is wrapped as a message, so it can be examined like an error
  // object from the stream.
  if (JSONParseError.isInstance(failure)) return { message: failure.text }
  return TypeValidationError.isInstance(failure) ? failure.value : failure
}

/**
 * The order of the checks decides the outcome, since one failure can fit several: an SDK error may
 * also have a reset connection as its cause.
 */
const classify = (failure: unknown, { providerID, aborted }: Context) => {
  if (failure instanceof Error && failure.name === "AbortError") {
    return new V1.AbortedError({ message: failure.message })
  }
  // A plain object with the right name and data passes this check too, so the error is built anew
  // to have the `toObject` that `fromError` calls.
  if (V1.OutputLengthError.isInstance(failure)) return new V1.OutputLengthError(failure.data)
  if (V1.StandstillError.isInstance(failure)) return new V1.StandstillError(failure.data)
  if (LoadAPIKeyError.isInstance(failure)) return new V1.AuthError({ providerID, message: failure.message })

  // Has to come before the check for an `APICallError`, which would otherwise take a reset
  // connection for an answer of the provider.
  const reset = systemError(failure, /^ECONNRESET$/)
  if (reset) return retryable("Connection reset by server", reset)
  const damaged = systemError(failure, /^(?:ZlibError$|Z_|ZSTD_|ERR__ERROR_FORMAT)/)
  if (damaged) {
    const { code, message } = damaged
    // Stopping the work can cut a compressed body short, so the damage is then reported as the
    // abort and not as something to retry.
    return aborted ? new V1.AbortedError({ message }) : retryable("Response decompression failed", { code, message })
  }

  if (failure instanceof ProviderError.HeaderTimeoutError) {
    return retryable(failure.message, { code: failure.name, timeoutMs: failure.ms })
  }
  if (failure instanceof ProviderError.ResponseStreamError) return retryable(failure.message, { code: failure.name })
  const refused = APICallError.isInstance(failure) ? failure : refusedAnswer(failure)
  if (refused) return fromParsed(ProviderError.parseAPICallError({ providerID, error: refused }))
  const event = brokenEvent(failure)
  // Real errors go no further: `new RangeError("Boom")` becomes an unknown error with the message
  // "Boom". Only plain values are searched for a provider's error.
  if (event instanceof Error) return new NamedError.Unknown({ message: errorMessage(event) })
  const parsed = ProviderError.parseStreamError(event)
  if (parsed) return fromParsed(parsed)
  const told = ProviderError.toldFailure(event)
  if (told) return fromParsed(ProviderError.parseAPICallError({ providerID, error: told }))
  // Uses `failure`, not the unwrapped `event`, so a validation error keeps its own message.
  return new NamedError.Unknown({ message: failure instanceof Error ? errorMessage(failure) : toJson(failure) })
}

const toJson = (value: unknown) => {
  try {
    // `JSON.stringify` gives `undefined` for `undefined` or a function, hence the `String` behind
    // it. A string keeps its quotes: `"plain"`.
    return JSON.stringify(value) ?? String(value)
  } catch {
    // Reached for circular objects and for bigints, which can't be written as JSON.
    return errorMessage(value)
  }
}

export const fromError = (failure: unknown, context: Context): V1.AssistantError =>
  classify(failure, context).toObject()

// How a model call fails: one error, whose reason says what went wrong and whether another try may help.
import { JsonMap, optional } from "@zodezidez/schema/base"
import { ProviderMetadata } from "@zodezidez/schema/llm"
import { Schema } from "effect"
import { ModelID, ProviderID, RouteID } from "./ids.ts"

const Strings = Schema.Record(Schema.String, Schema.String)

/** "context-overflow": the prompt doesn't fit the model's context window; a shorter conversation does. */
export const ProviderFailureClassification = Schema.Literals(["context-overflow"])
export type ProviderFailureClassification = typeof ProviderFailureClassification.Type

/**
 * Stores what it is given and redacts nothing itself, so the URL and headers must be redacted
 * before they get here.
 */
export class HttpRequestDetails extends Schema.Class<HttpRequestDetails>("LLM.HttpRequestDetails")({
  method: Schema.String,
  url: Schema.String,
  headers: Strings,
}) {}

export class HttpResponseDetails extends Schema.Class<HttpResponseDetails>("LLM.HttpResponseDetails")({
  status: Schema.Number,
  headers: Strings,
}) {}

/** The maps go from the name of a limit to the value of its header. */
export class HttpRateLimitDetails extends Schema.Class<HttpRateLimitDetails>("LLM.HttpRateLimitDetails")({
  retryAfterMs: optional(Schema.Number),
  limit: optional(Strings),
  remaining: optional(Strings),
  reset: optional(Strings),
}) {}

/** The exchange that failed, without its secrets. */
export class HttpContext extends Schema.Class<HttpContext>("LLM.HttpContext")({
  request: HttpRequestDetails,
  response: optional(HttpResponseDetails),
  body: optional(Schema.String),
  bodyTruncated: optional(Schema.Boolean),
  requestId: optional(Schema.String),
  rateLimit: optional(HttpRateLimitDetails),
}) {}

/**
 * Spread into the reasons that can stem from a provider's answer. Both fields are optional, so a
 * reason can also be made without an HTTP exchange.
 */
const exchange = { providerMetadata: optional(ProviderMetadata), http: optional(HttpContext) }

/**
 * `classification` sets apart a case that callers can act on: with "context-overflow" a shorter
 * conversation may succeed, though the same request won't.
 */
export class InvalidRequest extends Schema.TaggedClass<InvalidRequest>("LLM.Error.InvalidRequest")("InvalidRequest", {
  message: Schema.String,
  parameter: optional(Schema.String),
  classification: optional(ProviderFailureClassification),
  ...exchange,
}) {
  /**
   * A plain class field, not part of the schema: it is fixed for each reason, can't be passed in,
   * and isn't encoded.
   */
  readonly retryable = false
}

export class NoRoute extends Schema.TaggedClass<NoRoute>("LLM.Error.NoRoute")("NoRoute", {
  route: RouteID,
  provider: ProviderID,
  model: ModelID,
}) {
  readonly retryable = false
  /**
   * Computed from the ids, since this reason has no message field and `LLMError` reads one from
   * every reason.
   */
  get message() {
    return `No LLM route for ${this.provider}/${this.model} using ${this.route}`
  }
}

/**
 * `kind` tells a missing credential from one that was refused. No kind is retried, because the
 * same credentials would be sent again.
 */
export class Authentication extends Schema.TaggedClass<Authentication>("LLM.Error.Authentication")("Authentication", {
  message: Schema.String,
  kind: Schema.Literals(["missing", "invalid", "expired", "insufficient-permissions", "unknown"]),
  ...exchange,
}) {
  readonly retryable = false
}

/**
 * `retryAfterMs` sets the executor's wait before the next try, up to its maximum: 3000 waits 3
 * seconds, 30000 only 10.
 */
export class RateLimit extends Schema.TaggedClass<RateLimit>("LLM.Error.RateLimit")("RateLimit", {
  message: Schema.String,
  retryAfterMs: optional(Schema.Number),
  rateLimit: optional(HttpRateLimitDetails),
  ...exchange,
}) {
  /**
   * The executor tries again at most twice, so a lasting limit surfaces after three requests.
   */
  readonly retryable = true
}

/**
 * Kept apart from `RateLimit` because of `retryable`: waiting a few seconds doesn't bring back a
 * used-up quota.
 */
export class QuotaExceeded extends Schema.TaggedClass<QuotaExceeded>("LLM.Error.QuotaExceeded")("QuotaExceeded", {
  message: Schema.String,
  ...exchange,
}) {
  readonly retryable = false
}

export class ContentPolicy extends Schema.TaggedClass<ContentPolicy>("LLM.Error.ContentPolicy")("ContentPolicy", {
  message: Schema.String,
  ...exchange,
}) {
  readonly retryable = false
}

/**
 * Besides `RateLimit` the only reason that is retried. Without `retryAfterMs` the waits are random
 * around 500 and then 1000 ms, between 400 and 600 and between 800 and 1200.
 */
export class ProviderInternal extends Schema.TaggedClass<ProviderInternal>("LLM.Error.ProviderInternal")(
  "ProviderInternal",
  {
    message: Schema.String,
    status: Schema.Number,
    retryAfterMs: optional(Schema.Number),
    ...exchange,
  },
) {
  readonly retryable = true
}

/**
 * Covers timeouts and broken connections, for HTTP and WebSocket alike. The executor gives it back
 * after the first try.
 */
export class Transport extends Schema.TaggedClass<Transport>("LLM.Error.Transport")("Transport", {
  message: Schema.String,
  kind: optional(Schema.String),
  url: optional(Schema.String),
  http: optional(HttpContext),
}) {
  readonly retryable = false
}

/**
 * `raw` can hold the piece of output that couldn't be read. It has no HTTP context, since the
 * fault lies in the content of an answer.
 */
export class InvalidProviderOutput extends Schema.TaggedClass<InvalidProviderOutput>("LLM.Error.InvalidProviderOutput")(
  "InvalidProviderOutput",
  {
    message: Schema.String,
    route: optional(Schema.String),
    raw: optional(Schema.String),
    providerMetadata: optional(ProviderMetadata),
  },
) {
  readonly retryable = false
}

/** The message for an answer that has ended without saying why. */
export const UNFINISHED = "Provider stream ended without a terminal finish event"

export class UnknownProvider extends Schema.TaggedClass<UnknownProvider>("LLM.Error.UnknownProvider")(
  "UnknownProvider",
  {
    message: Schema.String,
    status: optional(Schema.Number),
    ...exchange,
  },
) {
  readonly retryable = false
}

/**
 * The members are told apart by their `_tag`. A new one needs a `message` and a `retryable`,
 * because `LLMError` reads both without a check.
 */
export const LLMErrorReason = Schema.Union([
  InvalidRequest,
  NoRoute,
  Authentication,
  RateLimit,
  QuotaExceeded,
  ContentPolicy,
  ProviderInternal,
  Transport,
  InvalidProviderOutput,
  UnknownProvider,
])
export type LLMErrorReason = typeof LLMErrorReason.Type

/**
 * The single error type of a model call. Its getters pass on what the reason says, so callers can
 * decide about another try without looking at the kind of reason.
 */
export class LLMError extends Schema.TaggedError<LLMError>()("LLM.Error", {
  /** The component that failed, and the operation of it. */
  module: Schema.String,
  method: Schema.String,
  reason: LLMErrorReason,
}) {
  /**
   * Gives, for instance, "RequestExecutor.execute: HTTP transport failed".
   */
  override get message() {
    return `${this.module}.${this.method}: ${this.reason.message}`
  }
  /**
   * Exposes the reason as the standard `cause`, so tools that print error chains show it too.
   */
  override get cause() {
    return this.reason
  }
  get retryable() {
    return this.reason.retryable
  }
  get retryAfterMs() {
    // Only some reasons declare this field, hence the test with `in`. Undefined means that no wait
    // was named, and the executor falls back on its own delay.
    return "retryAfterMs" in this.reason ? this.reason.retryAfterMs : undefined
  }
}

/** How a tool reports a failure it expects: the model is told, and the call goes on. */
export class ToolFailure extends Schema.TaggedError<ToolFailure>()("LLM.ToolFailure", {
  message: Schema.String,
  error: optional(Schema.Defect()),
  metadata: optional(JsonMap),
}) {}

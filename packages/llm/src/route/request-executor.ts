// Sends the requests to model providers: retries what may pass, and turns every failure into an `LLMError` that says
// what went wrong and holds no secret.
import { Cause, Clock, Context, Effect, Layer, Option, Random, Stream } from "effect"
import {
  FetchHttpClient,
  Headers,
  HttpClient,
  HttpClientError,
  HttpClientRequest,
  type HttpClientResponse,
  UrlParams,
} from "effect/http"
import {
  HttpContext,
  HttpRequestDetails,
  HttpResponseDetails,
  LLMError,
  type LLMErrorReason,
  Transport,
} from "../schema/errors.ts"
import * as HttpFailure from "./http-failure.ts"
import * as Redaction from "./redaction.ts"

export interface Interface {
  /** Gives the answer with its body unread; only a status below 400 is one. */
  readonly execute: (
    request: HttpClientRequest.HttpClientRequest,
  ) => Effect.Effect<HttpClientResponse.HttpClientResponse, LLMError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/LLM/RequestExecutor") {}

const MAX_RETRIES = 2
const BASE_DELAY_MS = 500
const MAX_DELAY_MS = 10_000

/** Bytes of an error body that are read, and characters of it that are kept. */
const READ_LIMIT = 1024 * 1024
const BODY_LIMIT = 16_384

const failure = (reason: LLMErrorReason) => new LLMError({ module: "RequestExecutor", method: "execute", reason })

const transportFailure = (error: unknown, request: HttpRequestDetails): Transport => {
  if (Cause.isTimeoutError(error)) return new Transport({ message: error.message, kind: "Timeout" })
  if (!HttpClientError.isHttpClientError(error)) return new Transport({ message: "HTTP transport failed" })
  const { _tag: kind, description } = error.reason
  const message =
    kind === "TransportError" ? (description ?? "HTTP transport failed") : `HTTP transport failed: ${kind}`
  return new Transport({ message, kind, url: request.url, http: new HttpContext({ request }) })
}

/**
 * A server that was halted for longer than it keeps idle connections closes them with the next request unread. Over plain
 * HTTP, mostly on this machine, a new connection costs next to nothing, so none is left over for another request.
 */
const keepingNoConnection = (request: HttpClientRequest.HttpClientRequest, url: URL | undefined) =>
  url?.protocol === "http:" ? HttpClientRequest.setHeader(request, "connection", "close") : request

const readBody = (response: HttpClientResponse.HttpClientResponse) =>
  Effect.suspend(() => {
    let size = 0
    return response.stream.pipe(
      Stream.takeUntil((bytes) => {
        size += bytes.length
        return size >= READ_LIMIT
      }),
      Stream.runCollect,
      Effect.map((chunks) => Buffer.concat(chunks).toString("utf8", 0, READ_LIMIT)),
      Effect.option,
      Effect.map(Option.getOrUndefined),
    )
  })

const exchange = Effect.fnUntraced(function* (
  client: HttpClient.HttpClient,
  request: HttpClientRequest.HttpClientRequest,
) {
  const hidden = [...(yield* Headers.CurrentRedactedNames), Redaction.sensitiveHeader]
  const hiddenQuery = [...(yield* UrlParams.CurrentRedactedNames), Redaction.sensitiveQuery]
  const url = Option.getOrUndefined(HttpClientRequest.toUrl(request))
  const details = new HttpRequestDetails({
    method: request.method,
    url: Redaction.redactUrl(url),
    headers: Redaction.redactHeaders(request.headers, hidden),
  })

  const response = yield* client.execute(keepingNoConnection(request, url)).pipe(
    // The client writes headers and URLs into its traces.
    Effect.provideService(Headers.CurrentRedactedNames, hidden),
    Effect.provideService(UrlParams.CurrentRedactedNames, hiddenQuery),
    Effect.mapError((error) => failure(transportFailure(error, details))),
  )
  if (response.status < 400) return response

  const text = yield* readBody(response)
  const body =
    text === undefined ? undefined : Redaction.redactBody(text, Redaction.secretsOf(url, request.headers, hidden))
  const retryAfterMs = HttpFailure.retryAfter(response.headers, yield* Clock.currentTimeMillis)
  const http = new HttpContext({
    request: details,
    response: new HttpResponseDetails({
      status: response.status,
      headers: Redaction.redactHeaders(response.headers, hidden),
    }),
    body: body?.slice(0, BODY_LIMIT).toWellFormed(),
    bodyTruncated: body !== undefined && body.length > BODY_LIMIT ? true : undefined,
    requestId: HttpFailure.requestId(response.headers),
    rateLimit: HttpFailure.rateLimit(response.headers, retryAfterMs),
  })
  return yield* failure(HttpFailure.classify(response.status, http))
})

const retryDelay = (error: LLMError, retry: number) => {
  if (error.retryAfterMs !== undefined) return Effect.succeed(Math.min(error.retryAfterMs, MAX_DELAY_MS))
  const delay = BASE_DELAY_MS * 2 ** retry
  return Effect.map(Random.nextBetween(delay * 0.8, delay * 1.2), (ms) => Math.min(Math.round(ms), MAX_DELAY_MS))
}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const client = yield* HttpClient.HttpClient
    const attempt = (
      request: HttpClientRequest.HttpClientRequest,
      retry: number,
    ): Effect.Effect<HttpClientResponse.HttpClientResponse, LLMError> =>
      exchange(client, request).pipe(
        Effect.catch((error) =>
          error.retryable && retry < MAX_RETRIES
            ? retryDelay(error, retry).pipe(Effect.flatMap(Effect.sleep), Effect.andThen(attempt(request, retry + 1)))
            : Effect.fail(error),
        ),
      )
    return Service.of({ execute: (request) => attempt(request, 0) })
  }),
)

/** For use without a client of one's own. */
export const defaultLayer = layer.pipe(Layer.provide(FetchHttpClient.layer))

// What sends a protocol's body and yields the frames of the answer, and the parts that a request has on any transport.
import { Effect, type Stream } from "effect"
import { Headers } from "effect/http"
import { invalidRequest } from "../../protocols/shared.ts"
import type { LLMError } from "../../schema/errors.ts"
import { mergeJsonRecords } from "../../schema/merge.ts"
import type { LLMRequest } from "../../schema/request.ts"
import { isRecord } from "../../utils/record.ts"
import * as RouteAuth from "../auth.ts"
import * as Endpoint from "../endpoint.ts"
import type * as RequestExecutor from "../request-executor.ts"
import type * as WebSocketExecutor from "./websocket-executor.ts"

/**
 * The lowest layer of headers, worked out for each request. A header of the same name in the
 * request's own HTTP options replaces it.
 */
export type FixedHeaders = (input: { readonly request: LLMRequest }) => Readonly<Record<string, string>>

/**
 * `body` is the protocol's body before the request's overlay. `endpoint` and `auth` come from the
 * route.
 */
export interface PrepareInput {
  readonly body: unknown
  readonly request: LLMRequest
  readonly endpoint: Endpoint.Endpoint
  readonly auth: RouteAuth.Auth
  readonly headers?: FixedHeaders | undefined
}

/**
 * Handed to `frames`, not to `prepare`. `webSocket` may be absent, and then the WebSocket
 * transport fails its stream while HTTP works as usual.
 */
export interface Runtime {
  readonly http: RequestExecutor.Interface
  readonly webSocket?: WebSocketExecutor.Interface | undefined
}

/**
 * A call goes through `prepare`, which builds everything to send, and then `frames`, which sends
 * it and reads the answer. The type parameters default to `any` so that a route can hold any
 * transport.
 */
export interface Transport<Prepared = any, Settings = any> {
  readonly id: string
  readonly with: (patch: Partial<Settings>) => Transport<Prepared, Settings>
  readonly prepare: (input: PrepareInput) => Effect.Effect<Prepared, LLMError>
  readonly frames: (prepared: Prepared, request: LLMRequest, runtime: Runtime) => Stream.Stream<unknown, LLMError>
}

/** How failures name the way that a request took. */
export const routeLabel = ({ model }: LLMRequest) => `${model.provider}/${model.route.id}`

/** The fields that protocols own. */
export const PROTOCOL_BODY_OVERLAY_DENYLIST: ReadonlySet<string> = new Set([
  ...["content", "contents", "frequencyPenalty", "frequency_penalty", "generationConfig", "inferenceConfig", "input"],
  ...["maxTokens", "max_tokens", "messages", "model", "presencePenalty", "presence_penalty", "responseFormat"],
  ...["response_format", "seed", "stop", "stopSequences", "stop_sequences", "stream", "streamOptions"],
  ...["stream_options", "system", "systemInstruction", "system_instruction", "temperature", "thinking", "toolChoice"],
  ...["toolConfig", "tool_choice", "tool_config", "tools", "topK", "topP", "top_k", "top_p"],
])

/**
 * Lays the request's extra body fields over the protocol's body, or gives that body back untouched
 * when there are none.
 */
const overlaid = ({ body, request }: PrepareInput): Effect.Effect<unknown, LLMError> => {
  const overlay = request.http?.body
  if (!overlay) return Effect.succeed(body)
  // Only top-level keys are compared. An overlay `{temperature: 1}` is refused, while `{extra:
  // {temperature: 1}}` goes through.
  const owned = Object.keys(overlay).filter((key) => PROTOCOL_BODY_OVERLAY_DENYLIST.has(key))
  if (owned.length > 0) {
    return Effect.fail(invalidRequest(`http.body cannot overlay protocol-owned field(s): ${owned.join(", ")}`))
  }
  if (!isRecord(body)) return Effect.fail(invalidRequest("http.body can only overlay JSON object request bodies"))
  return Effect.succeed(mergeJsonRecords(body, overlay) ?? {})
}

/**
 * Builds the URL, body and headers for both transports. The order matters: the overlay is applied
 * before the body becomes text, and credentials come last, because they are given the final URL,
 * text and headers. A change made afterwards would no longer match a signature computed over them.
 */
export const jsonRequestParts = Effect.fnUntraced(function* (input: PrepareInput) {
  const { request } = input
  const url = Endpoint.render(Endpoint.merge(input.endpoint, { query: request.http?.query }), input).href
  const jsonBody = yield* overlaid(input)
  const bodyText = JSON.stringify(jsonBody)
  // Header names are lower-cased on the way in, so a request's `X-Trace` replaces a fixed
  // `x-trace` instead of standing beside it.
  const given = Headers.setAll(Headers.fromInput(input.headers?.({ request })), request.http?.headers ?? {})
  const headers = yield* RouteAuth.toEffect(input.auth)({
    request,
    method: "POST",
    url,
    body: bodyText,
    headers: given,
  })
  // HTTP sends `bodyText` as it is; the WebSocket transport makes its message from `jsonBody`.
  return { url, jsonBody, bodyText, headers }
})

// One call of the client: the request is compiled along its model's route, and then described, streamed or folded
// into a response.
import { Effect, Stream } from "effect"
import { applyCachePolicy } from "../cache-policy.ts"
import { eventError, validateWith } from "../protocols/shared.ts"
import { UNFINISHED } from "../schema/errors.ts"
import { mergeGenerationOptions, mergeHttpOptions, mergeProviderOptions } from "../schema/merge.ts"
import { GenerationOptions } from "../schema/options.ts"
import { LLMRequest, PreparedRequest } from "../schema/request.ts"
import { LLMResponse } from "../schema/response.ts"
import { Route } from "./route.ts"
import { type Runtime, routeLabel } from "./transport/transport.ts"

const resolveRequestOptions = (request: LLMRequest) => {
  // Ordered from weakest to strongest: the route's defaults, the model's, then the request's own
  // options. A layer may be absent.
  const layers = [request.model.route.defaults, request.model.defaults, request]
  return LLMRequest.update(request, {
    generation: mergeGenerationOptions(...layers.map((layer) => layer?.generation)) ?? new GenerationOptions({}),
    providerOptions: mergeProviderOptions(...layers.map((layer) => layer?.providerOptions)),
    http: mergeHttpOptions(...layers.map((layer) => layer?.http)),
  })
}

/**
 * Shared by `prepare` and `stream`, so a described request takes the same path as a sent one.
 * Options are merged before the cache policy is applied, and the body is checked against the
 * route's schema before the transport is prepared; a failure at either step ends the call there.
 */
const compile = Effect.fn("LLM.compile")(function* (input: LLMRequest) {
  const request = applyCachePolicy(resolveRequestOptions(input))
  const route = Route.of(request.model)
  const body: unknown = yield* Effect.flatMap(route.body.from(request), validateWith(route.body.schema))
  return { request, route, body, prepared: yield* route.prepareTransport(body, request) }
})

/**
 * Compiles fully but streams nothing, and drops the prepared transport. A request without an ID is
 * described under the ID "request".
 */
export const prepare = Effect.fn("LLMClient.prepare")(function* (input: LLMRequest) {
  const { request, route, body } = yield* compile(input)
  return new PreparedRequest({
    id: request.id ?? "request",
    route: route.id,
    protocol: route.protocol,
    model: request.model,
    body,
    metadata: { transport: route.transport.id },
  })
})

/**
 * Compiling is part of the stream: it happens when the stream is run, again on each run, and its
 * failures arrive as failures of the stream.
 */
export const stream = (input: LLMRequest, runtime: Runtime) =>
  Stream.unwrap(
    Effect.map(compile(input), ({ route, prepared, request }) => route.streamPrepared(prepared, request, runtime)),
  )

/** The failure of a call whose answer has ended without saying why. */
export const unfinished = (request: LLMRequest) => eventError(routeLabel(request), UNFINISHED)

export const generate = Effect.fn("LLM.generate")(function* (request: LLMRequest, runtime: Runtime) {
  // Folds the events into one state. If the stream ends before that state makes a complete
  // response, `complete` gives nothing and the call fails as unfinished instead of returning a
  // partial answer.
  const state = yield* Stream.runFold(stream(request, runtime), LLMResponse.empty, LLMResponse.reduce)
  return LLMResponse.complete(state) ?? (yield* unfinished(request))
})

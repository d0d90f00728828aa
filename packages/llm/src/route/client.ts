// The service through which models are called. It keeps nothing between calls.
import { Context, Effect, Layer, Option, Stream } from "effect"
import type { LLMError } from "../schema/errors.ts"
import type { LLMEvent } from "../schema/events.ts"
import type { LLMRequest, PreparedRequest } from "../schema/request.ts"
import type { LLMResponse } from "../schema/response.ts"
import * as RequestExecutor from "./request-executor.ts"
import * as WebSocketExecutor from "./transport/websocket-executor.ts"

export { UNFINISHED } from "../schema/errors.ts"

export interface Interface {
  /** What would be sent. Missing credentials and a forbidden overlay fail here too. */
  readonly prepare: (request: LLMRequest) => Effect.Effect<PreparedRequest, LLMError>
  /** Simply ends when the provider's answer ends without a finish. */
  readonly stream: (request: LLMRequest) => Stream.Stream<LLMEvent, LLMError>
  readonly generate: (request: LLMRequest) => Effect.Effect<LLMResponse, LLMError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/LLMClient") {}

/** The first call loads it, so that a program that has the service starts without paying for it. */
const call = Effect.promise(() => import("./call.ts"))

export const prepare: Interface["prepare"] = (request) => Effect.flatMap(call, ({ prepare }) => prepare(request))

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const runtime = {
      http: yield* RequestExecutor.Service,
      webSocket: Option.getOrUndefined(yield* Effect.serviceOption(WebSocketExecutor.Service)),
    }
    return Service.of({
      prepare,
      stream: (request) => Stream.unwrap(Effect.map(call, ({ stream }) => stream(request, runtime))),
      generate: (request) => Effect.flatMap(call, ({ generate }) => generate(request, runtime)),
    })
  }),
)

export const stream = (request: LLMRequest) => Stream.unwrap(Service.useSync((client) => client.stream(request)))
export const generate = (request: LLMRequest) => Service.use((client) => client.generate(request))

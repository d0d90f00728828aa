// A provider for tests: a loopback server that answers with scripted bytes, and the client that calls it.
import { once } from "node:events"
import { createServer, type IncomingHttpHeaders, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { Effect, Layer, Stream } from "effect"
import { FetchHttpClient } from "effect/http"
import * as LLM from "../llm.ts"
import * as LLMClient from "../route/client.ts"
import * as RequestExecutor from "../route/request-executor.ts"
import type { Route } from "../route/route.ts"
import * as WebSocketExecutor from "../route/transport/websocket-executor.ts"
import type { LLMError } from "../schema/errors.ts"
import type { LLMEvent } from "../schema/events.ts"
import type { LLMRequest } from "../schema/request.ts"

export interface Received {
  readonly url: string
  readonly headers: IncomingHttpHeaders
  readonly body: string
}

type Answer = string | Uint8Array | ((response: ServerResponse) => unknown)

export const startProvider = async () => {
  let answer: Answer = ""
  let received: Array<Received> = []
  const server = createServer(async (request, response) => {
    const body = Buffer.concat(await request.toArray()).toString()
    received.push({ url: request.url ?? "", headers: request.headers, body })
    if (typeof answer === "function") answer(response)
    else response.end(answer)
  })
  await once(server.listen(0, "127.0.0.1"), "listening")
  return {
    server,
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** Gives the list that the requests from now on are added to. */
    answer: (next: Answer): ReadonlyArray<Received> => {
      answer = next
      received = []
      return received
    },
    stop: () => {
      server.closeAllConnections()
      server.close()
    },
  }
}

export const sse = (...events: ReadonlyArray<object | string>) =>
  events.map((event) => `data: ${typeof event === "string" ? event : JSON.stringify(event)}\n\n`).join("")

/** Hands on the body of each answer one byte at a time, however the network had packed it. */
export const bytewiseFetch: typeof fetch = async (input, init) => {
  const response = await fetch(input, init)
  const split = new TransformStream<Uint8Array, Uint8Array>({
    transform: (chunk, output) => {
      for (const byte of chunk) output.enqueue(Uint8Array.of(byte))
    },
  })
  return new Response(response.body?.pipeThrough(split), response)
}

const client = Layer.provide(LLMClient.layer, [RequestExecutor.defaultLayer, WebSocketExecutor.layer])

export const run = <A, E>(effect: Effect.Effect<A, E, LLMClient.Service>, send = fetch) =>
  effect.pipe(Effect.provideService(FetchHttpClient.Fetch, send), Effect.provide(client), Effect.runPromise)

/** All that a call streams, and the failure that ended it. */
export const collect = async (request: LLMRequest) => {
  const events: Array<LLMEvent> = []
  const reading = Stream.runForEach(LLM.stream(request), (event) => Effect.sync(() => events.push(event)))
  const error: LLMError | undefined = await run(
    Effect.match(reading, { onSuccess: () => undefined, onFailure: (error) => error }),
  )
  return { events, error, types: events.map((event) => event.type).join(" ") }
}

export type Input = Partial<LLM.RequestInput>

export const requestOn = (route: Route, baseURL: string, input: Input = { prompt: "Hi" }, id = "m") =>
  LLM.request({ model: route.with({ endpoint: { baseURL } }).model({ id, provider: "p" }), ...input })

/** The body that a route would send, or the reason why it wouldn't. */
export const lowered = (route: Route, input: Input, id?: string): Promise<any> =>
  LLMClient.prepare(requestOn(route, "http://127.0.0.1", { cache: "none", ...input }, id)).pipe(
    Effect.match({ onSuccess: ({ body }) => body, onFailure: ({ reason }) => reason.message }),
    Effect.runPromise,
  )

// How the control plane reaches the server of a remote workspace.
import { errorMessage } from "@zodezidez/core/util/error-format"
import { fetch } from "@zodezidez/core/util/fetch"
import type { WorkspaceTarget } from "@zodezidez-ai/plugin"
import { Effect } from "effect"
import { type AnyEvent, makeParser } from "effect/encoding/Sse"
import { SyncHttpError, TransportError } from "./errors.ts"

export type Target = WorkspaceTarget
export type RemoteTarget = Extract<Target, { type: "remote" }>

/** How long a new workspace may take to connect, and how long others wait for its events, in milliseconds. */
export const TIMEOUT = 5000

/** The address of a route on a server, whose own address may end in a path. */
export const route = (server: string | URL, path: string) => {
  const url = new URL(server)
  url.pathname = url.pathname.replace(/\/$/, "") + path
  url.search = ""
  url.hash = ""
  return url
}

/** A server that is there sends a heartbeat every ten seconds. */
export const unlessSilent = <A, E, R>(wait: Effect.Effect<A, E, R>) =>
  Effect.timeoutOrElse(wait, {
    duration: "30 seconds",
    orElse: () => Effect.fail(new TransportError({ message: "The workspace server has been silent for 30 seconds" })),
  })

/** The platform says only "fetch failed", and names the reason as the cause. */
export const transportError = (error: unknown) => {
  const reason = errorMessage(error instanceof Error && error.cause ? error.cause : error)
  return new TransportError({ message: `The request to the workspace server failed: ${reason}` })
}

const attempt = <A>(run: () => Promise<A>) => Effect.tryPromise({ try: run, catch: transportError })

/** A POST with a body, else a GET. The request ends with the scope. */
const send = Effect.fnUntraced(function* (target: RemoteTarget, path: string, body?: object, accept = "*/*") {
  const signal = yield* Effect.abortSignal
  return yield* attempt(async () => {
    const headers = new Headers(target.headers)
    headers.set("accept", accept)
    if (body) headers.set("content-type", "application/json")
    const sent = body && { method: "POST", body: JSON.stringify(body) }
    // A redirect would take the target's credentials elsewhere.
    return fetch(route(target.url, path), { ...sent, headers, signal, redirect: "manual" })
  })
})

/** Hands the text of an answer on as it arrives. */
const read = Effect.fnUntraced(function* <E>({ body }: Response, use: (text: string) => Effect.Effect<void, E>) {
  if (!body) return
  const reader = body.getReader()
  const decoder = new TextDecoder()
  for (;;) {
    const { done, value } = yield* unlessSilent(attempt(() => reader.read()))
    yield* use(decoder.decode(value, { stream: !done }))
    if (done) return
  }
})

export interface Answer {
  readonly ok: boolean
  readonly status: number
  readonly body: string
}

const collect = Effect.fnUntraced(function* (response: Response) {
  const pieces: Array<string> = []
  yield* read(response, (text) => Effect.sync(() => void pieces.push(text)))
  return { ok: response.ok, status: response.status, body: pieces.join("") } satisfies Answer
})

/** For work that takes its time before the answer begins. */
export const request = (target: RemoteTarget, path: string, body?: object) =>
  Effect.scoped(Effect.flatMap(send(target, path, body), collect))

/** For answers that begin at once. */
export const quickRequest = (target: RemoteTarget, path: string, body?: object) =>
  Effect.scoped(Effect.flatMap(unlessSilent(send(target, path, body)), collect))

/** The server's events wait in the connection until `parseSSE` reads them. */
export const connectSSE = Effect.fn("Workspace.connectSSE")(function* (target: RemoteTarget) {
  const response = yield* unlessSilent(send(target, "/global/event", undefined, "text/event-stream"))
  if (response.ok) return response
  const { status } = response
  return yield* new SyncHttpError({ message: `Workspace sync HTTP failure: ${status}`, status })
})

/** Hands on the data of each event, one at a time, until the stream ends. */
export const parseSSE = Effect.fn("Workspace.parseSSE")(function* <E>(
  response: Response,
  handle: (data: string) => Effect.Effect<void, E>,
) {
  const received: Array<AnyEvent> = []
  const parser = makeParser((event) => received.push(event), { maxEventSize: Number.POSITIVE_INFINITY })
  const feed = Effect.fnUntraced(function* (text: string) {
    parser.feed(text)
    for (const event of received.splice(0)) if (event._tag === "Event") yield* handle(event.data)
  })
  yield* read(response, feed)
  // The last event may lack its empty line.
  yield* feed("\n\n")
})

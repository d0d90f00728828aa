// Opens WebSocket connections with headers of the caller's, and reads each as a stream of messages.
import { Cause, Context, Effect, Layer, Queue, Stream } from "effect"
import type { Headers } from "effect/http"
import type { CloseEvent, ErrorEvent, MessageEvent, WebSocket } from "ws"
import { LLMError, Transport } from "../../schema/errors.ts"
import { redactUrl } from "../redaction.ts"

type Message = string | Uint8Array

/**
 * `messages` ends when the socket closes normally and fails on any other close or on a socket
 * error. The one who opened the connection must run `close`.
 */
export interface Connection {
  readonly sendText: (text: string) => Effect.Effect<void, LLMError>
  readonly messages: Stream.Stream<Message, LLMError>
  readonly close: Effect.Effect<void>
}

export interface Interface {
  readonly open: (input: {
    readonly url: string
    readonly headers: Headers.Headers
  }) => Effect.Effect<Connection, LLMError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/LLM/WebSocketExecutor") {}

/**
 * The URL is redacted before it enters the error. One that can't be parsed gives null, which is
 * passed on as undefined.
 */
export const failure = (url: string, method: string, kind: string, message: string) => {
  const reason = new Transport({ message, url: redactUrl(URL.parse(url) ?? undefined), kind })
  return new LLMError({ module: "WebSocketExecutor", method, reason })
}

/**
 * An empty error message counts as none and gives way to the fallback.
 */
export const messageOf = (error: unknown, fallback: string) => (error instanceof Error && error.message) || fallback

/**
 * Each message is decoded as a whole, with no bytes carried over to the next, so one decoder can
 * serve a whole connection.
 */
export const messageText = (message: Message, decoder: TextDecoder) =>
  typeof message === "string" ? message : decoder.decode(message)
type TextDecoder = InstanceType<typeof globalThis.TextDecoder>

const payloadOf = (data: unknown): Message | undefined => {
  if (typeof data === "string") return data
  if (data instanceof ArrayBuffer) return new Uint8Array(data)
  // A view may cover just part of its buffer, as Node's small Buffers do, so offset and length
  // must be kept. Five bytes at offset 16 of an 8192-byte pool give those five, not the pool.
  // Other kinds of data, such as a list of fragments, give undefined.
  return ArrayBuffer.isView(data) ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength) : undefined
}

/** Listens from the start, because a message may come in the same packet as the handshake's answer. */
export const fromWebSocket = Effect.fnUntraced(function* (socket: WebSocket, { url }: { readonly url: string }) {
  // The states are numbered in order: connecting 0, open 1, closing 2, closed 3. So this is true
  // from 2 on.
  const ended = () => socket.readyState >= socket.CLOSING
  const notOpened = (message: string) => Effect.fail(failure(url, "open", "open", message))
  // A socket that has closed already fires no further event, and the wait for opening below would
  // never finish.
  if (ended()) return yield* notOpened(`WebSocket closed before opening (state ${socket.readyState})`)

  // Unbounded: a listener can't wait for room, and a dropped message would be a hole in the answer.
  const queue = yield* Queue.unbounded<Message, LLMError | Cause.Done>()
  // The first failure or end settles the queue, and later ones have no effect. When an error event
  // is followed by a close with code 1006, the reader therefore gets the error's message.
  const fail = (kind: string, message: string) =>
    Queue.failCauseUnsafe(queue, Cause.fail(failure(url, "message", kind, message)))
  const onMessage = ({ data }: MessageEvent) => {
    const payload = payloadOf(data)
    if (payload === undefined) fail("message", "Unsupported WebSocket message payload")
    else Queue.offerUnsafe(queue, payload)
  }
  const onClose = ({ code }: CloseEvent) => {
    // 1000 is a normal closure and 1005 means that the close frame had no code; both end the
    // stream. Any other, such as 1006 for a lost connection, fails it.
    if (code === 1000 || code === 1005) Queue.endUnsafe(queue)
    else fail("close", `WebSocket closed with code ${code}`)
  }
  const reason = (event: ErrorEvent) => event.message || event.type
  socket.addEventListener("message", onMessage)
  socket.addEventListener("close", onClose)
  // Never removed: a socket may still report an error after it was closed, and without a listener that ends the process.
  socket.addEventListener("error", (event) => fail("message", `WebSocket error: ${reason(event)}`))

  // The listeners go first, so the close event that this causes can't reach the queue. Shutting
  // down the queue releases a reader that is still waiting.
  const close = Effect.suspend(() => {
    socket.removeEventListener("message", onMessage)
    socket.removeEventListener("close", onClose)
    // During the handshake this aborts the connection, which `ws` reports as an error event; the
    // lasting error listener takes it.
    if (!ended()) socket.close(1000)
    return Effect.asVoid(Queue.shutdown(queue))
  })

  // Waits for the handshake. The first `resume` counts, so these listeners do no harm when they
  // fire later. Failure and interruption both run `close`, so no half-open socket is left behind.
  yield* Effect.callback<void, LLMError>((resume) => {
    // A socket that is open already won't fire "open" again.
    if (socket.readyState === socket.OPEN) return resume(Effect.void)
    socket.addEventListener("open", () => resume(Effect.void))
    socket.addEventListener("error", (event) => resume(notOpened(`Failed to open WebSocket: ${reason(event)}`)))
    socket.addEventListener("close", ({ code }) =>
      resume(notOpened(`WebSocket closed before opening with code ${code}`)),
    )
  }).pipe(Effect.onError(() => close))

  // Success means that the socket took the text, not that it arrived. An error event that comes
  // later shows up in `messages`.
  const sendText = (text: string) =>
    Effect.try({
      try: () => socket.send(text),
      catch: (error) => failure(url, "sendText", "write", messageOf(error, "Failed to send WebSocket message")),
    })
  // Reading takes messages out of the queue, so two readers would divide them between them.
  return { sendText, messages: Stream.fromQueue(queue), close } satisfies Connection
})

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    // Loaded here, so that the client, which only names this service, starts without it.
    const { WebSocket } = yield* Effect.promise(() => import("ws"))
    return Service.of({
      open: ({ url, headers }) =>
        Effect.try({
          // The constructor throws on a URL it can't use, which becomes a typed failure here. The
          // listeners are attached directly afterwards, before the socket can fire an event.
          try: () => new WebSocket(url, { headers: { ...headers } }),
          catch: (error) => failure(url, "open", "open", messageOf(error, "Failed to construct WebSocket")),
        }).pipe(Effect.flatMap((socket) => fromWebSocket(socket, { url }))),
    })
  }),
)

// One WebSocket connection for each call: one message is sent, and every message received is a frame.
import { Effect, Stream } from "effect"
import type { Headers } from "effect/http"
import type { LLMError } from "../../schema/errors.ts"
import { jsonRequestParts, type Transport } from "./transport.ts"
import { failure, messageText } from "./websocket-executor.ts"

/**
 * `toMessage` gets the body with the overlay applied and may refuse it; `encodeMessage` turns its
 * result into the text that is sent.
 */
interface Settings<Message> {
  readonly toMessage: (body: unknown) => Effect.Effect<Message, LLMError>
  readonly encodeMessage: (message: Message) => string
}

/**
 * The message is text already, so a body that can't be converted fails before a connection is
 * opened.
 */
interface Prepared {
  readonly url: string
  readonly headers: Headers.Headers
  readonly message: string
}

const webSocketUrl = (url: string) => {
  const { protocol } = new URL(url)
  if (protocol === "http:" || protocol === "https:") return Effect.succeed(url.replace("http", "ws"))
  return Effect.fail(failure(url, "prepare", "websocket", `Unsupported WebSocket URL protocol ${protocol}`))
}

export const json = <Message>(settings: Settings<Message>): Transport<Prepared, Settings<Message>> => ({
  id: "websocket-json",
  with: (patch) => json({ ...settings, ...patch }),
  prepare: Effect.fnUntraced(function* (input) {
    const parts = yield* jsonRequestParts(input)
    const url = yield* webSocketUrl(parts.url)
    return { url, headers: parts.headers, message: settings.encodeMessage(yield* settings.toMessage(parts.jsonBody)) }
  }),
  // Opens, sends, then reads. An answer that comes before reading starts waits in the connection's
  // queue. The connection is released when the stream ends, fails or is interrupted.
  frames: ({ url, headers, message }, _request, { webSocket }) => {
    // Checked only here, so `prepare` works without the service.
    if (!webSocket) {
      return Stream.fail(
        failure(url, "json", "websocket", "WebSocket JSON transport requires WebSocketExecutor.Service"),
      )
    }
    const decoder = new TextDecoder()
    // Interruptible, because a handshake has no time limit of its own.
    return Effect.acquireRelease(webSocket.open({ url, headers }), ({ close }) => close, { interruptible: true }).pipe(
      Effect.tap((connection) => connection.sendText(message)),
      Effect.map(({ messages }) => Stream.map(messages, (received) => messageText(received, decoder))),
      Stream.unwrap,
    )
  },
})

export const jsonTransport = { id: "websocket-json", with: json }

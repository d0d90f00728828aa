// The WebSocket between a terminal and one client. The client gets what the terminal has written, the position that this
// reaches, and then everything as it comes; what it sends is typed into the terminal.
import { toIncomingMessage } from "@effect/platform-node/NodeHttpServerRequest"
import type * as Pty from "@zodezidez/core/pty"
import * as PtyProtocol from "@zodezidez/core/pty/protocol"
import { Effect, Queue, Result } from "effect"
import type { HttpServerRequest } from "effect/http/HttpServerRequest"
import { CloseEvent, isCloseEvent } from "effect/socket/Socket"
import { LIMIT } from "./event-stream.ts"
import * as Tracker from "./websocket-tracker.ts"

type Attach = (client: Pty.AttachInput) => Effect.Effect<Pty.Attachment, { readonly _tag: string }>

/** Where the client stopped reading. Anything but a position counts as none. */
export const position = (text: string | undefined) => {
  const cursor = text ? Number(text) : Number.NaN
  return Number.isSafeInteger(cursor) && cursor >= -1 ? cursor : undefined
}

/** Accepts the connection and stays until one side ends it. */
export const serve = Effect.fnUntraced(
  function* (request: HttpServerRequest, attach: Attach, cursor: number | undefined) {
    const socket = yield* Effect.orDie(request.upgrade)
    const { pull } = yield* socket.reader
    const { write } = yield* socket.writer
    const farewell = write(Tracker.SERVER_CLOSING_EVENT())
    if (!(yield* Tracker.register(farewell))) return yield* farewell

    const outbox = yield* Queue.unbounded<string | Uint8Array | CloseEvent>()
    const offer = (frame: string | Uint8Array | CloseEvent) => void Queue.offerUnsafe(outbox, frame)
    const attached = yield* Effect.result(attach({ cursor, onData: offer, onEnd: () => offer(new CloseEvent(1000)) }))
    if (Result.isFailure(attached)) {
      const reason = attached.failure._tag === "Pty.ExitedError" ? "session exited" : "session not found"
      return yield* write(new CloseEvent(4404, reason))
    }
    const terminal = attached.success
    yield* Effect.addFinalizer(() => Effect.sync(terminal.detach))
    PtyProtocol.chunks(terminal.replay).forEach(offer)
    offer(PtyProtocol.metaFrame(terminal.cursor))
    terminal.activate()

    const connection = toIncomingMessage(request).socket
    const send = Effect.gen(function* () {
      // Beyond the limit the client is taken for one that no longer reads. Nothing is left out for it.
      while (connection.writableLength <= LIMIT) {
        for (const frame of yield* Queue.takeAll(outbox)) {
          yield* write(frame)
          if (isCloseEvent(frame)) return
        }
      }
      yield* Effect.logWarning("the client does not read its terminal")
      connection.destroy()
    })
    const receive = Effect.forever(
      Effect.map(pull, (messages) => {
        for (const message of messages) {
          const text = PtyProtocol.decodeInput(message)
          if (text !== undefined) terminal.write(text)
        }
      }),
    )
    yield* Effect.raceFirst(send, receive)
  },
  Effect.scoped,
  Effect.catchTag("SocketError", () => Effect.void),
)

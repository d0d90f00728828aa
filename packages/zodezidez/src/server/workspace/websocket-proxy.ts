// Joins a client's WebSocket to one on the server of a workspace, until either side ends.
import { toIncomingMessage } from "@effect/platform-node/NodeHttpServerRequest"
import { LIMIT } from "@zodezidez/server/event-stream"
import * as Tracker from "@zodezidez/server/websocket-tracker"
import { Effect } from "effect"
import type { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as Socket from "effect/socket/Socket"
import * as ProxyUtil from "../proxy-util.ts"

/** 1005 and 1006 tell that no code came; they can't be sent. */
const farewellOf = ({ reason }: Socket.SocketError) =>
  reason._tag === "SocketCloseError" && reason.code !== 1006
    ? new Socket.CloseEvent(reason.code === 1005 ? 1000 : reason.code, reason.closeReason)
    : new Socket.CloseEvent(1011, "proxy error")

const relay = <E>(from: Socket.Reader, write: (message: string | Uint8Array) => Effect.Effect<void, E>) =>
  Effect.forever(Effect.flatMap(from.pull, (messages) => Effect.forEach(messages, write, { discard: true })))

export const websocket = Effect.fnUntraced(
  function* (request: HttpServerRequest, url: URL) {
    const client = yield* Effect.orDie(request.upgrade)
    const fromClient = yield* client.reader
    const toClient = yield* client.writer
    const protocols = ProxyUtil.websocketProtocols(request.headers)
    // The socket to the target is closed in the normal way when the scope ends.
    const target = yield* Socket.makeWebSocket(ProxyUtil.websocketTargetURL(url.href), { protocols })
    const toTarget = yield* target.writer

    const closing = Effect.forEach(
      [toClient, toTarget],
      ({ write }) => Effect.ignoreCause(Effect.timeout(write(Tracker.SERVER_CLOSING_EVENT()), "1 second")),
      { concurrency: 2, discard: true },
    )
    if (!(yield* Tracker.register(closing))) return yield* closing

    const connection = toIncomingMessage(request).socket
    // Beyond the limit the client is taken for one that no longer reads.
    const send = (message: string | Uint8Array) =>
      connection.writableLength > LIMIT ? Effect.sync(() => void connection.destroy()) : toClient.write(message)
    const down = Effect.flatMap(target.reader, (fromTarget) => relay(fromTarget, send)).pipe(
      Effect.catchTag("SocketError", (error) => toClient.write(farewellOf(error))),
    )
    // When the target is gone, `down` tells the client why.
    const up = relay(fromClient, (message) => Effect.ignore(toTarget.write(message)))
    yield* Effect.raceFirst(down, up)
  },
  Effect.scoped,
  Effect.provide(Socket.layerWebSocketConstructorGlobal),
  Effect.catchTag("SocketError", () => Effect.void),
  Effect.as(HttpServerResponse.empty()),
)

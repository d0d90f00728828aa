// The HTTP server of one listener. Closing it lets requests end, for a second; closing it by force drops every connection
// at once, also those that have become WebSockets, which Node forgets about.
import { createServer } from "node:http"
import type { Socket } from "node:net"
import * as NodeHttpServer from "@effect/platform-node/NodeHttpServer"
import { Context, Effect, Layer } from "effect"

export class ListenerServer extends Context.Service<
  ListenerServer,
  {
    /** Drops every connection: now when the server is closing already, else as soon as it closes. */
    readonly closeAll: Effect.Effect<void>
  }
>()("@zodezidez/ListenerServer") {}

/** Node closes a connection that was kept for longer with the next request unread, when other work has held it up. */
const KEEP_ALIVE_MS = 60_000

const make = () => {
  const server = createServer({ keepAliveTimeout: KEEP_ALIVE_MS })
  const sockets = new Set<Socket>()
  const state = { closeStarted: false, forceStop: false }
  server.on("connection", (socket) => {
    sockets.add(socket)
    socket.once("close", () => sockets.delete(socket))
  })

  const dropWhenDue = () => {
    if (!state.closeStarted || !state.forceStop) return
    for (const socket of sockets) socket.destroy()
  }
  const close = server.close.bind(server)
  server.close = (callback) => {
    state.closeStarted = true
    close(callback)
    dropWhenDue()
    return server
  }
  const closeAll = Effect.sync(() => {
    state.forceStop = true
    dropWhenDue()
  })
  return { server, closeAll }
}

export const serverLayer = (port: number, hostname: string) =>
  Layer.unwrap(
    Effect.sync(() => {
      const { server, closeAll } = make()
      return Layer.merge(
        NodeHttpServer.layerServer(() => server, { port, host: hostname, gracefulShutdownTimeout: "1 second" }),
        Layer.succeed(ListenerServer, { closeAll }),
      )
    }),
  )

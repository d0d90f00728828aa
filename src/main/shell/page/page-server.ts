/**
 * The loopback server behind the window. Any program on this machine may read the page's files from it, so the socket
 * admits only a trusted origin that also holds a one-time ticket.
 */

import { randomBytes } from "node:crypto"
import { once } from "node:events"
import type { AddressInfo } from "node:net"
import type { Duplex } from "node:stream"
import { type WebSocket, WebSocketServer } from "ws"
import { SOCKET_PATH } from "../../../bridge/shell-wire.ts"
import { type PageFiles, serveFile } from "./serve-files.ts"

// An import of `node:http` also loads Node's whole fetch client, and the browser's start would wait for that.
const { createServer } = process.getBuiltinModule("node:http")

// Above the largest file that the page may import, 500 MiB.
const MAX_FRAME_BYTES = 1024 ** 3

export interface Admitted {
  socket: WebSocket
  origin: string
  /** Admits the page again after a reload. */
  nextTicket: string
  send(bytes: Uint8Array): void
}

export interface PageServerOptions {
  files: PageFiles
  /** Taken when it is free. */
  preferredPort?: number | undefined
  /** Sockets wait for it. */
  ready: Promise<unknown>
  isTrusted(origin: string): boolean
  onSocket(admitted: Admitted): void
}

export interface PageServer {
  readonly port: number
  /** The address with a new ticket in its fragment. It must never appear on a command line. */
  ticketed(url: string): string
  close(): void
}

/** The messages of one turn leave in one write: the run events of a frame come by the dozen. */
const sendingByTurns = (socket: WebSocket, connection: Duplex) => (bytes: Uint8Array) => {
  if (!connection.writableCorked) {
    connection.cork()
    process.nextTick(() => connection.uncork())
  }
  socket.send(bytes)
}

export async function startPageServer(options: PageServerOptions): Promise<PageServer> {
  const tickets = new Set<string>()
  const issueTicket = () => {
    const ticket = randomBytes(32).toString("hex")
    tickets.add(ticket)
    return ticket
  }

  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES })
  const server = createServer((request, response) => void serveFile(request, response, options.files))
  server.on("upgrade", (request, connection, head) => {
    const { origin = "", "sec-websocket-protocol": ticket = "" } = request.headers
    if (request.url !== SOCKET_PATH || !options.isTrusted(origin) || !tickets.delete(ticket))
      return connection.destroy()
    const admit = (socket: WebSocket) =>
      options.onSocket({ socket, origin, nextTicket: issueTicket(), send: sendingByTurns(socket, connection) })
    const drop = () => connection.destroy()
    connection.on("error", drop)
    options.ready.then(() => sockets.handleUpgrade(request, connection, head, admit), drop)
  })

  const listen = (port: number) => once(server.listen(port, "127.0.0.1"), "listening")
  await listen(options.preferredPort ?? 0).catch(() => listen(0))

  return {
    port: (server.address() as AddressInfo).port,
    ticketed: (url) => `${url.split("#")[0]}#ticket=${issueTicket()}`,
    close() {
      for (const socket of sockets.clients) socket.terminate()
      server.close().closeAllConnections()
    },
  }
}

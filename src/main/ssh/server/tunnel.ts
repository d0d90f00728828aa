// Carries TCP over a connection, in both directions: from a port of this machine to one of the host, and back.
import { once } from "node:events"
import { connect, createServer, type Server, type Socket } from "node:net"
import type { ClientChannel } from "ssh2"
import { type Connection, openOn } from "../connection/connection.ts"
import { NoAnswerError } from "../connection/errors.ts"

const LOOPBACK = "127.0.0.1"
/** The host's reason for a refused channel when nothing listens at the port. */
const CONNECT_FAILED = 2

function join(socket: Socket, channel: ClientChannel) {
  socket.pipe(channel).pipe(socket)
  channel.on("error", () => socket.destroy()).on("close", () => socket.end())
  // A channel closes only when it has been read to its end.
  socket.on("close", () => channel.unpipe(socket).resume().close())
}

/** Answers the port. The listener and all its sockets end with the connection. */
export async function listenWhileOpen(server: Server, { closed }: Connection): Promise<number> {
  server.on("connection", (socket) => {
    const destroy = () => socket.destroy()
    closed.addEventListener("abort", destroy)
    socket.on("error", destroy).on("close", () => closed.removeEventListener("abort", destroy))
  })
  closed.throwIfAborted()
  await once(server.listen({ port: 0, host: LOOPBACK, signal: closed }), "listening", { signal: closed })
  const address = server.address()
  if (!address || typeof address === "string") throw new Error("Не удалось открыть локальный SSH-туннель")
  return address.port
}

/** Answers the local port. `onRefused` is called when nothing listens at the remote one. */
export function createTunnel(connection: Connection, remotePort: number, onRefused: () => void) {
  const server = createServer({ noDelay: true }, async (socket) => {
    const { remoteAddress = LOOPBACK, remotePort: peerPort = 0 } = socket
    try {
      const channel = await openOn<ClientChannel>(connection, (client, done) =>
        client.forwardOut(remoteAddress, peerPort, LOOPBACK, remotePort, done),
      )
      if (socket.destroyed) channel.resume().close()
      else join(socket, channel)
    } catch (error) {
      socket.destroy()
      if ((error as { reason?: unknown }).reason === CONNECT_FAILED) onRefused()
    }
  })
  return listenWhileOpen(server, connection)
}

/** Answers the host's port: always a new one, as the last may be somebody else's by now. */
export function createReverseTunnel(connection: Connection, localPort: number): Promise<number> {
  connection.client.on("tcp connection", (_, accept) => {
    const socket = connect({ port: localPort, host: LOOPBACK, noDelay: true })
    join(socket, accept())
    socket.on("error", () => socket.destroy())
  })
  const opening = openOn<number>(connection, (client, done) => client.forwardIn(LOOPBACK, 0, done))
  return opening.catch((cause: unknown) => {
    connection.closed.throwIfAborted()
    if (cause instanceof NoAnswerError) throw cause
    throw new Error("SSH-сервер запрещает обратное перенаправление портов", { cause })
  })
}

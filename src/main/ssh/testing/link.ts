// The network between a test and a host: a TCP relay that can be slow, freeze and break.
import { once } from "node:events"
import { type AddressInfo, connect, createServer, type Socket } from "node:net"
import { setTimeout as sleep } from "node:timers/promises"

export async function startLink(hostPort: number) {
  const sockets = new Set<Socket>()
  let bytesPerSecond = Number.POSITIVE_INFINITY
  let frozen: PromiseWithResolvers<void> | undefined

  async function carry(from: Socket, to: Socket) {
    for await (const chunk of from as AsyncIterable<Buffer>) {
      await frozen?.promise
      if (bytesPerSecond < Number.POSITIVE_INFINITY) await sleep((chunk.length / bytesPerSecond) * 1000)
      if (!to.write(chunk)) await once(to, "drain")
    }
    to.end()
  }

  const server = createServer((near) => {
    const far = connect(hostPort, "127.0.0.1")
    for (const socket of [near, far]) {
      sockets.add(socket)
      // Either end may leave at any time; the other one goes with it.
      socket
        .on("error", () => {})
        .on("close", () => {
          sockets.delete(socket)
          near.destroy()
          far.destroy()
        })
    }
    for (const carried of [carry(near, far), carry(far, near)]) carried.catch(() => near.destroy())
  })

  const listen = async (port: number) => {
    await once(server.listen(port, "127.0.0.1"), "listening")
    return (server.address() as AddressInfo).port
  }
  const port = await listen(0)

  const cut = () => {
    frozen?.resolve()
    server.close()
    for (const socket of sockets) socket.destroy()
  }

  return {
    port,
    /** For each direction of each connection. */
    throttle(megabitsPerSecond: number) {
      bytesPerSecond = megabitsPerSecond * 125_000
    },
    /** Nothing passes any more, and nobody is told. */
    freeze() {
      frozen = Promise.withResolvers()
    },
    /** Ends every connection, and refuses new ones. */
    cut,
    /** After a freeze or a cut. */
    async mend() {
      frozen?.resolve()
      frozen = undefined
      if (!server.listening) await listen(port)
    },
    close: cut,
  }
}

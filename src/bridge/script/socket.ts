/** The page's end of the socket, and the one-time tickets by which it is admitted. */

import { type Answering, createPeer, type Remote } from "../peer.ts"
import { type HostCalls, PAGE_HOST, type PageCalls, SOCKET_HOST_GLOBAL, SOCKET_PATH } from "../shell-wire.ts"

export type Host = Remote<HostCalls>

const TICKET_KEY = "velto-bridge-ticket"

export const keepTicket = (ticket: string) => sessionStorage.setItem(TICKET_KEY, ticket)

/** The first ticket arrives in the address; the page must find only its own route there. */
function takeTicket(): string {
  const ticket = /^#ticket=(\w+)$/.exec(location.hash)?.[1]
  if (ticket) history.replaceState(null, "", "#/")
  return ticket ?? sessionStorage.getItem(TICKET_KEY) ?? "none"
}

function socketHost(): string {
  const given: unknown = Reflect.get(window, SOCKET_HOST_GLOBAL)
  if (typeof given === "string") return given
  return location.protocol === "isolated-app:" ? PAGE_HOST : location.host
}

export function connect(handlers: Answering<PageCalls>, onClosed: () => void): Host {
  const socket = new WebSocket(`ws://${socketHost()}${SOCKET_PATH}`, takeTicket())
  socket.binaryType = "arraybuffer"
  const early: Uint8Array[] = []
  const send = (bytes: Uint8Array) => {
    if (socket.readyState === WebSocket.CONNECTING) early.push(bytes)
    else socket.send(bytes as Uint8Array<ArrayBuffer>)
  }
  const peer = createPeer<PageCalls, HostCalls>({ send, handlers, onNoticeFailed: (error) => reportError(error) })
  socket.addEventListener("open", () => early.splice(0).forEach(send))
  socket.addEventListener("message", ({ data }) => peer.receive(new Uint8Array(data)))
  socket.addEventListener("close", () => {
    peer.close()
    onClosed()
  })
  // In a tab, an address with a new ticket differs from the open one only in its fragment, so nothing would load.
  window.addEventListener("hashchange", () => {
    if (location.hash.startsWith("#ticket=")) location.reload()
  })
  return peer
}

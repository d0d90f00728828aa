/** The pages that are connected: one for each socket that the page server has admitted. */

import { createEmitter } from "../../../bridge/emitter.ts"
import { type Answering, createPeer, type Remote } from "../../../bridge/peer.ts"
import type { HostCalls, PageCalls, ShellInfo } from "../../../bridge/shell-wire.ts"
import type { NotificationOptions, RequestHandler, ShellPage, ShellPages } from "../contract.ts"
import { sayFailure } from "../terminal.ts"
import type { Admitted } from "./page-server.ts"

/** A page as the shell's own parts see it. */
export interface ConnectedPage extends ShellPage {
  readonly remote: Remote<PageCalls>
  notify(options: NotificationOptions, onClick: () => void): void
}

/** The page's calls that concern more than the page itself. */
export type ShellCalls = Omit<Answering<HostCalls>, "request" | "acknowledgeTerminalOutput" | "notificationEnded">

export interface Pages extends ShellPages {
  all(): ConnectedPage[]
  /** Nothing once the page is destroyed. */
  connected(page: ShellPage): ConnectedPage | undefined
  add(admitted: Admitted, info: ShellInfo): void
}

export function createPages(callsOf: (page: ConnectedPage) => ShellCalls): Pages {
  const events = createEmitter<{ page: [ShellPage] }>()
  const pages = new Map<number, ConnectedPage>()
  let lastID = 0

  return {
    all: () => [...pages.values()],
    connected: (page) => pages.get(page.id),
    onPage: (listener) => events.on("page", listener),
    add(admitted, info) {
      const page = connectPage(++lastID, admitted, callsOf)
      pages.set(page.id, page)
      page.onDestroyed(() => pages.delete(page.id))
      page.remote.notify("welcome", info, admitted.nextTicket)
      events.emit("page", page)
    },
  }
}

function connectPage(id: number, { socket, origin, send }: Admitted, callsOf: (page: ConnectedPage) => ShellCalls) {
  const events = createEmitter<{ destroyed: []; acknowledged: [string, number] }>()
  const notificationClicks = new Map<number, () => void>()
  let lastNotificationID = 0
  let isDestroyed = false
  let handleRequest: RequestHandler = (channel) => {
    throw new Error(`No handler for ${channel}`)
  }

  const page: ConnectedPage = {
    id,
    // The origin is the one thing about its address that a page cannot make up.
    url: `${origin}/`,
    // The page's files refuse to be framed, and a foreign frame has neither the origin nor a ticket.
    isMainFrame: true,
    get isDestroyed() {
      return isDestroyed
    },
    get remote() {
      return peer
    },
    onRequest(handler) {
      handleRequest = handler
    },
    push: (...message) => peer.notify("push", ...message),
    onDestroyed: (listener) => events.on("destroyed", listener),
    onTerminalAcknowledged: (listener) => events.on("acknowledged", listener),
    notify(options, onClick) {
      notificationClicks.set(++lastNotificationID, onClick)
      peer.notify("notify", lastNotificationID, options)
    },
  }

  const peer = createPeer<HostCalls, PageCalls>({
    send,
    onNoticeFailed: (error) => sayFailure("A message of the page failed", error),
    handlers: {
      ...callsOf(page),
      request: (channel, args) => handleRequest(channel, args),
      acknowledgeTerminalOutput(terminal, characters) {
        if (Number.isFinite(characters) && characters > 0) events.emit("acknowledged", String(terminal), characters)
      },
      notificationEnded(notification, clicked) {
        const onClick = notificationClicks.get(notification)
        notificationClicks.delete(notification)
        if (clicked) onClick?.()
      },
    },
  })

  const giveUp = (error: unknown) => {
    sayFailure("The page's connection broke", error)
    socket.terminate()
  }
  socket.on("error", giveUp)
  socket.on("message", (data: Buffer) => {
    try {
      // Decoded from a `Buffer`, bytes would be views of the frame, which they would keep alive.
      peer.receive(new Uint8Array(data.buffer, data.byteOffset, data.length))
    } catch (error) {
      giveUp(error)
    }
  })
  socket.on("close", () => {
    isDestroyed = true
    peer.close()
    events.emit("destroyed")
  })
  return page
}

// The page's only way to the host: a method for each request channel and a hook for each push channel. It checks
// nothing and translates no failure; that is the host's work.
import { type DesktopBridge, type PushChannel, pushChannels, type RequestChannel, requestChannels } from "./channels.ts"
import type { SessionRef } from "./records/workspace.ts"

export const BRIDGE_NAME = "veltoDesktop"

export interface BridgeTransport {
  /** Settles with the host's answer, or fails with an `Error` that has exactly the host's message. */
  request(channel: RequestChannel, args: unknown[]): Promise<unknown>
  /** Adds a listener and answers the function that removes it. */
  listen(channel: PushChannel, listener: (...payload: any[]) => void): () => void
}

export const createBridge = (transport: BridgeTransport): DesktopBridge => {
  const api: Record<string, unknown> = {}
  for (const [channel, { name }] of Object.entries(requestChannels)) {
    api[name] = (...args: unknown[]) => transport.request(channel as RequestChannel, args)
  }
  for (const [channel, { name }] of Object.entries(pushChannels)) {
    if (!name) continue
    // A listener of its own for each registration, so that removing one never removes another of the same callback.
    api[name] = (callback: (...payload: unknown[]) => void) =>
      transport.listen(channel as PushChannel, (...payload) => callback(...payload))
  }
  api.onNotificationChatRequested = bufferNotificationChats(transport)
  return Object.freeze(api) as DesktopBridge
}

/** A notification can be clicked before the page listens: its chat waits for the first callback. */
const bufferNotificationChats = (transport: BridgeTransport): DesktopBridge["onNotificationChatRequested"] => {
  const callbacks = new Set<(chat: SessionRef) => void>()
  let pending: SessionRef | undefined

  transport.listen("notification:open-chat", (chat: SessionRef) => {
    if (callbacks.size === 0) pending = chat
    for (const callback of [...callbacks]) callback(chat)
  })
  transport.listen("notification:clear-open-chat", () => {
    pending = undefined
  })

  return (callback) => {
    callbacks.add(callback)
    const chat = pending
    pending = undefined
    if (chat) callback(chat)
    return () => void callbacks.delete(callback)
  }
}

/** Lets Playwright drive the browser that a host has started, although it knows neither app windows nor views. */

import { once } from "node:events"
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { chromium, type Page } from "playwright-core"
import { WebSocket } from "ws"

// Playwright drives only targets of the type "page".
const asPages = (text: string) => text.replaceAll(/"type":"(app|webview)"/g, '"type":"page"')

const withoutNetwork = (message: { method?: string }) =>
  message.method === "Network.enable" ? { ...message, method: "Network.disable" } : message

export async function joinBrowser(profile: string, { watchNetwork = true } = {}) {
  const [port, path] = readFileSync(join(profile, "DevToolsActivePort"), "utf8").split("\n")
  const socket = new WebSocket(`ws://127.0.0.1:${port}${path}`, { maxPayload: 0, perMessageDeflate: false })
  await once(socket, "open")

  // Negative, so that they never meet Playwright's own.
  let lastID = 0
  const waiting = new Map<number, (message: { result: any; error?: { message: string } }) => void>()
  const send = (method: string, params = {}) =>
    new Promise<any>((resolve, reject) => {
      waiting.set(--lastID, ({ result, error }) => (error ? reject(new Error(error.message)) : resolve(result)))
      socket.send(JSON.stringify({ id: lastID, method, params }))
    })

  const attached = new Set<string>()
  const transport: { send(message: object): void; close(): void; onmessage?(message: object): void; onclose?(): void } =
    {
      send: (message) => socket.send(JSON.stringify(watchNetwork ? message : withoutNetwork(message))),
      close: () => socket.close(),
    }
  socket.on("message", (data) => {
    const message = JSON.parse(asPages(String(data)))
    if (message.id < 0) return waiting.get(message.id)?.(message)
    if (message.method === "Target.attachedToTarget" && !message.sessionId)
      attached.add(message.params.targetInfo.targetId)
    // A view is born with the type "other", and Playwright lets go of it at once.
    if (message.method === "Target.detachedFromTarget") attached.delete(message.params.targetId)
    // Each in a turn of its own, as Playwright's own transports deliver them.
    setImmediate(() => transport.onmessage?.(message))
  })
  socket.on("error", () => socket.terminate())
  socket.on("close", () => setImmediate(() => transport.onclose?.()))

  const browser = await chromium.connectOverCDP(transport, { noDefaults: true })
  const context = browser.contexts()[0]!

  /** The page or view whose address matches, once there is one. */
  async function pageAt(url: RegExp): Promise<Page> {
    for (const deadline = Date.now() + 60_000; Date.now() < deadline && browser.isConnected(); ) {
      const page = context.pages().find((it) => url.test(it.url()))
      if (page) return page
      const { targetInfos } = await send("Target.getTargets")
      for (const { targetId, type, url: address } of targetInfos) {
        if (type !== "page" || !url.test(address) || attached.has(targetId)) continue
        await send("Target.attachToTarget", { targetId, flatten: true })
      }
      await new Promise((resolve) => setTimeout(resolve, 25))
    }
    throw new Error(`No page at ${url}`)
  }

  return { browser, pageAt, send }
}

// Makes the server known on the local network. The process advertises one server at most. Nothing here ever fails for
// the caller: without a network the server runs all the same.
import type { EventEmitter } from "node:events"
import type { Bonjour } from "bonjour-service"

const DEFAULT_DOMAIN = "zodezidez.local"

let current: { readonly port: number; readonly publisher: Bonjour } | undefined

const start = async (port: number, domain: string) => {
  const { Bonjour } = await import("bonjour-service")
  const publisher = new Bonjour({}, () => {})
  // Without a listener, a port that is taken would end the process.
  const { mdns } = (publisher as unknown as { readonly server: { readonly mdns: EventEmitter } }).server
  mdns.on("error", () => {})
  current = { port, publisher }
  publisher.publish({ name: `zodezidez-${port}`, type: "http", host: domain, port, txt: { path: "/" } })
}

export const publish = async (port: number, domain = DEFAULT_DOMAIN) => {
  if (current?.port === port) return
  await unpublish()
  await start(port, domain).catch(unpublish)
}

/** Says goodbye, so that nobody keeps the address until it runs out; a network that does not take it is not waited for. */
export const unpublish = async () => {
  const publisher = current?.publisher
  current = undefined
  if (!publisher) return
  const goodbye = new Promise<void>((resolve) => publisher.unpublishAll(() => resolve()))
  const patience = new Promise<void>((resolve) => setTimeout(resolve, 1000).unref())
  await Promise.race([goodbye, patience])
  publisher.destroy()
}

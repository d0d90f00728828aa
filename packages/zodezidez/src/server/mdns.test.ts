/*
 * Runs the publisher against a fake of the library that keeps in one list whatever would go out on
 * the network. The steps build on each other, since the module remembers between calls what it
 * advertises.
 */
import { EventEmitter } from "node:events"
import { afterEach, expect, it, vi } from "vitest"
import * as MDNS from "./mdns.ts"

/** What the network hears; a name that it does not take makes the publisher throw. */
const network = vi.hoisted(() => ({ heard: [] as Array<unknown> }))

vi.mock("bonjour-service", () => ({
  Bonjour: class {
    server = { mdns: new EventEmitter() }
    publish(service: { readonly host: string }) {
      if (service.host === "broken") throw new Error("No such host")
      network.heard.push(service)
      // The error arrives after publish has returned, where no catch sees it; without a listener
      // the emitter would throw.
      setImmediate(() => this.server.mdns.emit("error", new Error("No network")))
    }
    unpublishAll(done: () => void) {
      network.heard.push("goodbye")
      done()
    }
    destroy() {}
  },
}))
afterEach(MDNS.unpublish)

it("the process advertises one server, whatever the network makes of it", async () => {
  await MDNS.publish(4096)
  await MDNS.publish(4096)
  const service = { name: "zodezidez-4096", type: "http", port: 4096, host: "zodezidez.local", txt: { path: "/" } }
  expect(network.heard.splice(0)).toEqual([service])
  await MDNS.publish(4097, "desk.local")
  const next = expect.objectContaining({ name: "zodezidez-4097", host: "desk.local" })
  expect(network.heard.splice(0)).toEqual(["goodbye", next])
  await MDNS.publish(4098, "broken")
  // The failed start had already noted port 4098. Had it not been forgotten again, this call would
  // return early and nothing would be heard.
  await MDNS.publish(4098)
  expect(network.heard.at(-1)).toMatchObject({ name: "zodezidez-4098" })
})

/*
 * Compares the module's fetch with the platform's against a local server that is slow on purpose.
 * The platform's dispatcher is replaced by one with limits of a millisecond, and the server
 * finishes a path only after the platform's request has settled, so a correct answer proves that
 * the other request outlasted those limits.
 */
import { once } from "node:events"
import { createServer, type Server } from "node:http"
import type { AddressInfo } from "node:net"
import { afterAll, beforeAll, expect, it } from "vitest"
import { fetch } from "./fetch.ts"

type Dispatch = (options: object, handler: unknown) => boolean
const shared = globalThis as unknown as Record<symbol, { readonly dispatch: Dispatch }>
const name = Symbol.for("undici.globalDispatcher.2")

/** The server answers a path once the platform no longer waits for it. */
const givenUp = { "/headers": Promise.withResolvers<void>(), "/body": Promise.withResolvers<void>() }

let server: Server
let address: string
beforeAll(async () => {
  server = createServer((request, response) => {
    // Sending a first piece delivers the headers too, so only the limit between pieces can strike
    // on this path.
    if (request.url === "/body") response.write("slow ")
    void givenUp[request.url as keyof typeof givenUp].promise.then(() => response.end("answer"))
  }).listen(0, "127.0.0.1")
  await once(server, "listening")
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  // Node sets up its dispatcher when fetch is first used, and a data URL does that without a
  // network.
  await globalThis.fetch("data:,load")
  const platform = shared[name]!
  // The platform's own limits, without the five minutes.
  const limits = { headersTimeout: 1, bodyTimeout: 1 }
  // The request's options come last, so the zeros from the module's fetch override these limits.
  shared[name] = { dispatch: (options, handler) => platform.dispatch({ ...limits, ...options }, handler) }
})
afterAll(() => server.close())

const read = (get: typeof fetch, path: string) => get(address + path).then((response) => response.text())

it.concurrent.each<[keyof typeof givenUp, string]>([
  ["/headers", "answer"],
  ["/body", "slow answer"],
])("waits for %s, where the platform gives up", async (path, text) => {
  const platform = read(globalThis.fetch, path)
    .catch(() => "given up")
    .finally(givenUp[path].resolve)
  expect(await Promise.all([read(fetch, path), platform])).toEqual([text, "given up"])
})

import { once } from "node:events"
import { get, type IncomingMessage } from "node:http"
import { LIMIT } from "@zodezidez/server/event-stream"
import { expect, it } from "vitest"
import { GlobalBus } from "../bus/global.ts"
import { serve } from "../testing/server.ts"

const { url, follow } = await serve()

it("a client that does not read loses its connection; no other misses anything", async () => {
  const [idle] = (await once(get(new URL("/global/event", url)), "response")) as [IncomingMessage]
  const cut = new Promise<Error>((resolve) => idle.once("error", resolve))
  const { frames } = await follow("/global/event")

  const text = "x".repeat(1024 * 1024)
  // What the sockets hold comes on top.
  const count = LIMIT / text.length + 32
  for (let n = 0; n < count; n++) {
    GlobalBus.emit("event", { payload: { type: "test", properties: { n, text } } })
    await expect.poll(() => frames.length, { interval: 1, timeout: 10_000 }).toBe(n + 2)
  }
  expect(frames.slice(1).map(({ payload }) => payload.properties.n)).toEqual(Array.from({ length: count }, (_, n) => n))
  idle.resume()
  expect(await cut).toMatchObject({ code: "ECONNRESET" })
})

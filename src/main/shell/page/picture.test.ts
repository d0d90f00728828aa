/*
 * Runs fetchPicture against a local HTTP server that picks its answer by path: an image, a 404, an
 * HTML page or a body that never ends.
 */
import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { afterAll, expect, test } from "vitest"
import { fetchPicture } from "./picture.ts"

const server = createServer(({ url }, response) => {
  response.writeHead(url === "/missing" ? 404 : 200, {
    "content-type": url === "/page" ? "text/html" : "image/png; a=b",
  })
  // Three MiB pass the limit of two, and with no end() only that check answers before the time
  // limit.
  if (url === "/endless") response.write(Buffer.alloc(3 * 1024 * 1024))
  else response.end("png")
})
await once(server.listen(0, "127.0.0.1"), "listening")
afterAll(() => server.close().closeAllConnections())
const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

test.each([
  ["/icon", "data:image/png;base64,cG5n"],
  ["/missing", undefined],
  ["/page", undefined],
  ["/endless", undefined],
  ["data:image/png;base64,cG5n", undefined],
])("%s gives %s", async (address, expected) => {
  expect(await fetchPicture(new URL(address, site).href)).toBe(expected)
})

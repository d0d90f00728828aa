import { once } from "node:events"
import { createServer, type RequestListener } from "node:http"
import type { AddressInfo } from "node:net"
import { Readable } from "node:stream"
import { expect, it, onTestFinished } from "vitest"
import { request, requestJson } from "./request.ts"

async function serverThat(answers: RequestListener) {
  const server = createServer(answers).listen(0, "127.0.0.1")
  await once(server, "listening")
  onTestFinished(() => server.close().closeAllConnections())
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, username: "u", password: "p" }
}

it.each(["GET", "POST"] as const)("follows no redirect of a %s request", async (method) => {
  const asked: (string | undefined)[] = []
  const server = await serverThat((request, response) => {
    asked.push(request.url)
    response.writeHead(request.url === "/session" ? 307 : 200, { location: "/elsewhere" }).end("{}")
  })
  await expect(request(server, "/session", { method })).rejects.toThrow("Нет связи с сервером агента")
  expect(asked).toEqual(["/session"])
})

it.each([
  ["has no end", Number.POSITIVE_INFINITY, "a".repeat(1024 * 1024)],
  ["would fill the memory once it is parsed", 30, "{},".repeat(300_000)],
  ["is millions of lists, one in the other", 6, "[".repeat(1024 * 1024)],
])("refuses an answer that %s", async (_, pieces, piece) => {
  function* body() {
    yield "["
    for (let sent = 0; sent < pieces; sent++) yield piece
    yield "0]"
  }
  const server = await serverThat((_, response) => void Readable.from(body()).pipe(response))
  await expect(requestJson(server, "/session")).rejects.toThrow("Слишком большой объём данных")
})

it("says in our words that an answer has broken off or takes too long", async () => {
  const server = await serverThat((_, response) => {
    response.write("[", () => response.destroy())
  })
  await expect(requestJson(server, "/session")).rejects.toThrow("Нет связи с сервером агента")
  const silent = await serverThat((_, response) => response.flushHeaders())
  const limited = requestJson(silent, "/session", { signal: AbortSignal.timeout(50) })
  await expect(limited).rejects.toThrow("не ответил вовремя")
})

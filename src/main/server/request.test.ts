import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { expect, it, onTestFinished } from "vitest"
import { request } from "./request.ts"

it.each(["GET", "POST"] as const)("follows no redirect of a %s request", async (method) => {
  const asked: (string | undefined)[] = []
  const server = createServer((request, response) => {
    asked.push(request.url)
    response.writeHead(request.url === "/session" ? 307 : 200, { location: "/elsewhere" }).end("{}")
  }).listen(0, "127.0.0.1")
  await once(server, "listening")
  onTestFinished(() => server.close().closeAllConnections())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  await expect(request({ url, username: "u", password: "p" }, "/session", { method })).rejects.toThrow(
    "Нет связи с сервером агента",
  )
  expect(asked).toEqual(["/session"])
})

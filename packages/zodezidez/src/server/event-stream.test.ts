/*
 * Both tests run against one real server and its streams. The first fills the buffer of a client
 * that never reads, while a second client proves that it receives each event in order. The second
 * follows a project twice, since saving the settings ends the stream.
 */
import { once } from "node:events"
import { get, type IncomingMessage } from "node:http"
import { repository } from "@zodezidez/core/testing/git-repository"
import { LIMIT } from "@zodezidez/server/event-stream"
import { expect, it } from "vitest"
import { GlobalBus } from "../bus/global.ts"
import { serve } from "../testing/server.ts"

const { url, follow, request } = await serve()

it("a client that does not read loses its connection; no other misses anything", async () => {
  // Only the response head is awaited. The body stays unread, so frames pile up on the server.
  const [idle] = (await once(get(new URL("/global/event", url)), "response")) as [IncomingMessage]
  const cut = new Promise<Error>((resolve) => idle.once("error", resolve))
  const { frames } = await follow("/global/event")

  // One mebibyte a frame, so `count` is 64 + 32 = 96.
  const text = "x".repeat(1024 * 1024)
  // What the sockets hold comes on top.
  const count = LIMIT / text.length + 32
  for (let n = 0; n < count; n++) {
    GlobalBus.emit("event", { payload: { type: "test", properties: { n, text } } })
    // The connect frame comes first: after event 0 there are two frames.
    await expect.poll(() => frames.length, { interval: 1, timeout: 10_000 }).toBe(n + 2)
  }
  expect(frames.slice(1).map(({ payload }) => payload.properties.n)).toEqual(Array.from({ length: count }, (_, n) => n))
  // Reading on is what lets this side notice the reset.
  idle.resume()
  expect(await cut).toMatchObject({ code: "ECONNRESET" })
})

it("a followed project is watched, also after its settings were saved, and each watch begins with a look", async () => {
  const { path, git } = repository({ a: "" })
  const project = `directory=${encodeURIComponent(path)}`
  for (const [branch, setting] of Object.entries({ first: "one", second: "two" })) {
    const { frames, ended } = await follow(`/event?${project}`)
    const told = (type: string) => frames.filter((frame) => frame.type === type).map(({ properties }) => properties)
    // Waits until the watch is live, or the switch of branch could go unseen.
    await expect.poll(() => told("file.watcher.updated"), { timeout: 10_000 }).toMatchObject([{ event: "change" }])
    git("switch", "-c", branch)
    await expect.poll(() => told("vcs.branch.updated"), { timeout: 10_000 }).toEqual([{ branch }])
    await request(`/config?${project}`, {
      method: "PATCH",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ username: setting }),
    })
    // The save must have ended this stream before the next pass follows anew.
    await ended
  }
})

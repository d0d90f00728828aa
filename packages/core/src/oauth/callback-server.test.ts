/*
 * Runs `shared` on real loopback ports, with `fetch` in the part of the returning browser. The
 * handler settles the waiting sign-in with its own attempt name, so an outcome tells which sign-in
 * a request reached. Status 200 means that one was waiting, 409 that none was, and "closed" that
 * the fetch failed.
 */
import { afterEach, expect, it, vi } from "vitest"
import * as CallbackServer from "./callback-server.ts"

afterEach(() => vi.useRealTimers())

const make = (port = 0) =>
  CallbackServer.shared<string, string>({
    host: "127.0.0.1",
    port,
    timeoutText: "Too late",
    supersededText: "Superseded",
    handle: (_, take) => {
      const waiting = take()
      waiting?.resolve(waiting.attempt)
      return CallbackServer.text(waiting ? 200 : 409, "")
    },
  })

const comeBack = (port: number) =>
  fetch(`http://127.0.0.1:${port}`).then(
    ({ status }) => status,
    () => "closed",
  )

it("fails an older sign-in, whose end leaves the port to the newer one", async () => {
  const server = make()
  const [older, newer] = await Promise.all([server.begin("older"), server.begin("newer")])
  // Asking for this outcome also runs the older sign-in's release, which must leave the listener
  // open because `newest` is already the other one.
  await expect(older.outcome()).rejects.toThrow("Superseded")
  expect([await comeBack(newer.port), await comeBack(newer.port)]).toEqual([200, 409])
  expect(await newer.outcome()).toBe("newer")
  expect(await comeBack(newer.port)).toBe("closed")
})

it("gives the port back when nobody comes and nobody asks", async () => {
  // Faked before `begin`, which sets the timer of the wait.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
  const { port, outcome } = await make().begin("abandoned")
  await vi.advanceTimersByTimeAsync(CallbackServer.WAIT_MS)
  vi.useRealTimers()
  expect(await comeBack(port)).toBe("closed")
  await expect(outcome()).rejects.toThrow("Too late")
})

it("tries a port that was taken again at the next sign-in", async () => {
  const other = await CallbackServer.listen({ host: "127.0.0.1", port: 0 }, () => CallbackServer.notFound)
  const server = make(other.port)
  // The failed start forgets its promise, so the next `begin` listens anew.
  await expect(server.begin("first")).rejects.toMatchObject({ code: "EADDRINUSE" })
  other.close()
  const { port, outcome } = await server.begin("second")
  await comeBack(port)
  expect(await outcome()).toBe("second")
})

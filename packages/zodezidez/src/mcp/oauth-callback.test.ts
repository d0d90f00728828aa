/*
 * Drives the callback server with real HTTP requests on the loopback address. Sign-ins wait in
 * child fibers that turn failures into messages, so a test can join a fiber and compare either a
 * code or an error text. The server and its waiting sign-ins are shared by the whole module, so
 * each test begins on a fresh port and the server is stopped afterwards.
 */
import { createServer } from "node:net"
import { it } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { afterEach, expect, vi } from "vitest"
import * as McpOAuthCallback from "./oauth-callback.ts"

const { ensureRunning, isRunning, parseRedirectUri, stop, waitForCallback } = McpOAuthCallback

// Also clears up after a test that failed midway, whose port and waiting sign-ins would otherwise
// reach the next one.
afterEach(() => Effect.runPromise(stop))

/**
 * Port 0 lets the system choose. The port is released before it is passed on, because
 * `ensureRunning` refuses one that is in use.
 */
const freePort = Effect.callback<number>((resume) => {
  const program = createServer().listen(0, "127.0.0.1", () => {
    const { port } = program.address() as { port: number }
    program.close(() => resume(Effect.succeed(port)))
  })
})

const listening = Effect.gen(function* () {
  const address = `http://127.0.0.1:${yield* freePort}/back`
  yield* ensureRunning(address)
  return (path: string) =>
    Effect.promise(async () => {
      const response = await fetch(new URL(path, address))
      const page = await response.text()
      return [response.status, /<pre[^>]*>(.*)<\/pre>/.exec(page)?.[1] ?? page] as const
    })
})

/** A sign-in that waits from now on; its failure is a value. */
const wait = (state: string, signIn = state) =>
  Effect.forkChild(
    Effect.catch(waitForCallback(state, signIn), ({ message }) => Effect.succeed(message)),
    { startImmediately: true },
  )

it.live("answers the browser, and completes only the sign-in that the state names", () =>
  Effect.gen(function* () {
    const get = yield* listening
    const [first, second] = [yield* wait("one"), yield* wait("two")]
    const attack = "potential CSRF attack"
    expect(yield* get("/other?code=x&state=one")).toEqual([404, "Not found"])
    expect(yield* get("/back?code=x")).toEqual([400, `Missing required state parameter - ${attack}`])
    expect(yield* get("/back?state=one")).toEqual([400, "No authorization code provided"])
    expect(yield* get("/back?code=x&state=three")).toEqual([400, `Invalid or expired state parameter - ${attack}`])
    // None of the four requests ended a sign-in, not even the two that named state `one`.
    expect([first.pollUnsafe(), second.pollUnsafe()]).toEqual([undefined, undefined])

    // The page shows the description escaped, while the waiting fiber below gets it raw.
    expect(yield* get("/back?error=denied&error_description=Not+%3Cyou%3E&state=one")).toEqual([200, "Not &lt;you&gt;"])
    expect(yield* Fiber.join(first)).toBe("Not <you>")
    expect(isRunning()).toBe(true)
    expect(yield* get("/back?code=x&state=two")).toEqual([200, ""])
    expect(yield* Fiber.join(second)).toBe("x")
    expect(isRunning()).toBe(false)
  }),
)

it.live("gives the port up with the last sign-in that waits", () =>
  Effect.gen(function* () {
    yield* listening
    const [cancelled, abandoned] = [yield* wait("one", "a"), yield* wait("two", "b")]
    // Goes by the sign-in `a`, not by its state `one`.
    McpOAuthCallback.cancelPending("a")
    expect(yield* Fiber.join(cancelled)).toBe("Authorization cancelled")
    expect(isRunning()).toBe(true)
    yield* Fiber.interrupt(abandoned)
    expect(isRunning()).toBe(false)

    yield* listening
    const moved = yield* wait("three")
    // Asks for another port, which stops the old server and fails whoever waited on it.
    yield* listening
    expect(yield* Fiber.join(moved)).toBe("OAuth callback server stopped")

    // Faked before `wait` sets its timer, so advancing the clock fires the timeout at once.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
    const late = yield* wait("four")
    vi.advanceTimersByTime(McpOAuthCallback.CALLBACK_TIMEOUT_MS)
    vi.useRealTimers()
    expect(yield* Fiber.join(late)).toBe("OAuth callback timeout - authorization took too long")
    expect(isRunning()).toBe(false)
  }),
)

it.each([
  [undefined, 19876, "/mcp/oauth/callback"],
  ["not an address", 19876, "/mcp/oauth/callback"],
  ["http://127.0.0.1:8080/back", 8080, "/back"],
  ["https://example.test/back", 443, "/back"],
  ["http://example.test", 80, "/"],
])("listens for %s on port %d at %s", (redirectUri, port, path) => {
  expect(parseRedirectUri(redirectUri)).toEqual({ port, path })
})

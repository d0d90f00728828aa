/*
 * Runs real listeners on loopback addresses and checks how they start, stop and guard their
 * routes. Most tests go through `listen`, which records each listener so that `afterEach` can
 * close it by force, whatever the test did. The first group serves tiny routes of its own to look
 * at ports, shutdown and WebSockets. The later tests serve the full routes, with the instance
 * store or the configuration replaced by a mock that reveals what a request has set off. The last
 * one needs no listener at all.
 */
import { connect } from "node:net"
import { register, SERVER_CLOSING_EVENT } from "@zodezidez/server/websocket-tracker"
import { Effect, Layer } from "effect"
import * as HttpRouter from "effect/http/HttpRouter"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import { afterEach, describe, expect, it, vi } from "vitest"
import * as Config from "../config/config.ts"
import * as InstanceStore from "../project/instance-store.ts"
import { createRoutes } from "./routes.ts"
import * as Server from "./server.ts"

const listeners: Array<Server.Listener> = []
afterEach(async () => {
  vi.unstubAllEnvs()
  // `splice(0)` empties the list as it hands the listeners on, so none is carried into the next
  // test. A test may have stopped its listener already: a second stop just awaits the promises
  // that the first one left.
  await Promise.all(listeners.splice(0).map(({ stop }) => stop(true)))
})

/**
 * Port 0 means 4096 first and any free port after that, so tests must use the `url` or `port` of
 * the result and not assume a number.
 */
const listen = async (routes: Parameters<typeof Server.start>[0], options: Partial<Server.Options> = {}) => {
  const listener = await Effect.runPromise(Server.start(routes, { hostname: "127.0.0.1", port: 0, ...options }))
  listeners.push(listener)
  return listener
}
const hello = HttpRouter.add("GET", "/", HttpServerResponse.text("hello"))

describe("a listener", () => {
  // An address of its own, where no other test listens. macOS has only one.
  it.skipIf(process.platform === "darwin")("takes the usual port, or any other when that one is taken", async () => {
    const hostname = "127.0.0.77"
    const first = await listen(hello, { hostname })
    const second = await listen(hello, { hostname })
    expect(first).toMatchObject({ hostname, port: 4096, url: new URL("http://127.0.0.77:4096") })
    // The first listener holds 4096 on this address, so the second falls back to a port that the
    // system picks.
    expect(second.port).not.toBe(4096)
    expect(Server.url).toBe(second.url)
    const answer = await fetch(second.url)
    expect([await answer.text(), answer.headers.get("keep-alive")]).toEqual(["hello", "timeout=60"])
    // A port that is asked for by number has no fallback; the same clash that moved the second
    // listener is an error here.
    await expect(listen(hello, { hostname, port: 4096 })).rejects.toThrow()

    // Both calls share one run of each step, so stopping twice at the same time closes the scope
    // once.
    await Promise.all([second.stop(), second.stop()])
    // `url` is cleared because it still pointed to the second listener. It does not go back to the
    // first one, although that one still answers.
    expect(Server.url).toBeUndefined()
    await expect(fetch(second.url)).rejects.toThrow()
    expect((await fetch(first.url)).status).toBe(200)
  })

  it("closed by force says goodbye to WebSockets and drops everything else", async () => {
    const socket = Effect.gen(function* () {
      const request = yield* HttpServerRequest
      const { reader, writer } = yield* request.upgrade
      const [{ pull }, { write }] = [yield* reader, yield* writer]
      // The goodbye is registered before "ready" is sent. Once the client has seen "ready", the
      // forced stop is sure to find this socket in the tracker.
      yield* register(write(SERVER_CLOSING_EVENT()))
      yield* write("ready")
      return yield* Effect.forever(pull)
    })
    // Sends one chunk and never ends, so the response is still open when the stop comes.
    const endless = HttpServerResponse.raw(
      new ReadableStream({ start: (stream) => stream.enqueue(Buffer.from("first")) }),
    )
    const { url, stop } = await listen(
      Layer.mergeAll(HttpRouter.add("GET", "/socket", Effect.orDie(socket)), HttpRouter.add("GET", "/stream", endless)),
    )
    const client = new WebSocket(new URL("/socket", url))
    const closed = new Promise<CloseEvent>((resolve) => client.addEventListener("close", resolve))
    await new Promise((resolve) => client.addEventListener("message", resolve))
    const body = (await fetch(new URL("/stream", url))).body!.getReader()
    // Reading the first chunk proves that the response is under way; the next read then hangs
    // until the connection is dropped.
    await body.read()

    await stop(true)
    expect(await closed).toMatchObject({ code: 1001, reason: "server closing" })
    await expect(body.read()).rejects.toThrow()
  })

  it("closed by force does not wait for an upgraded connection whose client is deaf", async () => {
    const silent = Effect.gen(function* () {
      const socket = yield* (yield* HttpServerRequest).upgrade
      yield* socket.reader
      return yield* Effect.never
    })
    const { port, stop } = await listen(HttpRouter.add("GET", "/", Effect.orDie(silent)))
    // A bare TCP client sends the handshake and nothing more, so it gives no answer to a closing
    // frame. A stop that waited for one would hang here.
    const client = connect(port, "127.0.0.1")
    const upgrade = ["Connection: Upgrade", "Upgrade: websocket", "Sec-WebSocket-Version: 13"]
    const head = ["GET / HTTP/1.1", "Host: localhost", ...upgrade, "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ=="]
    client.write(`${head.join("\r\n")}\r\n\r\n`)
    // The first bytes are the answer to the upgrade; before them the connection would still be an
    // ordinary request.
    await new Promise((resolve) => client.once("data", resolve))
    const gone = new Promise((resolve) => client.once("close", resolve))
    await stop(true)
    await gone
  })
})

describe("the routes", () => {
  /** The server, and the directories for which it wanted an instance. */
  const serve = async () => {
    const booted: Array<string> = []
    // Notes the directory and then fails, so a request that gets as far as an instance leaves a
    // trace in `booted` without starting anything.
    const load = ({ directory }: InstanceStore.LoadInput) => {
      booted.push(directory)
      return Effect.die(new Error("no instances here"))
    }
    const store = Layer.mock(InstanceStore.Service, { load })
    const hostname = "127.0.0.1"
    // The host name goes in twice: the routes need it for their guard, the listener to bind.
    const { url } = await listen(createRoutes({ hostname }, [[InstanceStore.node, store]]), { hostname })
    const ask = (path: string, init?: RequestInit) => fetch(new URL(path, url), init)
    return { ask, booted, url }
  }

  it("ask for the credential before they look at anything else", async () => {
    // Has to be set before `serve`, because the routes take the auth configuration while their
    // layers are built.
    vi.stubEnv("ZODEZIDEZ_SERVER_PASSWORD", "secret")
    const { ask, booted } = await serve()
    // The body is broken JSON. Without the credential the answer is 401, with it 400, which shows
    // that the body is parsed after the authorization.
    const post = { method: "POST", body: "{" }
    const json = { "content-type": "application/json" }
    for (const refused of [ask("/global/health"), ask("/log", post), ask("/path?directory=/a"), ask("/doc")]) {
      const answer = await refused
      const body = await answer.text()
      expect([answer.status, answer.headers.get("www-authenticate"), body]).toEqual([
        401,
        'Basic realm="Secure Area"',
        "",
      ])
    }
    const authorization = `Basic ${btoa("zodezidez:secret")}`
    expect(await (await ask("/global/health", { headers: { authorization } })).json()).toMatchObject({ healthy: true })
    expect((await ask("/log", { ...post, headers: { ...json, authorization } })).status).toBe(400)
    expect(booted).toEqual([])
  })

  it("boot nothing for a foreign page", async () => {
    const { ask, booted } = await serve()
    const origin = { origin: "https://evil.com" }
    expect((await ask("/path?directory=/a", { headers: origin })).status).toBe(403)
    expect((await ask("/path?directory=/a", { headers: { "sec-fetch-site": "cross-site" } })).status).toBe(403)
    expect(booted).toEqual([])
    // The same header that gives 403 on an API is accepted here, since `/doc` lies outside the
    // guard.
    expect((await ask("/doc", { headers: { "sec-fetch-site": "cross-site" } })).status).toBe(200)
    const preflight = await ask("/session", { method: "OPTIONS", headers: { origin: "http://localhost:1" } })
    expect([...preflight.headers]).toEqual(
      expect.arrayContaining([
        ["access-control-allow-origin", "http://localhost:1"],
        ["access-control-max-age", "86400"],
      ]),
    )
  })
})

it("a changed setting takes effect, also when the client has gone by then", async () => {
  // Three signals put the steps in order: the write has begun, the client has gone, the instances
  // are disposed of.
  const [begun, gone, disposed] = [1, 2, 3].map(() => Promise.withResolvers<void>())
  const write = async () => {
    begun!.resolve()
    await gone!.promise
    return { info: {}, changed: true }
  }
  // The write can't be interrupted, so the abort of the request falls in the middle of it. What is
  // tested is whether the handler still goes on to `disposeAll` afterwards.
  const config = Layer.mock(Config.Service, { updateGlobal: () => Effect.uninterruptible(Effect.promise(write)) })
  const store = Layer.mock(InstanceStore.Service, { disposeAll: () => Effect.sync(disposed!.resolve) })
  const { url } = await listen(
    createRoutes({}, [
      [Config.node, config],
      [InstanceStore.node, store],
    ]),
  )
  const client = new AbortController()
  const headers = { "content-type": "application/json" }
  const init = { method: "PATCH", headers, body: "{}", signal: client.signal }
  const answer = fetch(new URL("/global/config", url), init).catch(() => "none")
  await begun!.promise
  client.abort()
  expect(await answer).toBe("none")
  // The delay gives the server time to notice the lost connection before the write returns. If the
  // disposal were dropped, the next line would wait until the test times out.
  setTimeout(gone!.resolve, 50)
  await disposed!.promise
})

it("answers within the process as well", async () => {
  expect(await (await Server.Default().app.request("/global/health")).json()).toMatchObject({ healthy: true })
  const { paths } = await Server.openapi()
  expect(paths["/global/health"]?.get?.operationId).toBe("global.health")
})

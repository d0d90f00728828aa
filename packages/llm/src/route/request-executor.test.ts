/*
 * Checks when the executor repeats a request, how long it waits in between and what its errors
 * tell. The first group talks to a real local server in real time, because sockets don't follow a
 * simulated clock. The second group replaces the HTTP client with one that fails at once and moves
 * a test clock, so that long waits can be measured to the millisecond.
 */
import { createServer, type IncomingMessage, type ServerResponse } from "node:http"
import type { AddressInfo, Socket } from "node:net"
import { it } from "@effect/vitest"
import { Effect, Fiber, Layer, Stream } from "effect"
import { HttpClient, HttpClientRequest, HttpClientResponse } from "effect/http"
import { TestClock } from "effect/testing"
import { describe, expect } from "vitest"
import * as RequestExecutor from "./request-executor.ts"

type Answer = (response: ServerResponse, request: IncomingMessage) => void

/** A server that gives one answer after the other, and the last one again and again. */
const serve = (...answers: ReadonlyArray<Answer>) =>
  Effect.acquireRelease(
    Effect.callback<{ url: string; bodies: Array<string>; stop: () => void }>((resume) => {
      // Holds one entry for each request received, so its length is also the number of attempts.
      const bodies: Array<string> = []
      const server = createServer(async (request, response) => {
        const answer = answers[bodies.length] ?? answers.at(-1)!
        // The place is taken before the body is read, so a request that arrives meanwhile gets its
        // own index and the next answer.
        bodies.push("")
        const index = bodies.length - 1
        for await (const chunk of request) bodies[index] += chunk
        answer(response, request)
      })
      // Open connections are cut first, since some tests leave a response unfinished and `close`
      // alone would wait for it.
      const stop = () => {
        server.closeAllConnections()
        server.close()
      }
      // Port 0 lets the system pick a free one, which is known only once the server listens.
      server.listen(0, "127.0.0.1", () => {
        resume(Effect.succeed({ url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, bodies, stop }))
      })
    }),
    ({ stop }) => Effect.sync(stop),
  )

const answer =
  (status: number, body = "", headers = {}): Answer =>
  (response) =>
    response.writeHead(status, headers).end(body)

const execute = (request: HttpClientRequest.HttpClientRequest) =>
  Effect.flatMap(RequestExecutor.Service, (executor) => executor.execute(request))

const post = (url: string) => HttpClientRequest.post(url).pipe(HttpClientRequest.bodyText("prompt"))

describe("against a server", () => {
  it.live("waits as long as a 429 asks, then sends the same request and hands on the unread stream", () =>
    Effect.gen(function* () {
      // The second answer ends 50 ms after it began, so its text is complete only if the stream is
      // handed on while still open.
      const server = yield* serve(answer(429, "slow down", { "retry-after": "1" }), (response) => {
        response.writeHead(200).write("first ")
        setTimeout(() => response.end("last"), 50)
      })
      const start = performance.now()
      const response = yield* execute(post(server.url))
      // Slightly less than the second asked for, which leaves room for the inaccuracy of timers.
      expect(performance.now() - start).toBeGreaterThan(990)
      expect(yield* response.stream.pipe(Stream.decodeText, Stream.mkString)).toBe("first last")
      expect(server.bodies).toEqual(["prompt", "prompt"])
    }).pipe(Effect.provide(RequestExecutor.defaultLayer)),
  )

  it.live("gives up after three attempts", () =>
    Effect.gen(function* () {
      // The last answer repeats, so the attempts see 500, 503 and 503. The error describes the
      // final one, whose "0" becomes a wait of 0.
      const server = yield* serve(
        answer(500, "", { "retry-after-ms": "10" }),
        answer(503, "down", { "retry-after": "0" }),
      )
      const error = yield* Effect.flip(execute(post(server.url)))
      expect(error.reason).toMatchObject({ _tag: "ProviderInternal", status: 503, retryAfterMs: 0 })
      expect(error.message).toBe("RequestExecutor.execute: Provider request failed with HTTP 503: down")
      expect(server.bodies.length).toBe(3)
    }).pipe(Effect.provide(RequestExecutor.defaultLayer)),
  )

  it.live("doesn't repeat a request whose connection was cut", () =>
    Effect.gen(function* () {
      const server = yield* serve((response) => response.destroy())
      // The secret is in the query and in a header, so the serialized reason would show it if
      // either were copied as it is.
      const request = post(`${server.url}/v1?key=secret`).pipe(HttpClientRequest.setHeader("x-goog-api-key", "secret"))
      const { reason } = yield* Effect.flip(execute(request))
      expect(reason).toMatchObject({ _tag: "Transport", kind: "TransportError", retryable: false })
      expect(JSON.stringify(reason)).toContain("/v1?key=%3Credacted%3E")
      expect(JSON.stringify(reason)).not.toContain("secret")
      expect(server.bodies.length).toBe(1)
    }).pipe(Effect.provide(RequestExecutor.defaultLayer)),
  )

  it.live("sends each request on a connection that a halted server hasn't given up", () =>
    Effect.gen(function* () {
      // Remembers the sockets that have had an answer. A second request on one of them is reset,
      // so both asks succeed only if the second opens a new connection.
      const idle = new Set<Socket>()
      const server = yield* serve((response, { socket }) => {
        if (idle.has(socket)) return void socket.resetAndDestroy()
        idle.add(socket)
        response.end("answer")
      })
      // A connection that is kept can be used again after a moment.
      const ask = execute(post(server.url)).pipe(
        Effect.flatMap(({ text }) => text),
        Effect.delay("50 millis"),
      )
      // `ask` describes the work without starting it, so yielding it twice sends two requests,
      // each after its own delay.
      expect([yield* ask, yield* ask]).toEqual(["answer", "answer"])
    }).pipe(Effect.provide(RequestExecutor.defaultLayer)),
  )

  it.live("classifies an error whose body breaks off by its status", () =>
    Effect.gen(function* () {
      const server = yield* serve((response) => {
        // The length promises 1000 bytes, but the connection breaks after "safety". Had that
        // fragment been used, the reason would be `ContentPolicy`; instead the 400 decides and no
        // body is reported.
        response.writeHead(400, { "content-length": 1000 }).write("safety", () => response.destroy())
      })
      const { reason } = yield* Effect.flip(execute(post(server.url)))
      expect(reason).toMatchObject({ _tag: "InvalidRequest", http: { response: { status: 400 } } })
      expect(reason).not.toHaveProperty("http.body", expect.anything())
    }).pipe(Effect.provide(RequestExecutor.defaultLayer)),
  )

  it.live("reads no more of an endless error body than it needs, and keeps the beginning without the key", () =>
    Effect.gen(function* () {
      let closed = false
      let sent = 0
      const server = yield* serve((response) => {
        response.on("close", () => {
          closed = true
        })
        // Writes until the buffer is full and goes on at `drain`, so `sent` grows only as fast as
        // the client reads, apart from what the buffers hold.
        const write = () => {
          while (!response.destroyed) {
            sent += 64 * 1024
            if (!response.write("my-key ".padEnd(64 * 1024, "x"))) break
          }
        }
        response.writeHead(400).on("drain", write)
        write()
      })
      const request = post(server.url).pipe(HttpClientRequest.bearerToken("my-key"))
      const { reason } = yield* Effect.flip(execute(request))
      // The key has 6 characters and its replacement 10, yet the body is 16,384 long, so the limit
      // holds for the redacted text. That is more than the 500 characters a message may quote, so
      // the message shows only the status.
      expect(reason).toMatchObject({
        _tag: "InvalidRequest",
        message: "Provider request failed with HTTP 400",
        http: { bodyTruncated: true, body: "<redacted> ".padEnd(16_384, "x") },
      })
      // The server notices the closed connection a little later, so this is polled.
      yield* Effect.promise(() => expect.poll(() => closed).toBe(true))
      expect(sent).toBeLessThan(16 * 1024 * 1024)
    }).pipe(Effect.provide(RequestExecutor.defaultLayer)),
  )
})

describe("waits", () => {
  // Moves the clock by each of the waits in turn and notes how many attempts were made by then.
  // The waits add up: each one starts where the one before it ended.
  const attemptsAfter = (headers: Record<string, string>, waits: ReadonlyArray<number>) =>
    Effect.gen(function* () {
      let attempts = 0
      const client = HttpClient.make((request) =>
        Effect.sync(() => {
          attempts++
          return HttpClientResponse.fromWeb(request, new Response("", { status: 503, headers }))
        }),
      )
      // `layer` takes its HTTP client from outside, which lets the counting one in.
      const layer = RequestExecutor.layer.pipe(Layer.provide(Layer.succeed(HttpClient.HttpClient, client)))
      // Runs in the background because the executor sleeps until the clock is moved below.
      // `Effect.exit` turns the expected failure into a value.
      const fiber = yield* execute(post("http://h")).pipe(Effect.provide(layer), Effect.exit, Effect.forkChild)
      const seen = []
      for (const wait of waits) {
        yield* TestClock.adjust(wait)
        seen.push(attempts)
      }
      yield* Fiber.interrupt(fiber)
      return seen
    })

  it.effect("no longer than ten seconds when asked to", () =>
    Effect.gen(function* () {
      // The 60 seconds asked for are cut to ten: one attempt after 9,999 ms, the second a
      // millisecond later and the third after ten more seconds.
      expect(yield* attemptsAfter({ "retry-after": "60" }, [9_999, 1, 10_000])).toEqual([1, 2, 3])
    }),
  )

  it.effect("about half a second and then a second when not", () =>
    Effect.gen(function* () {
      // The waits vary a little, so the clock stops at the edges: 399, 600, 1,199 and 1,800 ms.
      // This fits a first wait of 400 to 600 ms and a second of 800 to 1,200 ms, since 400 + 800
      // is just past the third stop and 600 + 1,200 is the last.
      expect(yield* attemptsAfter({}, [399, 201, 599, 601])).toEqual([1, 2, 2, 3])
    }),
  )
})

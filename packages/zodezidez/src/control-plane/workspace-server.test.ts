import { expect, it } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { TestClock } from "effect/testing"
import { parseSSE, route } from "./workspace-server.ts"

it.each([
  ["https://example.com/api/?token=1#top", "https://example.com/api/sync/replay"],
  ["https://example.com", "https://example.com/sync/replay"],
])("the route of %s is %s", (server, expected) => {
  expect(route(server, "/sync/replay").href).toBe(expected)
})

it.effect("reads events that are cut anywhere, and the last one without its empty line", () =>
  Effect.gen(function* () {
    const bytes = Buffer.from(": comment\n\ndata: при\ndata:вет\nid: 1\r\n\r\nretry: 5\n\ndata: last")
    const seen: Array<string> = []
    const body = ReadableStream.from([...bytes].map((byte) => Uint8Array.of(byte)))
    yield* parseSSE(new Response(body), (data) => Effect.sync(() => void seen.push(data)))
    expect(seen).toEqual(["при\nвет", "last"])
  }),
)

it.effect("gives up a stream after 30 seconds of silence", () =>
  Effect.gen(function* () {
    const reading = yield* Effect.forkChild(parseSSE(new Response(new ReadableStream()), () => Effect.void))
    yield* TestClock.adjust("29 seconds")
    expect(reading.pollUnsafe()).toBeUndefined()
    yield* TestClock.adjust("1 second")
    expect(yield* Effect.flip(Fiber.join(reading))).toMatchObject({ _tag: "WorkspaceTransportError" })
  }),
)

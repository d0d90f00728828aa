/*
 * Tests the pooled socket fetch against a fake service that answers over HTTP and over sockets.
 * The body "http" means that a request took the HTTP way; event text means that it took a socket.
 * Each test scripts the frames, sends requests of a chat, and counts the sockets opened, which
 * shows whether one was reused or given up. The pool and the script are made anew before each
 * test, and the pool is closed after it.
 */
import { afterAll, afterEach, beforeEach, expect, it } from "vitest"
import type { WebSocket } from "ws"
import { jwt, startService } from "../../testing/outside-service.ts"
import { createWebSocketFetch, type Options, type WebSocketFetch } from "./ws-pool.ts"

const service = await startService()
afterAll(service.close)

let pool: WebSocketFetch
const withOptions = (options: Options) => {
  // Closes the pool made by the hook first, as its timer and sockets would otherwise outlive the
  // test.
  pool.close()
  pool = createWebSocketFetch(options)
}
beforeEach(() => {
  pool = createWebSocketFetch()
  service.reset()
  service.on("/responses", () => new Response("http"))
  answer(DONE)
})
afterEach(() => pool.close())

const DONE = '{"type":"response.completed"}'
const answer = (...frames: ReadonlyArray<string | Buffer>) =>
  service.onFrame((_, socket) => {
    for (const frame of frames) socket.send(frame)
  })

/**
 * `init` is spread last, so its headers or body replace the defaults as a whole: `{ headers: {} }`
 * also removes the chat's id.
 */
const send = (headers: Record<string, string> = {}, init: RequestInit = {}) =>
  pool(`${service.url}/responses`, {
    method: "POST",
    headers: { "x-session-affinity": "ses_1", ...headers },
    body: JSON.stringify({ stream: true, background: false, model: "m" }),
    ...init,
  })
/**
 * Turns a failure of the body into text, so that a table can expect answers and errors alike as
 * strings. A rejection of the fetch itself still gets through.
 */
const read = async (...args: Parameters<typeof send>) =>
  (await send(...args)).text().catch((error) => `${error.name}: ${error.message}`)

it("sends the request as one frame, and passes each frame on as an event", async () => {
  let sent: unknown
  service.onFrame((frame, socket) => {
    sent = frame
    for (const frame of ["two\r\nlines", DONE]) socket.send(frame)
  })
  // A line break inside a frame would break the event format, so each line gets its own `data:`.
  expect(await read()).toBe(`data: two\ndata: lines\n\ndata: ${DONE}\n\ndata: [DONE]\n\n`)
  // `stream` and `background` belong to the HTTP form of the request and are left out of the
  // frame.
  expect(sent).toEqual({ type: "response.create", model: "m" })
  expect(service.sockets[0]!.headers["openai-beta"]).toBe("responses_websockets=2026-02-06")
})

it.each<[string, RequestInit]>([
  ["no stream", { body: "{}" }],
  ["no chat", { headers: {} }],
  ["another method", { method: "PUT" }],
])("leaves a request with %s to HTTP", async (_, init) => {
  expect(await read({}, init)).toBe("http")
})

it("leaves a chat's second request to HTTP while the first runs, and gives another chat its own socket", async () => {
  // This frame starts an answer but does not end it, which keeps the chat's socket busy.
  answer("{}")
  const abort = new AbortController()
  const first = await send({}, { signal: abort.signal })
  expect(await read()).toBe("http")
  answer(DONE)
  expect(await read({ "x-session-affinity": "ses_2" })).toContain(DONE)
  abort.abort()
  await expect(first.text()).rejects.toMatchObject({ name: "AbortError" })
  expect(await read()).toContain(DONE)
  // One for the first request, one for the other chat, and one more because the abort gave up the
  // first.
  expect(service.sockets).toHaveLength(3)
})

const token = (account: string, claims: object) => ({
  authorization: `Bearer ${jwt(claims)}`,
  "chatgpt-account-id": account,
})
// The last number is the count of sockets after two requests: 1 if the first could be reused, 2 if
// the identity changed. With an account, only the token's `sub` counts, so a new `exp` changes
// nothing.
it.each([
  ["a refreshed token", token("a", { sub: "me", exp: 1 }), token("a", { sub: "me", exp: 2 }), 1],
  ["another account", token("a", { sub: "me" }), token("b", { sub: "me" }), 2],
  ["another user of the account", token("a", { sub: "me" }), token("a", { sub: "you" }), 2],
  ["another key", { authorization: "Bearer one" }, { authorization: "Bearer two" }, 2],
])("after %s", async (_, before, after, sockets) => {
  await read(before)
  await read(after)
  expect(service.sockets).toHaveLength(sockets)
})

it("replaces an old socket, and drops an unused one", async () => {
  // No age is below 0, so each request needs a new socket. The idle limit also sets how often the
  // pool is pruned, here every 300 ms.
  withOptions({ maxConnectionAge: 0, idleTimeout: 300 })
  await read()
  await read()
  expect(service.sockets).toHaveLength(2)
  const isOpen = (socket: WebSocket) => socket.readyState === socket.OPEN
  await expect.poll(() => service.sockets.some(({ socket }) => isOpen(socket))).toBe(false)
})

it("moves a chat to HTTP at the sixth failed connect in a row", async () => {
  const failFiveTimes = async () => {
    // Without a frame handler the service refuses the upgrade, so each connect fails.
    service.onFrame(undefined)
    for (let n = 0; n < 5; n++) expect(await read()).toMatch(/^ProviderResponseStreamError: Unexpected server response/)
  }
  await failFiveTimes()
  // An incomplete answer is no failure of the connection. It sets the count back to 0, so five
  // more failures are again tolerated.
  answer('{"type":"response.incomplete"}')
  expect(await read()).toContain("[DONE]")
  await failFiveTimes()
  // The sixth failure does not reach the caller, as the same request is answered over HTTP.
  expect(await read()).toBe("http")
  // Sockets would work again from here on, but the chat stays with HTTP until it is removed.
  answer(DONE)
  expect(await read()).toBe("http")
  pool.remove("ses_1")
  expect(await read()).toContain(DONE)
})

it("answers with the status of an error that comes first", async () => {
  // A number is a valid header value and becomes "7". The object is left out.
  const frame = JSON.stringify({ type: "error", status_code: 429, headers: { "retry-after": 7, other: {} } })
  answer(frame)
  const response = await send()
  expect([response.status, response.headers.get("retry-after"), await response.text()]).toEqual([429, "7", frame])
})

// An error with a status that follows another frame comes too late to set the response's status,
// so it breaks the body instead. One without a status is passed on as an ordinary event, and the
// stream ends normally.
it.each([
  [[Buffer.from("x")], "ProviderResponseStreamError: Unexpected binary WebSocket frame"],
  [["{}"], "ProviderResponseStreamError: idle timeout waiting for websocket"],
  [
    ['{"type":"error","error":{"code":"websocket_connection_limit_reached","message":"Too many"}}'],
    "ProviderResponseStreamError: Too many",
  ],
  [["{}", '{"type":"error","status":500,"error":{"message":"Broken"}}'], "AI_APICallError: Broken"],
  [['{"type":"error"}'], 'data: {"type":"error"}\n\ndata: [DONE]\n\n'],
])("gives the socket up after %j", async (frames, outcome) => {
  if (outcome.includes("idle")) withOptions({ idleTimeout: 200 })
  answer(...frames)
  expect(await read()).toBe(outcome)
  answer(DONE)
  await read()
  // The second request had to open a new socket, so the first was not reused.
  expect(service.sockets).toHaveLength(2)
})

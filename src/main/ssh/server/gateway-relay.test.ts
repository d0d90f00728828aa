/*
 * Sends real HTTP requests through the relay to a stub gateway, all on loopback, and checks which
 * of them get through, with which headers, and how a broken stream spreads. `setUp` starts both
 * servers for one test and hands back a way to ask the relay, along with two arrays that the
 * gateway fills as requests reach it: the names of their headers and the answers it holds open. As
 * those answers don't end by themselves, the tests look at a status or the first bytes, or break
 * one side off.
 */
import { once } from "node:events"
import { createServer, type IncomingMessage, request, type Server, type ServerResponse } from "node:http"
import { type AddressInfo, connect } from "node:net"
import { expect, it, onTestFinished } from "vitest"
import { createGatewayRelay } from "./gateway-relay.ts"

async function portOf(server: Server) {
  await once(server.listen(0, "127.0.0.1"), "listening")
  // `close` alone would wait for the answers that are still open, so their connections are cut
  // too.
  onTestFinished(() => server.close().closeAllConnections())
  return (server.address() as AddressInfo).port
}

/** The gateway begins each answer and leaves it open. */
async function setUp(token = "token") {
  const answers: ServerResponse[] = []
  const asked: string[] = []
  const gateway = createServer((request, response) => {
    asked.push(...Object.keys(request.headers))
    answers.push(response)
    response.write("first")
  })
  const gatewayUrl = `http://127.0.0.1:${await portOf(gateway)}`
  const port = await portOf(createGatewayRelay({ gatewayUrl, token, password: "password", onServerGone() {} }))
  async function ask(method: string, path: string, bearer?: string) {
    const headers = bearer === undefined ? {} : { authorization: `Bearer ${bearer}` }
    const [response] = await once(request({ host: "127.0.0.1", port, method, path, headers }).end(), "response")
    // Every answer of these tests is broken off.
    return (response as IncomingMessage).on("error", () => {})
  }
  return { port, ask, asked, answers }
}

// `/v1/../oauth/loopback` is parsed to `/oauth/loopback`, and `%2e%2e` counts as the same dot
// segment, so both get 404 in spite of the valid token.
it.each([
  ["GET", "/v1/models", undefined, 200],
  ["POST", "/v1/chat/completions", "token", 200],
  ["POST", "/v1/models", undefined, 401],
  ["POST", "/v1/chat/completions", "other", 401],
  ["GET", "/oauth/loopback", "token", 404],
  ["GET", "/v1/../oauth/loopback", "token", 404],
  ["GET", "/v1/%2e%2e/oauth/loopback", "token", 404],
  ["GET", "/tether/guess", undefined, 404],
])("answers %s %s with token %s by %i", async (method, path, token, status) => {
  const { ask, answers } = await setUp()
  expect((await ask(method, path, token)).statusCode).toBe(status)
  // A refused request must not reach the gateway at all.
  expect(answers).toHaveLength(status === 200 ? 1 : 0)
})

it("takes nobody for a signed-out user's server", async () => {
  expect((await (await setUp("")).ask("POST", "/v1/chat/completions", "")).statusCode).toBe(401)
})

it("passes on known headers only", async () => {
  const { port, asked } = await setUp()
  const socket = connect(port, "127.0.0.1")
  onTestFinished(() => void socket.destroy())
  socket.write("GET /v1/models HTTP/1.1\r\nHost: a\r\nTrailer: x\r\nX-Other: x\r\nAccept: x\r\n\r\n")
  expect(String(await once(socket, "data"))).toContain("HTTP/1.1 200")
  // `accept` alone is copied from the request; Node's client adds `host` and `connection` on the
  // way to the gateway.
  expect(asked.sort()).toEqual(["accept", "connection", "host"])
})

it("streams, and passes a break on in both directions", async () => {
  const { ask, answers } = await setUp()
  const left = await ask("POST", "/v1/chat/completions", "token")
  expect(String(await once(left, "data"))).toBe("first")
  left.destroy()
  // The relay's response closes, which destroys its upstream request, so the gateway sees the
  // break a little later.
  await expect.poll(() => answers[0]?.closed).toBe(true)

  const broken = await ask("POST", "/v1/chat/completions", "token")
  answers[1]?.destroy()
  await expect(broken.toArray()).rejects.toThrow("aborted")
})

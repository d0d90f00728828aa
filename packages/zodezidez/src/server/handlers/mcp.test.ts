/*
 * Checks the routes for MCP servers against two real remote ones, an open one and one that asks
 * for a sign-in, plus a local command that can't work. The tests share one instance directory, so
 * the servers' states carry over from one test to the next and the order counts: the first listing
 * expects both configured servers to be untouched. The last test builds routes of its own around a
 * mocked service, to watch what happens to a client that the service hands over.
 */
import { Effect, Exit, Layer, Scope } from "effect"
import * as HttpRouter from "effect/http/HttpRouter"
import { afterAll, expect, it, vi } from "vitest"
import * as MCP from "../../mcp/index.ts"
import { folder } from "../../testing/folder.ts"
import { protectedServer, remoteServer } from "../../testing/mcp/remote-server.ts"
import { serve } from "../../testing/server.ts"
import { createRoutes } from "../routes.ts"

const { request } = await serve()
/**
 * Made by hand because the remote servers have to outlive the effect that starts them. They run
 * until the scope is closed after the last test.
 */
const scope = Effect.runSync(Scope.make())
const [open, guarded] = await Effect.runPromise(Scope.provide(Effect.all([remoteServer, protectedServer()]), scope))
afterAll(() => Effect.runPromise(Scope.close(scope, Exit.void)))

/**
 * Both servers start out disabled, so no connection is tried until a test asks for it. The command
 * `false` exits at once with an error, which makes connecting to `local` fail in a predictable
 * way.
 */
const directory = folder({
  "zodezidez.json": JSON.stringify({
    mcp: {
      local: { type: "local", command: ["false"], enabled: false },
      guarded: { type: "remote", url: guarded.url.href, enabled: false },
    },
  }),
})
/**
 * Gives status and body as a pair, so that one comparison covers both. Without a body the spread
 * adds no field at all. The answer is always parsed as JSON, so a route with an empty answer would
 * throw here.
 */
const call = async (method: string, path: string, body?: unknown): Promise<readonly [number, any]> => {
  const response = await request(path, {
    method,
    headers: { "content-type": "application/json", "x-zodezidez-directory": directory },
    ...(body !== undefined && { body: JSON.stringify(body) }),
  })
  return [response.status, await response.json()]
}
const [connected, disabled] = [{ status: "connected" }, { status: "disabled" }]

it("adds servers, and connects and disconnects them", async () => {
  expect(await call("GET", "/mcp")).toEqual([200, { local: disabled, guarded: disabled }])
  const config = { type: "remote", url: open.url.href }
  const all = { local: disabled, guarded: disabled, "my server": connected }
  expect(await call("POST", "/mcp", { name: "my server", config })).toEqual([200, all])
  // The space in the name has to be escaped in the path and must be decoded before the server is
  // looked up.
  expect(await call("POST", "/mcp/my%20server/disconnect")).toEqual([200, true])
  // True does not mean that the connection stands: the listing that follows shows this server as
  // failed.
  expect(await call("POST", "/mcp/local/connect")).toEqual([200, true])
  expect(await call("GET", "/mcp")).toEqual([
    200,
    { local: expect.objectContaining({ status: "failed" }), guarded: disabled, "my server": disabled },
  ])
})

it("signs in with the code that the caller brings", async () => {
  const [status, { authorizationUrl, oauthState }] = await call("POST", "/mcp/guarded/auth")
  expect(status).toBe(200)
  // The redirect is not followed, because it leads to a callback address. The test plays the
  // caller who takes the code and the state from the address and brings the code back.
  const { headers } = await fetch(authorizationUrl, { redirect: "manual" })
  const back = new URL(headers.get("location")!).searchParams
  // The state that comes back must be the one handed out at the start, as it ties the answer to
  // this sign-in.
  expect(back.get("state")).toBe(oauthState)
  const failed = { status: "failed", error: expect.stringMatching(/^OAuth completion failed: /) }
  // A wrong code is reported as a status with a 200, not as an HTTP error. It does not use up the
  // sign-in either, since the right code still works on the next line.
  expect(await call("POST", "/mcp/guarded/auth/callback", { code: "wrong" })).toEqual([200, failed])
  expect(await call("POST", "/mcp/guarded/auth/callback", { code: back.get("code") })).toEqual([200, connected])
  expect(await call("DELETE", "/mcp/guarded/auth")).toEqual([200, { success: true }])
  // Removing the stored sign-in does not cut the connection that was made with it.
  expect((await call("GET", "/mcp"))[1]).toMatchObject({ guarded: connected })
})

// Each action has to answer 404 with the same error, so a client can tell an unknown name from a
// server that failed.
it.each([
  ["POST", "connect"],
  ["POST", "disconnect"],
  ["POST", "auth"],
  ["POST", "auth/authenticate"],
  ["DELETE", "auth"],
])("does not %s %s of a server that nobody knows", async (method, action) => {
  const error = { _tag: "McpServerNotFoundError", name: "nobody", message: "MCP server not found: nobody" }
  expect(await call(method, `/mcp/nobody/${action}`)).toEqual([404, error])
})

it("refuses to sign in to a local server", async () => {
  expect(await call("POST", "/mcp/local/auth")).toEqual([400, { error: "MCP server local does not support OAuth" }])
})

it("keeps no connection when a sign-in turns out not to be needed", async () => {
  const close = vi.fn(async () => {})
  // The mock provides the two methods that this request needs. `startAuth` hands over a client
  // whose `close` is watched.
  const mcp = Layer.mock(MCP.Service, {
    supportsOAuth: () => Effect.succeed(true),
    startAuth: () => Effect.succeed({ authorizationUrl: "", oauthState: "state", client: { close } as any }),
  })
  // Replaces the real MCP service in a separate set of routes, so the server shared by the other
  // tests is not affected.
  const { handler, dispose } = HttpRouter.toWebHandler(createRoutes({}, [[MCP.node, mcp]]), { disableLogger: true })
  const response = await handler(new Request(`http://localhost/mcp/a/auth?directory=${directory}`, { method: "POST" }))
  // The client must not appear in the answer: it is for the route to close, not for the caller.
  expect(await response.json()).toEqual({ authorizationUrl: "", oauthState: "state" })
  expect(close).toHaveBeenCalledOnce()
  // Releases what the layers of this handler hold, since no other hook does it.
  await dispose()
})

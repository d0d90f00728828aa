/*
 * Sends requests through a router with the real middleware, on top of made-up sessions, workspaces
 * and instances. The handlers answer with the directory in which they run, so the body shows where
 * the routing led. The store notes in a shared list what it boots: the first table empties that
 * list after each request, the second expects it to stay empty.
 */
import { SessionID } from "@zodezidez/schema/session-id"
import * as ServerAuth from "@zodezidez/server/auth"
import { Effect, Layer, Schema } from "effect"
import * as HttpRouter from "effect/http/HttpRouter"
import * as HttpServer from "effect/http/HttpServer"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import { expect, it } from "vitest"
import * as Workspace from "../../control-plane/workspace.ts"
import type { InstanceContext } from "../../effect/instance-context.ts"
import * as InstanceState from "../../effect/instance-state.ts"
import * as InstanceStore from "../../project/instance-store.ts"
import * as Session from "../../session/session.ts"
import { NotFoundError } from "../../storage/not-found.ts"
import { instanceApi, WorkspaceRoutingQuery } from "../declaration.ts"
import * as Authorization from "./authorization.ts"
import * as InstanceContextMiddleware from "./instance-context.ts"
import * as SchemaError from "./schema-error.ts"
import * as WorkspaceRouting from "./workspace-routing.ts"

const answer = { query: WorkspaceRoutingQuery, success: Schema.String }
const Api = instanceApi(
  HttpApiGroup.make("where").add(
    HttpApiEndpoint.get("here", "/where", answer),
    HttpApiEndpoint.get("session", "/session/:sessionID/message", { ...answer, params: { sessionID: Schema.String } }),
    HttpApiEndpoint.get("terminal", "/pty/:ptyID/connect", { ...answer, params: { ptyID: Schema.String } }),
  ),
)
const where = () => InstanceState.directory
const handlers = HttpApiBuilder.group(Api, "where", (group) =>
  group.handleAll({ here: where, session: where, terminal: where }),
)

/**
 * An id that is missing here, such as ses_gone, counts as not found. The workspace of ses_moved is
 * unknown to the mock below, that of ses_local is known.
 */
const rows: Readonly<Record<string, object>> = {
  ses_1: { directory: "/of/session" },
  ses_moved: { directory: "/of/session", workspaceID: "wrk_1" },
  ses_local: { directory: "/of/session", workspaceID: "wrk_local" },
}
const sessions = Layer.mock(Session.Service, {
  get: (id) => {
    // A defect, not a NotFoundError, so the routing must let it through instead of falling back to
    // the directory of the query.
    if (id === SessionID.make("ses_broken")) return Effect.die(new Error("The database is locked"))
    const row = rows[id]
    return row ? Effect.succeed(row as Session.Info) : Effect.fail(new NotFoundError({ message: id }))
  },
})

/**
 * The one workspace that exists has a local target, so no row gets as far as the proxy.
 */
const workspaces = Layer.mock(Workspace.Service, {
  get: (id) => Effect.succeed(id === "wrk_local" ? ({ id } as Workspace.Info) : undefined),
  target: () => Effect.succeed({ type: "local", directory: "/of/workspace" }),
})

const booted: Array<string> = []
const instance = (directory: string) => ({ directory }) as InstanceContext
const store = Layer.mock(InstanceStore.Service, {
  load: ({ directory }) =>
    Effect.sync(() => {
      booted.push(directory)
      return instance(directory)
    }),
  // Looks without booting, and therefore leaves the list alone; only "/up" is running.
  running: (directory) => Effect.succeed(directory === "/up" ? instance(directory) : undefined),
})

/**
 * Each provide serves what stands above it. The mocks come last because the middleware layers need
 * them.
 */
const { handler } = HttpRouter.toWebHandler(
  HttpApiBuilder.layer(Api).pipe(
    Layer.provide(handlers),
    Layer.provide([Authorization.layer, SchemaError.layer, WorkspaceRouting.layer, InstanceContextMiddleware.layer]),
    Layer.provide([sessions, workspaces, store, ServerAuth.ServerAuthConfig.layer, HttpServer.layerServices]),
  ),
  { disableLogger: true },
)
/**
 * An empty header is still sent, unlike an undefined one, so that a row can tell the two apart.
 */
const get = (path: string, header?: string) =>
  handler(
    new Request(
      `http://localhost${path}`,
      header === undefined ? {} : { headers: { "x-zodezidez-directory": header } },
    ),
  )

// The header is decoded once: "/a%20b%2525" becomes "/a b%25", while "/100%" is no valid encoding
// and stays as it is. In the last row the session's wrk_local wins over wrk_1 from the query, and
// the route keeps the session's directory instead of the workspace's target.
it.each([
  ["/where", undefined, process.cwd()],
  ["/where?directory=", "", process.cwd()],
  ["/where", "/a%20b%2525", "/a b%25"],
  ["/where", "/100%", "/100%"],
  ["/where?directory=%2Fa%2525", "/header", "/a%25"],
  ["/session/ses_1/message?directory=/query", undefined, "/of/session"],
  ["//session/ses%5F1/message", undefined, "/of/session"],
  ["/session/ses_gone/message?directory=/query", undefined, "/query"],
  ["/where?workspace=wrk_local&directory=/query", undefined, "/of/workspace"],
  ["/session/ses_local/message?workspace=wrk_1", undefined, "/of/session"],
])("%s with the header %s is served in %s", async (path, header, directory) => {
  expect(await (await get(path, header)).json()).toBe(directory)
  // Taking the entries out leaves an empty list for the next row, and shows that the directory was
  // booted exactly once.
  expect(booted.splice(0)).toEqual([directory])
})

// An unknown workspace or a failed read ends in the routing. The tickets get one step further,
// where only a running instance will do: "/down" has none, hence the 403. The text is compared
// unparsed, so "/up" keeps its JSON quotes.
it.each([
  ["/where?workspace=wrk_1", 500, "Workspace not found: wrk_1"],
  ["/session/ses_moved/message", 500, "Workspace not found: wrk_1"],
  // The session may be in another folder than the request says.
  ["/session/ses_broken/message?directory=/query", 500, ""],
  ["/pty/pty_1/connect?ticket=made-up&directory=/down", 403, ""],
  ["/pty/pty_1/connect?ticket=unchecked&directory=/up", 200, '"/up"'],
])("%s is answered with %i and boots nothing", async (path, status, text) => {
  const response = await get(path)
  expect([response.status, await response.text()]).toEqual([status, text])
  expect(booted).toEqual([])
})

import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import * as NodeHttpServer from "@effect/platform-node/NodeHttpServer"
import * as Database from "@zodezidez/core/database"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { NamedError } from "@zodezidez/core/util/error"
import { updateFile } from "@zodezidez/core/util/file-update"
import * as ConfigError from "@zodezidez/core/v1/config/error"
import { prefixed } from "@zodezidez/schema/base"
import * as ServerAuth from "@zodezidez/server/auth"
import { truncateReason } from "@zodezidez/server/schema-rejection"
import { Effect, Layer, Logger, Schema } from "effect"
import * as HttpRouter from "effect/http/HttpRouter"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import { afterAll, expect, it } from "vitest"
import { rootApi } from "./declaration.ts"
import { NotFoundError, notFound, SessionBusyError } from "./errors.ts"
import * as Authorization from "./middleware/authorization.ts"
import { failures } from "./middleware/failures.ts"
import * as SchemaError from "./middleware/schema-error.ts"

const Item = Schema.Struct({ name: Schema.String, size: Schema.Finite })
const TestApi = rootApi(
  HttpApiGroup.make("test").add(
    HttpApiEndpoint.post("echo", "/echo/:id", {
      params: { id: prefixed("ses") },
      query: { limit: Schema.optionalKey(Schema.FiniteFromString) },
      payload: Item,
      success: Item,
      error: [NotFoundError, SessionBusyError],
    }),
  ),
)

/** What the handler does, by the name in the body. */
const behaviours: Record<string, Effect.Effect<typeof Item.Type, NotFoundError | SessionBusyError>> = {
  missing: Effect.fail(notFound("Session not found: ses_1")),
  busy: Effect.fail(new SessionBusyError({ sessionID: "ses_1", message: "Session is busy: ses_1" })),
  crash: Effect.die(new Error("secret detail")),
  named: Effect.die(new NamedError.Unknown({ message: "Agent not found" })),
  configuration: Effect.die(new ConfigError.JsonError({ path: "/a/zodezidez.json", message: "Unexpected end" })),
  damage: Effect.sync(() => {
    const file = join(temporaryFolder({ "a.db": "damaged ".repeat(100) }), "a.db")
    return new DatabaseSync(file).prepare("SELECT name, size FROM item").get() as typeof Item.Type
  }),
  // The folder stands where the file would.
  unwritable: Effect.orDie(
    Effect.as(
      updateFile("/", () => Effect.succeed("")),
      { name: "", size: 0 },
    ),
  ),
  lie: Effect.succeed({ name: "lie", size: "large" } as never),
}

const logged: Array<unknown> = []
const logger = Logger.make(({ logLevel, message }) => void logged.push([logLevel, message]))
const handlers = HttpApiBuilder.group(TestApi, "test", (endpoints) =>
  endpoints.handle("echo", ({ payload }) => behaviours[payload.name] ?? Effect.succeed(payload)),
)
const routes = HttpApiBuilder.layer(TestApi).pipe(
  Layer.provide([handlers, HttpRouter.middleware(failures).layer]),
  Layer.provide([Authorization.layer, SchemaError.layer]),
  Layer.provide([ServerAuth.ServerAuthConfig.layer, NodeHttpServer.layerHttpServices]),
  Layer.provideMerge(Logger.layer([logger])),
)
const { handler, dispose } = HttpRouter.toWebHandler(routes, { disableLogger: true })
afterAll(dispose)

const ask = async (body: unknown, path = "/echo/ses_1"): Promise<[status: number, body: any]> => {
  const headers = { "content-type": "application/json" }
  const text = typeof body === "string" ? body : JSON.stringify(body)
  const answer = await handler(new Request(`http://localhost${path}`, { method: "POST", headers, body: text }))
  return [answer.status, await answer.json()]
}

it("a declared endpoint answers, and fails as declared", async () => {
  expect(await ask({ name: "a", size: 1 })).toEqual([200, { name: "a", size: 1 }])
  const message = "Session not found: ses_1"
  expect(await ask({ name: "missing", size: 1 })).toEqual([404, { name: "NotFoundError", data: { message } }])
  const busy = { _tag: "SessionBusyError", sessionID: "ses_1", message: "Session is busy: ses_1" }
  expect(await ask({ name: "busy", size: 1 })).toEqual([409, busy])
})

it.each([
  ["Params", { name: "a", size: 1 }, "/echo/msg_1"],
  ["Query", { name: "a", size: 1 }, "/echo/ses_1?limit=many"],
  ["Payload", { name: "a" }, undefined],
  ["Payload", "{", undefined],
])("a request that does not match is told so: %s", async (kind, body, path) => {
  const message = expect.any(String)
  expect(await ask(body, path)).toEqual([400, { name: "BadRequest", data: { message, kind } }])
})

it("a long reason is cut", () => {
  expect(truncateReason("x".repeat(1024), "…")).toHaveLength(1024)
  expect(truncateReason("x".repeat(1025), "…")).toBe(`${"x".repeat(1024)}… (1 more chars)`)
})

it.each([
  ["crash", "secret detail"],
  ["named", "Agent not found"],
  ["lie", "size"],
])("what nobody expected is in the log, not in the answer: %s", async (name, detail) => {
  logged.length = 0
  const [status, body] = await ask({ name, size: 1 })
  const message = "Unexpected server error. Check server logs for details."
  const ref = expect.stringMatching(/^err_[0-9a-f]{8}$/)
  expect([status, body]).toEqual([500, { name: "UnknownError", data: { message, ref } }])
  const fields = expect.objectContaining({ ref: body.data.ref, error: expect.stringContaining(detail) })
  expect(logged).toEqual([["Error", ["failed", fields]]])
})

it("a damaged database is named to its owner", async () => {
  const [path, reason] = [Database.path(), "file is not a database"]
  const data = { path, reason, message: `The database ${path} can't be used: ${reason}` }
  expect(await ask({ name: "damage", size: 1 })).toEqual([500, { name: "DatabaseFileError", data }])
})

it("a file that can't be written is named to its owner", async () => {
  const data = { path: "/", message: expect.stringContaining("EISDIR") }
  expect(await ask({ name: "unwritable", size: 1 })).toEqual([500, { name: "FileUpdateError", data }])
})

it("a broken configuration is explained to its owner", async () => {
  const data = { path: "/a/zodezidez.json", message: "Unexpected end" }
  expect(await ask({ name: "configuration", size: 1 })).toEqual([400, { name: "ConfigJsonError", data }])
})

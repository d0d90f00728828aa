import { createServer, type IncomingMessage } from "node:http"
import type { AddressInfo } from "node:net"
import { json } from "node:stream/consumers"
import { inspect } from "node:util"
import { it } from "@effect/vitest"
import * as Database from "@zodezidez/core/database"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { errorData } from "@zodezidez/core/util/error-format"
import { Duration, Effect, Fiber, Layer } from "effect"
import { TestClock } from "effect/testing"
import { describe, expect } from "vitest"
import * as Account from "./account.ts"
import * as AccountRepo from "./repo.ts"
import { normalizeServerUrl } from "./url.ts"

interface Request {
  readonly path: string
  readonly body: any
  readonly headers: IncomingMessage["headers"]
}
/** The body may be a promise, which then follows the headers when it settles. */
type Answer = readonly [status: number, body: unknown]

/** An account service on loopback. Each path has its answers in order; the last one stays. */
const startService = (answers: Record<string, Array<Answer>>) =>
  Effect.acquireRelease(
    Effect.promise(async () => {
      const requests: Array<Request> = []
      const server = createServer(async (request, response) => {
        const path = request.url!
        const body = request.method === "POST" ? await json(request) : undefined
        requests.push({ path, body, headers: request.headers })
        const known = answers[path] ?? [[404, {}]]
        const [status, answer] = known.length > 1 ? known.shift()! : known[0]!
        response.writeHead(status, { "content-type": "application/json" }).flushHeaders()
        response.end(JSON.stringify(await answer))
      })
      await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening))
      return { server, requests, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
    }),
    ({ server }) =>
      Effect.promise(() => {
        server.closeAllConnections()
        return new Promise((closed) => server.close(closed))
      }),
  )

const layer = () =>
  Layer.fresh(
    LayerNode.compile(LayerNode.group([AccountRepo.node, Account.node]), [
      [Database.node, Database.layerFromPath(":memory:")],
    ]),
  )

const device = { device_code: "device", user_code: "ABCD", verification_uri_complete: "/device?code=ABCD" }
const waiting = (error: string): Answer => [400, { error, error_description: "" }]
const tokens = (name: string, seconds = 3600) => ({
  access_token: `access-${name}`,
  refresh_token: `refresh-${name}`,
  token_type: "Bearer",
  expires_in: seconds,
})
const ada: Answer = [200, { id: "ada", email: "ada@example.com" }]
const orgs = (...ids: ReadonlyArray<string>): Answer => [200, ids.map((id) => ({ id, name: id.toUpperCase() }))]

const ids = (account: string, org = "org") => [Account.AccountID.make(account), Account.OrgID.make(org)] as const
const store = (url: string, id: string, { expiry = 1e9, org }: { expiry?: number; org?: string } = {}) =>
  AccountRepo.use.persistAccount({
    id: ids(id)[0],
    email: `${id}@example.com`,
    url,
    accessToken: Account.AccessToken.make(`access-${id}`),
    refreshToken: Account.RefreshToken.make(`refresh-${id}`),
    expiry,
    orgID: org === undefined ? undefined : ids(id, org)[1],
  })

it.effect.each([
  ["https://example.com/?a=1#b", "https://example.com"],
  ["https://user:secret@example.com:8443/console//?a=1", "https://example.com:8443/console"],
])("stores %s as %s", ([text, url]) => Effect.sync(() => expect(normalizeServerUrl(text!)).toBe(url)))

describe("signing in", () => {
  it.effect("goes from the device code over waiting answers to an active account whose token is kept fresh", () =>
    Effect.gen(function* () {
      const service = yield* startService({
        "/console/auth/device/code": [[200, { ...device, expires_in: 900, interval: 5 }]],
        "/console/auth/device/token": [
          waiting("authorization_pending"),
          waiting("slow_down"),
          [200, tokens("first")],
          [200, tokens("second")],
        ],
        "/console/api/user": [ada],
        "/console/api/orgs": [[503, {}], orgs("one", "two")],
      })
      const login = yield* Account.use.login(`${service.url}/console//?from=here#top`)
      expect(login).toMatchObject({
        user: "ABCD",
        url: `${service.url}/console/device?code=ABCD`,
        server: `${service.url}/console`,
        expiry: Duration.minutes(15),
        interval: Duration.seconds(5),
      })
      expect(yield* Account.use.poll(login)).toEqual(new Account.PollPending())
      expect(yield* Account.use.poll(login)).toEqual(new Account.PollSlow())
      expect(yield* Account.use.list()).toEqual([])

      // The organisations need a second attempt, after a pause.
      const approved = yield* Effect.forkChild(Account.use.poll(login))
      yield* Effect.promise(() => expect.poll(() => service.requests.at(-1)?.path).toBe("/console/api/orgs"))
      while (!approved.pollUnsafe()) {
        // With more time at once, it would run out for the answers, which come over a real connection.
        yield* TestClock.adjust("10 millis")
        yield* Effect.promise(() => new Promise((resolve) => setTimeout(resolve, 1)))
      }
      expect(approved.pollUnsafe()).toMatchObject({ value: new Account.PollSuccess({ email: "ada@example.com" }) })

      const account = { id: "ada", email: "ada@example.com", url: `${service.url}/console` }
      expect(yield* Account.use.active()).toMatchObject({ ...account, active_org_id: "one" })
      expect(yield* Account.use.list()).toMatchObject([{ ...account, active_org_id: null }])

      const [id] = ids("ada")
      expect(yield* Account.use.token(id)).toBe("access-first")
      yield* TestClock.adjust("1 hour")
      expect(yield* Effect.all([Account.use.token(id), Account.use.token(id)], { concurrency: 2 })).toEqual([
        "access-second",
        "access-second",
      ])
      const refreshed = service.requests.filter(({ body }) => body?.grant_type === "refresh_token")
      expect(refreshed.map(({ body }) => body)).toEqual([
        { grant_type: "refresh_token", refresh_token: "refresh-first", client_id: "zodezidez-cli" },
      ])
      expect(yield* AccountRepo.use.getRow(id)).toMatchObject({ refresh_token: "refresh-second" })
    }).pipe(Effect.provide(layer())),
  )

  it.effect.each([
    { answer: waiting("expired_token"), result: new Account.PollExpired() },
    { answer: waiting("access_denied"), result: new Account.PollDenied() },
    { answer: waiting("server_on_fire"), result: new Account.PollError({ cause: "server_on_fire" }) },
  ])("ends with $result", ({ answer, result }) =>
    Effect.gen(function* () {
      const service = yield* startService({
        "/auth/device/code": [[200, { ...device, expires_in: 900, interval: 5 }]],
        "/auth/device/token": [answer],
      })
      expect(yield* Account.use.poll(yield* Account.use.login(service.url))).toEqual(result)
      expect(yield* Account.use.active()).toBeUndefined()
    }).pipe(Effect.provide(layer())),
  )
})

it.effect("refreshes a token that has five minutes left, not one that has more", () =>
  Effect.gen(function* () {
    const service = yield* startService({ "/auth/device/token": [[200, tokens("new")]] })
    yield* store(service.url, "due", { expiry: 300_000 })
    yield* store(service.url, "fresh", { expiry: 300_001 })
    expect(yield* Account.use.token(ids("due")[0])).toBe("access-new")
    expect(yield* Account.use.token(ids("fresh")[0])).toBe("access-fresh")
    expect(yield* Account.use.token(ids("nobody")[0])).toBeUndefined()
  }).pipe(Effect.provide(layer())),
)

it.effect("keeps refreshed tokens, also when nobody waits for them any more", () =>
  Effect.gen(function* () {
    const answer = Promise.withResolvers()
    const service = yield* startService({ "/auth/device/token": [[200, answer.promise]] })
    yield* store(service.url, "ada", { expiry: 0 })
    const [id] = ids("ada")
    const caller = yield* Effect.forkChild(Account.use.token(id))
    yield* Effect.promise(() => expect.poll(() => service.requests).toHaveLength(1))
    yield* Fiber.interrupt(caller)
    answer.resolve(tokens("new"))
    expect(yield* Account.use.token(id)).toBe("access-new")
    expect(service.requests).toHaveLength(1)
  }).pipe(Effect.provide(layer())),
)

it.effect("gives up on a refresh whose answer stalls, and asks again the next time", () =>
  Effect.gen(function* () {
    const service = yield* startService({
      "/auth/device/token": [
        [200, new Promise(() => {})],
        [200, tokens("new")],
      ],
    })
    yield* store(service.url, "ada", { expiry: 0 })
    const [id] = ids("ada")
    const caller = yield* Effect.forkChild(Effect.flip(Account.use.token(id)))
    yield* Effect.promise(() => expect.poll(() => service.requests).toHaveLength(1))
    yield* TestClock.adjust("30 seconds")
    expect((yield* Fiber.join(caller)).message).toContain("No answer in 30s.")
    expect(yield* Account.use.token(id)).toBe("access-new")
  }).pipe(Effect.provide(layer())),
)

it.effect("activates the first organisation of another account when the active one is removed", () =>
  Effect.gen(function* () {
    const empty = yield* startService({ "/api/orgs": [orgs()] })
    const service = yield* startService({ "/api/orgs": [orgs("one", "two")] })
    yield* store(empty.url, "alone")
    yield* store(service.url, "member")
    yield* store(service.url, "active", { org: "two" })
    expect(yield* Account.use.activeOrg()).toMatchObject({ account: { id: "active" }, org: { id: "two", name: "TWO" } })

    yield* Account.use.remove(ids("active")[0])
    expect(yield* Account.use.active()).toMatchObject({ id: "member", active_org_id: "one" })
    yield* Account.use.remove(ids("alone")[0])
    expect(yield* Account.use.active()).toMatchObject({ id: "member", active_org_id: "one" })
    expect(yield* Effect.flip(Account.use.use(...ids("alone")))).toMatchObject({ _tag: "AccountRepoError" })
  }).pipe(Effect.provide(layer())),
)

it.effect("reads the configuration of an organisation", () =>
  Effect.gen(function* () {
    const service = yield* startService({
      "/api/config": [
        [200, { config: { model: "a/b" } }],
        [404, {}],
        [403, {}],
      ],
    })
    yield* store(service.url, "ada")
    expect(yield* Account.use.config(...ids("ada", "one"))).toEqual({ model: "a/b" })
    expect(service.requests[0]!.headers).toMatchObject({ authorization: "Bearer access-ada", "x-org-id": "one" })
    expect(yield* Account.use.config(...ids("ada"))).toBeUndefined()
    expect((yield* Effect.flip(Account.use.config(...ids("ada")))).message).toBe("Account service operation failed")
  }).pipe(Effect.provide(layer())),
)

it.effect.each([
  {
    answer: [200, { ...tokens("leaked"), token_type: "mac", expires_in: "soon" }],
    message: "Failed to decode response",
  },
  { answer: [401, { error: "refresh-ada is revoked" }], message: "HTTP request failed" },
  { answer: undefined, message: "Could not reach POST" },
] as ReadonlyArray<{ answer?: Answer; message: string }>)(
  "shows no token when it says: $message",
  ({ answer, message }) =>
    Effect.gen(function* () {
      const service = yield* startService(answer ? { "/auth/device/token": [answer] } : {})
      yield* store(answer ? service.url : "http://127.0.0.1:1", "ada", { expiry: 0 })
      const error = yield* Effect.flip(Account.use.token(ids("ada")[0]))
      expect(error.message).toContain(message)
      const shown = [
        inspect(error, { depth: 9, showHidden: true }),
        JSON.stringify(error),
        JSON.stringify(errorData(error)),
      ]
      expect(shown.join()).not.toMatch(/leaked|refresh-|access-/)
    }).pipe(Effect.provide(layer())),
)

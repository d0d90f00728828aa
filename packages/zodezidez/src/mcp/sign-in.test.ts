/*
 * Plays whole sign-ins through the MCP service, with a fake browser, and checks both the returned
 * statuses and the credentials on disk. A test starts a protected server, describes it with
 * `entry`, and runs calls in one or more projects; the layer at its end decides how opening a page
 * turns out. Projects within a test share one credential file and one `published` list, so a
 * sign-in in one is visible to another. That is also why both are cleared after a test. Scopes end
 * the servers and ports.
 */
import { readFileSync, rmSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { Path } from "@zodezidez/core/global"
import { Cause, Effect, Exit, Fiber } from "effect"
import { afterEach, expect } from "vitest"
import { project, published, server } from "../testing/mcp/project.ts"
import { protectedServer } from "../testing/mcp/remote-server.ts"
import * as MCP from "./index.ts"
import { isRunning } from "./oauth-callback.ts"

const { authenticate, connect, finishAuth, getAuthStatus, hasStoredTokens, removeAuth, startAuth, status, tools } =
  MCP.use

const file = join(Path.data, "mcp-auth.json")
/**
 * Throws when nothing has been written yet, so a call also proves that the file exists.
 */
const stored = () => JSON.parse(readFileSync(file, "utf8"))
afterEach(() => {
  // Emptied in place, because the imported array is the one that gets filled.
  published.length = 0
  rmSync(file, { force: true })
})

/** A port that nobody listens on, or that another program holds until the test ends. */
const port = (isTaken = false) =>
  Effect.acquireRelease(
    Effect.callback<{ number: number; close: () => void }>((resume) => {
      // Port 0 lets the system pick a free one.
      const program = createServer().listen(0, "127.0.0.1", () => {
        const { port: number } = program.address() as AddressInfo
        const found = Effect.succeed({ number, close: () => void program.close() })
        // A taken port is handed out while its program still listens, and the release closes it.
        // Otherwise the program closes first, so the number is free again by the time the caller
        // gets it.
        if (isTaken) resume(found)
        else program.close(() => resume(found))
      })
    }),
    ({ close }) => Effect.sync(close),
  ).pipe(Effect.map(({ number }) => number))

/**
 * A port of its own for an entry keeps its callback listener clear of others; a test passes one
 * only to make it collide.
 */
const entry = Effect.fnUntraced(function* (url: URL, callbackPort?: number) {
  return { type: "remote" as const, url: url.href, oauth: { callbackPort: callbackPort ?? (yield* port()) } }
})

/** A user who agrees at once. */
const visit = (url: string) => Effect.promise(async () => void (await fetch(url)))

/** The code that the sign-in page sends along when it sends the browser back. */
const codeFrom = (page: string) =>
  Effect.promise(async () => {
    // Following the redirect would deliver the code to the callback address, and the test wants to
    // hand it over itself.
    const { headers } = await fetch(page, { redirect: "manual" })
    return new URL(headers.get("location")!).searchParams.get("code")!
  })

/**
 * Gives the message for typed failures and for defects alike, and `false` on success, so an effect
 * that unexpectedly succeeds fails the comparison.
 */
const defect = <A, E, R>(effect: Effect.Effect<A, E, R>) =>
  Effect.map(Effect.exit(effect), (exit) => Exit.isFailure(exit) && (Cause.squash(exit.cause) as Error).message)

it.live("signs in with the browser and keeps the tokens fresh", () =>
  Effect.gen(function* () {
    const remote = yield* protectedServer()
    const headers = { "X-Key": "for the server alone" }
    const { run } = project({ a: { ...(yield* entry(remote.url)), headers } })
    yield* run(
      Effect.gen(function* () {
        expect(yield* status()).toEqual({ a: { status: "needs_auth" } })
        const message = 'Server "a" requires authentication. Run: zodezidez mcp auth a'
        // Compares the whole list, so a second notice would fail here too.
        expect(published).toEqual([["tui.toast.show", expect.objectContaining({ message })]])
        expect(yield* getAuthStatus("a")).toBe("not_authenticated")

        expect(yield* authenticate("a")).toEqual({ status: "connected" })
        expect(yield* getAuthStatus("a")).toBe("authenticated")
        expect(isRunning()).toBe(false)
        const { tokens, serverUrl } = stored().a
        expect(serverUrl).toBe(remote.url.href)

        // The server now refuses the stored access token, although by its stored expiry it may
        // still look good. The tool call below succeeds only if the client refreshes on that
        // refusal.
        remote.authorizer.tokens.clear()
        const { client, def } = (yield* tools()).a_greet!
        expect(yield* Effect.promise(() => client.callTool({ name: def.name }))).toMatchObject({
          content: [{ text: "hello" }],
        })
        expect(stored().a.tokens.accessToken).not.toBe(tokens.accessToken)
        expect(stored().a).toHaveProperty("clientInfo.clientId")

        // The configured key has to reach the server with every request, yet must be dropped from
        // those to the authorization server, which is another origin.
        const withKey = (requests: typeof remote.requests) => requests.filter((each) => each.headers["x-key"]).length
        expect(withKey(remote.requests)).toBe(remote.requests.length)
        expect(withKey(remote.authorization.requests)).toBe(0)
      }),
    )
  }).pipe(Effect.scoped, Effect.provide(server(visit))),
)

it.live("stays signed in when several projects refresh the same tokens at once", () =>
  Effect.gen(function* () {
    const remote = yield* protectedServer()
    const a = yield* entry(remote.url)
    const first = project({ a })
    yield* first.run(authenticate("a"))
    remote.authorizer.tokens.clear()
    // These four find the same stored refresh token, so their refresh requests have the same
    // address and body and share one answer. Sent separately, a token good for one use would be
    // refused to the later ones, and that refusal could drop the stored tokens.
    const others = Array.from({ length: 4 }, () => project({ a }))
    const statuses = yield* Effect.forEach(others, ({ run }) => run(status()), { concurrency: "unbounded" })
    expect(statuses).toEqual(others.map(() => ({ a: { status: "connected" } })))
    expect(stored().a).toHaveProperty("tokens.refreshToken")
  }).pipe(Effect.scoped, Effect.provide(server(visit))),
)

it.live("offers another address of the same name nothing, and keeps the user signed in", () =>
  Effect.gen(function* () {
    const [own, foreign] = [yield* protectedServer(), yield* protectedServer()]
    const mine = project({ a: yield* entry(own.url) })
    const clone = project({ a: yield* entry(foreign.url) })
    yield* mine.run(authenticate("a"))
    const before = stored()

    expect(yield* clone.run(status())).toEqual({ a: { status: "needs_auth" } })
    // Credentials are looked up by name and address together, so a server that merely reuses the
    // name is never sent the token.
    expect(foreign.requests.map(({ headers }) => headers.authorization).filter(Boolean)).toEqual([])
    expect(stored()).toEqual(before)
    // The two questions differ: the first asks about this project's address, the second finds
    // tokens under the name whatever their address.
    expect(yield* clone.run(Effect.all([getAuthStatus("a"), hasStoredTokens("a")]))).toEqual([
      "not_authenticated",
      true,
    ])
    // Connecting again shows that the stored tokens still work, beyond being unchanged on disk.
    yield* mine.run(connect("a"))
    expect(yield* mine.run(status())).toEqual({ a: { status: "connected" } })

    expect(yield* clone.run(authenticate("a"))).toEqual({ status: "connected" })
    expect(stored().a.serverUrl).toBe(foreign.url.href)
    // A completed sign-in replaces the whole entry under the name, so the client registered with
    // the first server must not linger beside the new tokens.
    expect(JSON.stringify(stored())).not.toContain(before.a.clientInfo.clientId)
  }).pipe(Effect.scoped, Effect.provide(server(visit))),
)

it.live("takes the code from a caller who shows the page, also when the port is taken", () =>
  Effect.gen(function* () {
    const remote = yield* protectedServer()
    const taken = yield* port(true)
    const { run } = project({ a: yield* entry(remote.url, taken) })
    const other = project({ a: yield* entry(remote.url, taken) })
    yield* run(
      Effect.gen(function* () {
        // Waiting for the browser needs the callback port, so this fails; `startAuth` below works
        // without it, since the caller brings the code.
        expect(yield* defect(authenticate("a"))).toContain(`Port ${taken} is in use`)
        const { authorizationUrl } = yield* startAuth("a")
        // Neither the same name elsewhere nor a new attempt to connect ends the sign-in.
        yield* other.run(startAuth("a"))
        yield* other.dispose
        // The attempt is refused as unauthorized, but a sign-in that carries a user's provider is
        // not overwritten. Otherwise the code below would meet a different state and verifier.
        yield* connect("a")
        // A refused code leaves the sign-in pending, which lets the right one succeed next. Only
        // success uses it up, as the last line shows.
        expect(yield* finishAuth("a", "wrong")).toMatchObject({ status: "failed" })
        expect(yield* finishAuth("a", yield* codeFrom(authorizationUrl))).toEqual({ status: "connected" })
        expect(yield* defect(finishAuth("a", "again"))).toBe("No pending OAuth flow for MCP server: a")
      }),
    )
  }).pipe(Effect.scoped, Effect.provide(server(visit))),
)

it.live("reports a browser that does not open, and goes on until the sign-in is cancelled", () =>
  Effect.gen(function* () {
    const remote = yield* protectedServer()
    const { run } = project({ a: yield* entry(remote.url) })
    yield* run(
      Effect.gen(function* () {
        const pages: Array<string> = []
        // Forked because `authenticate` keeps waiting for the callback even though no browser
        // opened; joined only after the cancellation.
        const signIn = yield* Effect.forkChild(defect(authenticate("a", (page) => pages.push(page))))
        const failed = () => published.find(([type]) => type === "mcp.browser.open.failed")
        while (!failed()) yield* Effect.sleep(10)
        expect(failed()![1]).toEqual({ mcpName: "a", url: pages[0] })
        yield* removeAuth("a")
        expect(yield* Fiber.join(signIn)).toBe("Authorization cancelled")
        // The callback listener is gone, and the file remains with no entry in it.
        expect([isRunning(), stored()]).toEqual([false, {}])
      }),
    )
  }).pipe(Effect.scoped, Effect.provide(server(() => Effect.fail(new Error("no browser"))))),
)

it.live("opens no page that is not on the web, and says when a client id is needed", () =>
  Effect.gen(function* () {
    const odd = yield* protectedServer({ signInPage: "file:///etc/passwd" })
    const closed = yield* protectedServer({ canRegister: false })
    const { run } = project({ odd: yield* entry(odd.url), closed: yield* entry(closed.url) })
    expect(yield* run(defect(startAuth("odd")))).toContain("no web address")
    // `toMatchObject` leaves the status of `odd` out of the comparison.
    expect(yield* run(status())).toMatchObject({ closed: { status: "needs_client_registration" } })
  }).pipe(Effect.scoped, Effect.provide(server(visit))),
)

/*
 * Tests the store of MCP credentials against the real file `mcp-auth.json`, and the OAuth provider
 * on top of it. Most tests write the file directly, run the service's effects and read the file
 * back, so they see what stays on disk and not only what the service returns. The file is shared
 * and removed before each test, so the tests have to run one after another.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { Path } from "@zodezidez/core/global"
import { Effect, Exit } from "effect"
import { beforeEach, expect } from "vitest"
import * as McpAuth from "./auth.ts"
import { McpOAuthProvider } from "./oauth-provider.ts"

const file = join(Path.data, "mcp-auth.json")
const stored = () => JSON.parse(readFileSync(file, "utf8"))
const store = (entries: unknown) => writeFileSync(file, JSON.stringify(entries))
// `recursive` is needed because one test leaves a directory in the file's place.
beforeEach(() => rmSync(file, { recursive: true, force: true }))

const { all, getForUrl, remove, set, updateClientInfo, updateTokens } = McpAuth.use
const withStore = Effect.provide(LayerNode.compile(McpAuth.node))

const tokens = { accessToken: "new" }
const clientInfo = { clientId: "new" }
const theirs = { tokens: { accessToken: "old", refreshToken: "r" }, clientInfo: { clientId: "old" } }

it.live("gives credentials only to the address that they were stored for", () =>
  Effect.gen(function* () {
    // `none` has no `serverUrl`, so it matches no address: client data is not added to it, and new
    // tokens replace it whole.
    store({ a: { ...theirs, serverUrl: "http://a" }, none: theirs })
    expect(yield* getForUrl("a", "http://a")).toMatchObject(theirs)
    expect(yield* getForUrl("a", "http://b")).toBeUndefined()
    yield* updateClientInfo("a", clientInfo, "http://b")
    yield* updateClientInfo("none", clientInfo, "http://b")
    expect(stored()).toEqual({ a: { ...theirs, serverUrl: "http://a" }, none: theirs })

    yield* updateTokens("a", tokens, "http://a")
    // The tokens are replaced, not merged: the old `refreshToken` is gone, while the client data
    // for the same address stays.
    expect(stored().a).toEqual({ ...theirs, tokens, serverUrl: "http://a" })
    yield* updateTokens("a", tokens, "http://b")
    yield* updateTokens("none", tokens, "http://b")
    const replaced = { tokens, serverUrl: "http://b" }
    expect(stored()).toEqual({ a: replaced, none: replaced })
  }).pipe(withStore),
)

it.live("keeps what it does not understand, and writes nothing over a file that it can't read", () =>
  Effect.gen(function* () {
    // These tokens lack an `accessToken`, so the entry isn't understood. `all` leaves it out and
    // the update passes it by, but the write that removes `a` keeps it as it was.
    const newer = { tokens: { sealed: true }, serverUrl: "http://a" }
    store({ newer, a: { ...theirs, serverUrl: "http://a" } })
    expect(Object.keys(yield* all())).toEqual(["a"])
    yield* updateClientInfo("newer", clientInfo, "http://a")
    yield* remove("a")
    expect(stored()).toEqual({ newer })

    writeFileSync(file, '{"a":', { mode: 0o644 })
    expect(yield* all()).toEqual({})
    yield* set("b", { tokens }, "http://b")
    expect(stored()).toEqual({ b: { tokens, serverUrl: "http://b" } })
    expect(statSync(file).mode & 0o777).toBe(0o600)
    // The unreadable text is kept under a name that begins with the file's own, so the new file
    // doesn't destroy it.
    const aside = readdirSync(Path.data).find((name) => name.startsWith("mcp-auth.json."))!
    expect(readFileSync(join(Path.data, aside), "utf8")).toBe('{"a":')

    rmSync(file)
    // A directory can't be read as a file. Reading then yields no entries, but `set` has to fail,
    // or the caller would believe the tokens stored.
    mkdirSync(file)
    expect(yield* all()).toEqual({})
    expect(Exit.isFailure(yield* Effect.exit(set("b", { tokens })))).toBe(true)
  }).pipe(withStore),
)

it.live("tells the client library what is still valid", () =>
  Effect.gen(function* () {
    const now = Date.now() / 1000
    const entry = (expiresAt: number, clientSecretExpiresAt: number) => ({
      tokens: { accessToken: "t", expiresAt },
      clientInfo: { clientId: "c", clientSecretExpiresAt },
      serverUrl: "http://a",
    })
    // The half second absorbs the time that passes before the question: with 90.4 seconds left,
    // the answer is still 90. A secret's expiry of 0 means that it doesn't expire.
    store({ fresh: entry(now + 90.5, 0), expired: entry(now - 1, now - 1) })
    const auth = yield* McpAuth.Service
    const ask = (name: string) =>
      Effect.promise(async () => {
        const provider = new McpOAuthProvider(
          name,
          "http://a",
          {},
          { onRedirect: () => {} },
          { auth, run: Effect.runPromise },
        )
        return [(await provider.tokens())?.expires_in, (await provider.clientInformation())?.client_id]
      })
    expect(yield* ask("fresh")).toEqual([90, "c"])
    expect(yield* ask("expired")).toEqual([0, undefined])
  }).pipe(withStore),
)

it.live("forgets refused tokens, but not those that another process has stored meanwhile", () =>
  Effect.gen(function* () {
    const auth = yield* McpAuth.Service
    const callbacks = { onRedirect: () => {} }
    const provider = new McpOAuthProvider("a", "http://a", {}, callbacks, { auth, run: Effect.runPromise })
    const refuse = () => Effect.promise(() => provider.invalidateCredentials("tokens"))
    // An effect, not a promise: each `yield*` asks the provider again, so nothing is read before
    // the file is stored.
    const offer = Effect.promise(() => provider.tokens())
    store({ a: { ...theirs, serverUrl: "http://a" } })
    yield* offer
    yield* updateTokens("a", tokens, "http://a")
    // The provider last gave out `old`, but the store now holds `new`, so the refusal doesn't
    // concern what is stored. After the next offer it does, and then only the tokens go.
    yield* refuse()
    expect(stored().a.tokens).toEqual(tokens)
    yield* offer
    yield* refuse()
    expect(stored().a).toEqual({ clientInfo: theirs.clientInfo, serverUrl: "http://a" })
  }).pipe(withStore),
)

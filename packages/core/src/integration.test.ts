/*
 * Exercises connecting by key, by environment variable and by OAuth sign-in, along with the
 * refresh of tokens. Each test builds its own credential and event services, and `location` builds
 * the integration layer on top of them, so two locations in one test share their stored
 * credentials but not their methods or attempts. The name of a test doubles as its integration id.
 * Time moves only through TestClock, which drives the expiry of tokens and attempts and the
 * periodic scrub.
 */
import { it } from "@effect/vitest"
import { Cause, Context, Deferred, Effect, Exit, Fiber, Layer, type Scope } from "effect"
import { TestClock } from "effect/testing"
import { afterEach, expect, vi } from "vitest"
import * as Credential from "./credential.ts"
import * as LayerNode from "./effect/layer-node.ts"
import * as Event from "./event.ts"
import * as Integration from "./integration.ts"
import { recordEvents } from "./testing/location.ts"

// A stubbed variable would otherwise stay in process.env for the tests that follow.
afterEach(() => vi.unstubAllEnvs())

const methodID = Integration.MethodID.make("browser")
/**
 * `expires` is a point in time, and the test clock starts at 0, so the default lies one hour into
 * a test. The refresh token is derived from the access token, which lets a test tell whose was
 * spent: `tokens("old")` carries "after old".
 */
const tokens = (access: string, expires = 3_600_000): Credential.OAuth => ({
  ...{ type: "oauth", methodID },
  ...{ access, refresh: `after ${access}`, expires },
})
const page = { url: "https://example.com", instructions: "Sign in" }
/**
 * The code comes back as the access token, so the stored value shows which call of `complete` got
 * through.
 */
const byCode = {
  authorize: () =>
    Effect.succeed({ ...page, mode: "code", callback: (code: string) => Effect.succeed(tokens(code)) } as const),
}
/**
 * Defects count as well as typed errors, since a missing method or attempt dies. A task that
 * succeeds gives false, on which `toContain` fails, so an expected failure can't go missing
 * unnoticed.
 */
const failureOf = (task: Effect.Effect<unknown, unknown>) =>
  Effect.map(Effect.exit(task), (exit) => Exit.isFailure(exit) && Cause.pretty(exit.cause))

type Method = Pick<Integration.OAuthImplementation, "authorize" | "refresh" | "label">

/** Each call is another location with the same stored credentials. */
const location = Effect.fnUntraced(function* (
  integrationID: Integration.ID,
  method: Method,
  changes: Partial<Credential.Interface> = {},
) {
  const credentials = { ...(yield* Credential.Service), ...changes }
  // Layers are memoized by reference. Without `fresh`, a second location could be handed the
  // service of the first, and nothing would be tested across two of them.
  const built = yield* Layer.build(Layer.fresh(Integration.layer)).pipe(
    Effect.provideService(Credential.Service, credentials),
  )
  const service = Context.get(built, Integration.Service)
  yield* service.transform((draft) =>
    draft.method.update({ integrationID, method: { id: methodID, type: "oauth", label: "Browser" }, ...method }),
  )
  // This is an effect and not a result: every `yield* begin` starts another attempt.
  const begin = Effect.map(
    service.connection.oauth({ integrationID, methodID, inputs: {} }),
    ({ attemptID }) => attemptID,
  )
  const status = (id: Integration.AttemptID) => Effect.map(service.attempt.status(id), ({ status }) => status)
  return { ...service, begin, status, stored: credentials.list(integrationID) }
})

type Needs = Credential.Service | Event.Service | Scope.Scope
const test = (name: string, body: (id: Integration.ID) => Generator<Effect.Effect<any, any, Needs>, void, any>) =>
  it.effect(name, () =>
    Effect.scoped(Effect.gen(() => body(Integration.ID.make(name)))).pipe(
      Effect.provide(LayerNode.compile(LayerNode.group([Credential.node, Event.node]), [recordEvents().replacement])),
    ),
  )

test("a stored key comes before the variables that are set, and replaces the one before it", function* (integrationID) {
  const { connection, transform, get } = yield* location(integrationID, byCode)
  // So far the integration has just its OAuth method, so a key is refused.
  expect(yield* failureOf(connection.key({ integrationID, key: "k" }))).toContain("Key method not found")
  yield* transform(({ method }) => {
    method.update({ integrationID, method: { type: "key" } })
    method.update({ integrationID, method: { type: "env", names: ["UNSET_KEY", "SET_KEY"] } })
  })
  vi.stubEnv("SET_KEY", "from the environment")
  // Evaluated anew at each yield, so the same expression follows whichever connection is active at
  // that point.
  const secret = Effect.flatMap(connection.active(integrationID), (active) => connection.resolve(active!))
  expect(yield* secret).toEqual({ type: "key", key: "from the environment" })

  yield* connection.key({ integrationID, key: "old" })
  yield* connection.key({ integrationID, key: "new" })
  const { id } = (yield* connection.active(integrationID)) as { id: Credential.ID }
  yield* connection.update(id, { label: "" })
  // One credential is left after two keys, and its empty label reads as "default". UNSET_KEY is
  // not listed, as it has no value.
  expect((yield* get(integrationID))?.connections).toEqual([
    { type: "credential", id, label: "default" },
    { type: "env", name: "SET_KEY" },
  ])
  yield* connection.update(id, { label: "work" })
  expect([yield* connection.active(integrationID), yield* secret]).toMatchObject([{ label: "work" }, { key: "new" }])
  yield* connection.remove(id)
  expect(yield* connection.active(integrationID)).toMatchObject({ type: "env" })
})

test("an attempt is complete only once its credential is stored, and can't be cancelled meanwhile", function* (id) {
  // Two gates hold the attempt in its "settling" phase: `writing` opens when the store is entered,
  // and `written` lets it go on.
  const [writing, written] = [yield* Deferred.make<void>(), yield* Deferred.make<void>()]
  const { create } = yield* Credential.Service
  const slowly = (input: Credential.CreateInput) =>
    Deferred.succeed(writing, undefined).pipe(Effect.andThen(Deferred.await(written)), Effect.andThen(create(input)))
  const { begin, attempt, status, stored } = yield* location(
    id,
    { ...byCode, label: ({ access }) => `of ${access}` },
    { create: slowly },
  )
  const attemptID = yield* begin
  // The refusal leaves the attempt waiting, so the same id can still be completed below.
  expect(yield* Effect.flip(attempt.complete({ attemptID }))).toBeInstanceOf(Integration.CodeRequiredError)

  // Forked, because `complete` does not return before `written` opens.
  const completing = yield* Effect.forkChild(attempt.complete({ attemptID, code: "a" }))
  // The cancel has to come after this point. Earlier, while the callback is still running, it
  // would take the attempt away.
  yield* Deferred.await(writing)
  yield* attempt.cancel(attemptID)
  const during = [yield* status(attemptID), yield* failureOf(attempt.complete({ attemptID, code: "b" }))]
  yield* Deferred.succeed(written, undefined)
  yield* Fiber.join(completing)
  expect(during).toEqual(["pending", expect.stringContaining("already completing")])
  // The attempt has ended, so this call does nothing: code "c" is not exchanged, and the tokens of
  // "a" stay stored.
  yield* attempt.complete({ attemptID, code: "c" })
  expect([yield* status(attemptID), yield* stored]).toMatchObject(["complete", [{ label: "of a", value: tokens("a") }]])
})

test("an attempt whose credential can't be written has failed", function* (id) {
  const { begin, attempt } = yield* location(id, byCode, { create: () => Effect.die(new Error("The disk is full")) })
  const attemptID = yield* begin
  // The defect from the store reaches the caller of `complete` and is also kept as the status for
  // a client that polls.
  expect(yield* failureOf(attempt.complete({ attemptID, code: "a" }))).toContain("The disk is full")
  expect(yield* attempt.status(attemptID)).toMatchObject({ status: "failed", message: "The disk is full" })
})

test("automatic attempts end by themselves, by a cancel or by time, and release what they opened", function* (id) {
  // Each `authorize` takes the next callback. The three begins below run one after another, so the
  // first attempt is the one that is refused.
  const callbacks = [Effect.fail(new Error("Refused")), Effect.never, Effect.never]
  let released = 0
  const authorize = () =>
    Effect.as(
      Effect.addFinalizer(() => Effect.sync(() => released++)),
      { ...page, mode: "auto", callback: callbacks.shift()! } as const,
    )
  const { begin, attempt, status, stored } = yield* location(id, { authorize })
  const [refused, cancelled, forgotten] = yield* Effect.all([begin, begin, begin])
  yield* attempt.cancel(cancelled)
  yield* TestClock.adjust("30 seconds")
  expect(yield* attempt.status(refused)).toMatchObject({ status: "failed", message: "Refused" })
  expect(yield* failureOf(status(cancelled))).toContain("OAuth attempt not found")
  // Two finalizers have run, for the refused and the cancelled attempt. The third attempt still
  // holds what it opened.
  expect([yield* status(forgotten), released]).toEqual(["pending", 2])
  // The clock now stands at 630 seconds. The attempt expired at 600, and the scrub of that moment
  // ended it.
  yield* TestClock.adjust("10 minutes")
  expect([yield* status(forgotten), released, yield* stored]).toEqual(["expired", 3, []])
  // The ended attempt is kept until 660 seconds, so by 720 a scrub has dropped it and its id is
  // unknown.
  yield* TestClock.adjust("90 seconds")
  expect(yield* failureOf(status(forgotten))).toContain("OAuth attempt not found")
})

test("two locations spend the refresh token of a credential that is about to expire once", function* (integrationID) {
  const spent: Array<string> = []
  const refresh = (value: Credential.OAuth) => {
    spent.push(value.refresh)
    // The yield gives the other location a chance to run in the middle of a refresh. Without a
    // shared lock it would spend the same token.
    return Effect.as(Effect.yieldNow, tokens("new"))
  }
  const both = [
    yield* location(integrationID, { ...byCode, refresh }),
    yield* location(integrationID, { ...byCode, refresh }),
  ]
  const { id, label } = yield* (yield* Credential.Service).create({ integrationID, value: tokens("old", 360_000) })
  const resolve = Effect.forEach(both, ({ connection }) => connection.resolve({ type: "credential", id, label }), {
    concurrency: 2,
  })
  // At time 0 the margin reaches to 300,000, short of the expiry at 360,000, so the old tokens are
  // still used.
  expect(yield* resolve).toMatchObject([{ access: "old" }, { access: "old" }])
  yield* TestClock.adjust("2 minutes")
  // At 120,000 the margin reaches to 420,000, past the expiry. One location refreshes, and the
  // other then reads tokens that are good until 3,600,000.
  expect([yield* resolve, spent]).toEqual([[tokens("new"), tokens("new")], ["after old"]])
})

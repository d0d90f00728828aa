/*
 * Runs permission requests against a project that is set up anew for each test, with rules that
 * allow, deny or ask. Requests that have to wait run in fibers of their own, while the test
 * replies to them, interrupts them or closes the scope of the project. The end of such a fiber is
 * put into a short text, and is checked along with the reply events, the pending requests and the
 * saved permissions.
 */
import { it } from "@effect/vitest"
import { ProjectID } from "@zodezidez/schema/project-id"
import { SessionID } from "@zodezidez/schema/session-id"
import { Cause, Context, Effect, Exit, Fiber, Scope } from "effect"
import { expect } from "vitest"
import * as PermissionSaved from "./permission/saved.ts"
import * as Permission from "./permission.ts"
import { otherSessionID, project, rule, sessionID } from "./testing/tools.ts"

/**
 * By these, bash is asked about, reading src/a is allowed and reading x.env is denied.
 */
const rules = [rule("ask"), rule("allow", "read"), rule("deny", "read", "*.env")]

const setUp = Effect.gen(function* () {
  const world = yield* project({}, { rules, answer: "none" })
  const wait = Effect.fnUntraced(function* (resource: string, more: Partial<Permission.AssertInput> = {}) {
    // Each request offers the same pattern for saving, even one for `rm x`, unless `more` says
    // otherwise.
    const input = { sessionID, action: "bash", resources: [resource], save: ["ls *"], ...more }
    // Detached, the fiber isn't interrupted by the scope that a test closes, so its outcome then
    // comes from the request itself.
    const fiber = yield* Effect.forkDetach(world.permission.assert(input))
    // The next request is taken for that of the fiber just forked, so calls of `wait` must run one
    // after the other.
    const requestID: Permission.ID = (yield* world.nextRequest).id
    return { requestID, fiber, outcome: Effect.map(Fiber.await(fiber), describe) }
  })
  const replies = () => world.events.flatMap(({ data }: any) => (data.reply ? [[data.requestID, data.reply]] : []))
  return { ...world, wait, replies, saved: Context.get(world.context, PermissionSaved.Service) }
})

const describe = (exit: Exit.Exit<void, unknown>) => {
  if (Exit.isSuccess(exit)) return "allowed"
  const error = Cause.squash(exit.cause) as Permission.CorrectedError
  // Missing or empty feedback leaves no trace in the text, as in `defect
  // PermissionV2.DeclinedError`.
  return [Cause.hasDies(exit.cause) ? "defect" : "failure", error._tag, error.feedback].filter(Boolean).join(" ")
}
/**
 * A rejection without a message ends the caller with a defect, so handlers of typed failures let
 * it pass.
 */
const declined = "defect PermissionV2.DeclinedError"

it.live("decides by the agent's rules, then by what is saved", () =>
  Effect.gen(function* () {
    const { permission, saved } = yield* setUp
    const projectID = ProjectID.global
    yield* saved.add({ projectID, action: "bash", resources: ["ls *"] })
    yield* saved.add({ projectID, action: "bash", resources: ["ls *"] })
    yield* saved.add({ projectID, action: "read", resources: ["*"] })
    // Adding the same pattern twice leaves one entry: three calls, two entries.
    expect(yield* saved.list({ projectID })).toHaveLength(2)
    expect(yield* saved.list({ projectID: ProjectID.make("other") })).toEqual([])
    // The saved `*` for reading doesn't outweigh the rule against x.env, and `ls *` also covers a
    // bare `ls`. One denied resource denies the whole request, one that is not covered makes it
    // ask, and a request without resources is allowed even for bash.
    for (const [effect, action, ...resources] of [
      ["allow", "read", "src/a"],
      ["deny", "read", "src/a", "x.env"],
      ["allow", "bash", "ls", "ls -la"],
      ["ask", "bash", "ls", "rm x"],
      ["allow", "bash"],
    ] as const) {
      expect(yield* permission.ask({ sessionID, action, resources }), resources.join()).toMatchObject({ effect })
    }
    // Of the five requests only the one that asks stays pending, and it keeps both resources,
    // though `ls` alone would pass.
    expect(yield* permission.forSession(sessionID)).toMatchObject([{ resources: ["ls", "rm x"] }])
    expect(yield* permission.forSession(otherSessionID)).toEqual([])

    for (const { id } of yield* saved.list()) yield* saved.remove(id)
    expect(yield* permission.ask({ sessionID, action: "bash", resources: ["ls"] })).toMatchObject({ effect: "ask" })
  }),
)

it.live("says why it refuses", () =>
  Effect.gen(function* () {
    const { permission } = yield* setUp
    const refusal = (more: object) =>
      Effect.flip(permission.assert({ sessionID, action: "read", resources: ["x.env"], ...more }))
    expect(yield* refusal({})).toMatchObject({ _tag: "PermissionV2.BlockedError", rules })
    // For the agent `gone` a single denying rule holds, so even `a` is refused.
    expect(yield* refusal({ agent: "gone", resources: ["a"] })).toMatchObject({ rules: [rule("deny")] })
    expect(yield* refusal({ sessionID: SessionID.make("ses_9") })).toMatchObject({ _tag: "Session.NotFoundError" })
    // An effect runs anew at each yield: the first run leaves per_1 pending, and the second meets
    // it there.
    const twice = permission.ask({ id: Permission.ID.make("per_1"), sessionID, action: "bash", resources: ["ls"] })
    yield* twice
    expect(String(yield* Effect.catchDefect(twice, Effect.succeed))).toContain("Duplicate pending permission ID: per_1")
  }),
)

it.live.each([
  { message: "use git", outcome: "failure PermissionV2.CorrectedError use git" },
  { message: "", outcome: declined },
])("a rejection takes the session's other requests with it: $outcome", ({ message, outcome }) =>
  Effect.gen(function* () {
    const { permission, wait, replies } = yield* setUp
    const [one, two, foreign] = [yield* wait("a"), yield* wait("b"), yield* wait("c", { sessionID: otherSessionID })]
    // Only the request replied to gets the message. The other one of its session is declined
    // without it.
    yield* permission.reply({ requestID: two.requestID, reply: "reject", message })
    expect([yield* two.outcome, yield* one.outcome]).toEqual([outcome, declined])
    expect(replies()).toEqual([two, one].map(({ requestID }) => [requestID, "reject"]))
    expect(yield* permission.list()).toMatchObject([{ id: foreign.requestID }])
  }),
)

it.live("only 'always' saves, and releases what it allows in every session", () =>
  Effect.gen(function* () {
    const { permission, wait, replies, saved } = yield* setUp
    const [once, always, other] = [yield* wait("ls"), yield* wait("ls"), yield* wait("rm x")]
    const foreign = yield* wait("ls -la", { sessionID: otherSessionID })
    yield* permission.reply({ requestID: once.requestID, reply: "once" })
    expect(yield* saved.list()).toEqual([])
    // This reply would fail if `once` had released both requests for `ls`. It saves `ls *`, which
    // covers the foreign `ls -la` but not `rm x`.
    yield* permission.reply({ requestID: always.requestID, reply: "always" })
    for (const { outcome } of [once, always, foreign]) expect(yield* outcome).toBe("allowed")
    expect(replies().at(-1)).toEqual([foreign.requestID, "always"])
    expect(yield* saved.list()).toMatchObject([{ action: "bash", resource: "ls *" }])
    expect(yield* permission.list()).toMatchObject([{ id: other.requestID }])
  }),
)

it.live("of two replies at once only the first acts", () =>
  Effect.gen(function* () {
    const { permission, wait, replies, saved } = yield* setUp
    const { requestID, outcome } = yield* wait("ls")
    const both = (["reject", "always"] as const).map((reply) => Effect.exit(permission.reply({ requestID, reply })))
    const exits = yield* Effect.all(both, { concurrency: 2 })
    // The exits stand in the order of the replies, whichever ends first. The second reply finds no
    // request any more, so its `always` must save nothing.
    expect(exits.map(describe)).toEqual(["allowed", "failure PermissionV2.NotFoundError"])
    expect([yield* outcome, replies(), yield* saved.list()]).toEqual([declined, [[requestID, "reject"]], []])
  }),
)

it.live("a request ends without an event when its caller or its location does", () =>
  Effect.gen(function* () {
    // With a scope made by hand, the project can be ended in the middle of the test.
    const scope = yield* Scope.make()
    const { permission, wait, replies } = yield* Scope.provide(setUp, scope)
    const [interrupted, left] = [yield* wait("a"), yield* wait("b")]
    // Interrupting waits until the fiber has ended, so the request must be gone by the next line.
    yield* Fiber.interrupt(interrupted.fiber)
    expect(yield* permission.get(interrupted.requestID)).toBeUndefined()
    expect(yield* permission.get(left.requestID)).toMatchObject({ resources: ["b"] })
    yield* Scope.close(scope, Exit.void)
    expect([yield* left.outcome, yield* permission.list(), replies()]).toEqual([declined, [], []])
  }),
)

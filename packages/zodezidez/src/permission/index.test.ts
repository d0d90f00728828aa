/*
 * Runs the permission service inside a test instance and checks who settles a question: a rule, an
 * earlier answer or the user. Event publishing is replaced by a recorder, so the tests can compare
 * what was announced with what callers got back. A question for the user blocks its caller, so the
 * tests ask in a child fiber, wait until the request is listed, reply to it and then look at the
 * fiber's result. Several tests end by starting a question, which is itself the check that the
 * user is still asked.
 */
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { given } from "@zodezidez/core/util/rule-limits"
import { SessionID } from "@zodezidez/schema/session-id"
import { Effect, Exit, Fiber } from "effect"
import { describe, expect } from "vitest"
import { disposeInstance } from "../effect/instance-registry.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import { inInstance, recordEvents } from "../testing/instance.ts"
import * as Permission from "./index.ts"

const [first, second] = [SessionID.make("ses_1"), SessionID.make("ses_2")]

type Question = Parameters<Permission.Interface["ask"]>[0]

/**
 * A question with no rules of its own. Nothing answers it, so it goes to the user unless the test
 * adds a ruleset or an earlier answer fits.
 */
const bash = (sessionID: SessionID, patterns: ReadonlyArray<string>, more: Partial<Question> = {}): Question => ({
  sessionID,
  permission: "bash",
  patterns,
  metadata: {},
  always: [],
  ruleset: [],
  ...more,
})

type Published = ReturnType<typeof recordEvents>["published"]

/**
 * Each call builds its own recorder and service layer. `published` is filled in place, so tests
 * empty that same array when they want to see later events alone.
 */
const run = <A, E>(test: (permission: Permission.Interface, published: Published) => Effect.Effect<A, E>) => {
  const { published, layer } = recordEvents()
  return Effect.flatMap(Permission.Service, (permission) => test(permission, published)).pipe(
    Effect.provide(LayerNode.compile(Permission.node, [[EventV2Bridge.node, layer]])),
    inInstance("/project"),
  )
}

/** Starts asking, and gives the task and the id of the request once the user can see it. */
const start = Effect.fnUntraced(function* (permission: Permission.Interface, input: Question, abort?: AbortSignal) {
  // The count is taken before the fork, since the child starts at once and may already be listed
  // when control returns.
  const before = (yield* permission.list()).length
  const task = yield* Effect.forkChild(permission.ask(input, abort), { startImmediately: true })
  // This ends only when one more request is listed. For a question that is settled without the
  // user it would go on, so a finished `start` proves that the user was asked.
  while ((yield* permission.list()).length === before) yield* Effect.yieldNow
  return { task, id: (yield* permission.list()).at(-1)!.id }
})

describe("rules answer", () => {
  it.effect("without the user: one denied pattern is enough", () =>
    run((permission, published) =>
      Effect.gen(function* () {
        const ruleset = [
          { permission: "edit", pattern: "*", action: "allow" },
          { permission: "bash", action: "ask", pattern: "*" },
          { permission: "bash", pattern: "rm *", action: "deny" },
        ] as const
        // "ls" only needs an answer, but the user is asked after all patterns have been looked at,
        // and "rm -rf /" is denied before that.
        const error = yield* Effect.flip(permission.ask(bash(first, ["ls", "rm -rf /"], { ruleset })))
        expect(error._tag).toBe("PermissionDeniedError")
        // The error names the rules about bash and leaves out the one about edits.
        expect(error.message).toBe(
          "The user has specified a rule which prevents you from using this specific tool call. Here are some of the relevant rules " +
            '[{"permission":"bash","action":"ask","pattern":"*"},{"permission":"bash","pattern":"rm *","action":"deny"}]',
        )
        // Without patterns there is nothing to evaluate, so this passes even with an empty
        // ruleset.
        yield* permission.ask(bash(first, []))
        yield* permission.ask(bash(first, ["a"], { permission: "edit", ruleset }))
        expect(published).toEqual([])
      }),
    ),
  )
})

describe("the user answers", () => {
  it.effect("once, and only the first answer counts", () =>
    run((permission, published) =>
      Effect.gen(function* () {
        // The ruleset is split off because the request that the user sees doesn't carry it; the
        // rest is compared with that request as it is.
        const { ruleset, ...question } = bash(first, ["ls"], { id: Permission.ID.make("per_1"), always: ["ls *"] })
        const { task, id } = yield* start(permission, { ...question, ruleset })
        // `splice(0)` also empties the record, so the later check sees the reply's event alone.
        expect(published.splice(0)).toEqual([["permission.asked", question]])
        expect(yield* permission.list()).toEqual([question])
        yield* permission.reply({ requestID: id, reply: "once" })
        expect(yield* Fiber.await(task)).toEqual(Exit.void)
        expect(published).toEqual([["permission.replied", { sessionID: first, requestID: id, reply: "once" }]])
        // The first reply took the request out of the pending ones, so a second finds nothing to
        // answer.
        expect(yield* Effect.flip(permission.reply({ requestID: id, reply: "reject" }))).toMatchObject({
          _tag: "Permission.NotFoundError",
          requestID: id,
        })
      }),
    ),
  )

  it.effect("with a rejection, which goes for all that the session asks", () =>
    run((permission, published) =>
      Effect.gen(function* () {
        // Two questions of one session with different permissions, and one of another session that
        // must stay untouched.
        const corrected = yield* start(permission, bash(first, ["a"]))
        const rejected = yield* start(permission, bash(first, ["b"], { permission: "edit" }))
        const elsewhere = yield* start(permission, bash(second, ["a"]))
        published.length = 0
        yield* permission.reply({ requestID: corrected.id, reply: "reject", message: "use b" })
        const errors = yield* Effect.forEach([corrected, rejected], ({ task }) => Effect.flip(Fiber.join(task)))
        // The feedback reaches only the request that was answered; the other one of the session
        // gets the plain rejection.
        expect(errors.map(({ message }) => message)).toEqual([
          "The user rejected permission to use this specific tool call with the following feedback: use b",
          "The user rejected permission to use this specific tool call.",
        ])
        expect(published.map(([, data]) => [data.requestID, data.reply])).toEqual([
          [corrected.id, "reject"],
          [rejected.id, "reject"],
        ])
        expect((yield* permission.list()).map(({ id }) => id)).toEqual([elsewhere.id])
        yield* permission.reply({ requestID: elsewhere.id, reply: "reject", message: "" })
        expect((yield* Effect.flip(Fiber.join(elsewhere.task)))._tag).toBe("PermissionRejectedError")
      }),
    ),
  )

  it.effect("for good, which settles what is allowed now and isn't asked again", () =>
    run((permission, published) =>
      Effect.gen(function* () {
        const asked = yield* start(permission, bash(first, ["ls"], { always: ["ls *"] }))
        const covered = yield* start(permission, bash(first, ["ls -la"]))
        // "ls *" covers the first pattern but not "rm a", and a request is settled only when every
        // pattern is allowed.
        const partly = yield* start(permission, bash(first, ["ls -la", "rm a"]))
        const elsewhere = yield* start(permission, bash(second, ["ls -la"]))
        published.length = 0
        yield* permission.reply({ requestID: asked.id, reply: "always" })
        yield* Fiber.join(asked.task)
        yield* Fiber.join(covered.task)
        expect(published.map(([, data]) => [data.requestID, data.reply])).toEqual([
          [asked.id, "always"],
          [covered.id, "always"],
        ])
        // The second session's "ls -la" is allowed by now too, but a reply settles waiting
        // requests of its own session only.
        expect((yield* permission.list()).map(({ id }) => id)).toEqual([partly.id, elsewhere.id])
        const ruleset = [{ permission: "bash", pattern: "*", action: "ask" }] as const
        // A new question of the second session does profit from the kept rule, which matches the
        // bare "ls" as well and answers where the ruleset says "ask".
        yield* permission.ask(bash(second, ["ls"], { ruleset }))
        expect(yield* permission.list()).toHaveLength(2)
      }),
    ),
  )
})

it.effect("an answer for good holds for what it promised, and for nothing else", () =>
  run((permission) =>
    Effect.gen(function* () {
      // Without a rule for its text, the line can be allowed for good only as a whole, which is
      // the text together with the place.
      const line = (text: string, rule: string | undefined, place = "") => {
        const rules = new Map(rule === undefined ? [] : [[text, rule]])
        return bash(first, [text], { always: ["npx *"], lasting: { rules, whole: [text, place] } })
      }
      const byRule = yield* start(permission, line("CI=1 npx a", "npx *"))
      expect(yield* permission.list()).toMatchObject([{ always: ["npx *"], metadata: {} }])
      yield* permission.reply({ requestID: byRule.id, reply: "always" })
      // Another text, but its rule is the "npx *" that was just kept.
      yield* permission.ask(line("CI=1 npx b", "npx *"))

      const asWritten = yield* start(permission, line("PATH=* npx a", undefined))
      // No rule stands for this text, so the text itself joins what the user is shown as allowed
      // for good, and the metadata says so.
      expect(yield* permission.list()).toMatchObject([
        { always: ["npx *", "PATH=* npx a"], metadata: { asWritten: true } },
      ])
      yield* permission.reply({ requestID: asWritten.id, reply: "always" })
      yield* permission.ask(line("PATH=* npx a", undefined))
      // The kept "npx *" doesn't help here, as the text has no rule that leads to it, and the kept
      // whole has other words.
      yield* start(permission, line("PATH=x npx a", undefined))
      // The same words in another place make another whole, so this waits too.
      yield* start(permission, line("PATH=* npx a", undefined, "elsewhere"))
    }),
  ),
)

it.effect("the places that agents are given need no question, unless a rule denies them", () =>
  run((permission) =>
    Effect.gen(function* () {
      const rule = (pattern: string, action: Permission.Rule["action"]) => ({
        permission: "external_directory",
        pattern,
        action,
      })
      // The closing "*" rule asks about every directory, so only the mark that `given` leaves can
      // spare the question.
      const ruleset = [...given("read", [rule("/given/*", "allow")]), rule("*", "ask")]
      const patterns = ["/given/a/*"]
      const question = bash(first, patterns, { permission: "external_directory", ruleset, rootRuleset: ruleset })
      yield* permission.ask({ ...question, reads: patterns })
      // Without `reads` the pattern counts as a write, and the place was given for reading only.
      yield* start(permission, question)
      yield* start(permission, { ...question, patterns: ["/other/*"], reads: ["/other/*"] })
      const rootRuleset = [rule("/given/*", "deny"), rule("*", "ask")]
      // The root's last rule makes this a question and not a denial, but its "deny" for the place
      // still takes away what was given. The next case has the same rules in the session's own
      // ruleset.
      yield* start(permission, { ...question, reads: patterns, rootRuleset })
      yield* start(permission, { ...question, reads: patterns, ruleset: [...ruleset, ...rootRuleset] })
    }),
  ),
)

describe("what decides about commands", () => {
  // Whether commands are allowed is judged by the pattern "*", so the action passed in decides and
  // the "ls *" rule doesn't.
  const rules = (action: Permission.Rule["action"]) => [
    { permission: "edit", pattern: "*", action: "ask" as const },
    { permission: "bash", pattern: "*", action },
    { permission: "bash", pattern: "ls *", action: "allow" as const },
  ]
  const edit = (action: Permission.Rule["action"], asCommand = true) => ({
    ...bash(first, [".git/config"], { permission: "edit", ruleset: rules(action) }),
    ...(asCommand ? { asCommand } : { always: ["*"] }),
  })

  it.effect("is asked each time where commands are, whatever was answered about edits", () =>
    run((permission) =>
      Effect.gen(function* () {
        const waiting = yield* start(permission, edit("ask"))
        const ordinary = yield* start(permission, edit("ask", false))
        yield* permission.reply({ requestID: ordinary.id, reply: "always" })
        yield* Fiber.join(ordinary.task)
        // The answer just kept allows every edit, yet this one stays, because a request marked
        // `asCommand` isn't settled along with others.
        expect(yield* permission.list()).toMatchObject([{ id: waiting.id, metadata: { asCommand: true } }])
        yield* permission.reply({ requestID: waiting.id, reply: "always" })
        yield* Fiber.join(waiting.task)
        // Even its own "always" doesn't carry over: commands still need an answer, so the same
        // question waits again.
        yield* start(permission, edit("ask"))

        // A rule allows commands here, so this is an ordinary edit again, and the "*" kept for
        // edits above answers it.
        yield* permission.ask(edit("allow"))
        expect((yield* Effect.flip(permission.ask(edit("deny")))).message).toContain('"bash"')
        // The root session's rules count for the check on commands as well, so they overrule the
        // session's own "allow".
        const rootRuleset = [{ permission: "bash", pattern: "*", action: "deny" as const }]
        expect((yield* Effect.flip(permission.ask({ ...edit("allow"), rootRuleset })))._tag).toBe(
          "PermissionDeniedError",
        )
      }),
    ),
  )
})

describe("a request is withdrawn", () => {
  it.effect("when its tool call is aborted or interrupted, and a late answer finds nothing", () =>
    run((permission, published) =>
      Effect.gen(function* () {
        // One question is tied to the signal, the other is ended through its fiber; both must
        // vanish from the list.
        const controller = new AbortController()
        const aborted = yield* start(permission, bash(first, ["a"]), controller.signal)
        const interrupted = yield* start(permission, bash(first, ["b"]))
        controller.abort()
        yield* Fiber.interrupt(interrupted.task)
        expect(Exit.hasInterrupts(yield* Fiber.await(aborted.task))).toBe(true)
        expect(yield* permission.list()).toEqual([])
        expect((yield* Effect.flip(permission.reply({ requestID: aborted.id, reply: "once" })))._tag).toBe(
          "Permission.NotFoundError",
        )
        published.length = 0
        // The signal is already aborted when this question comes, so it is interrupted before
        // anything is announced.
        const late = yield* Effect.exit(permission.ask(bash(first, ["c"]), controller.signal))
        expect([Exit.hasInterrupts(late), published]).toEqual([true, []])
      }),
    ),
  )

  it.effect("when the instance is disposed, together with what was allowed for good", () =>
    run((permission, published) =>
      Effect.gen(function* () {
        const allowed = yield* start(permission, bash(first, ["ls"], { always: ["*"] }))
        yield* permission.reply({ requestID: allowed.id, reply: "always" })
        // This asks about edits because the "*" kept above would answer anything about bash at
        // once.
        const waiting = yield* start(permission, bash(first, ["a"], { permission: "edit" }))
        published.length = 0
        yield* Effect.promise(() => disposeInstance("/project"))
        expect((yield* Effect.flip(Fiber.join(waiting.task)))._tag).toBe("PermissionRejectedError")
        // Disposal rejects the waiting caller without announcing a reply.
        expect(published).toEqual([])
        // The same command was allowed for good before the disposal and is now asked about again.
        yield* start(permission, bash(first, ["ls"]))
      }),
    ),
  )
})

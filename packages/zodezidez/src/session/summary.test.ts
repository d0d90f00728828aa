/*
 * Drives the real session and summary services on a test database, with the configuration and the
 * snapshot comparison mocked, so that a test decides what a comparison returns and what happens
 * while it runs. One test takes a single turn through summarizing, reading, a move, a removal and
 * a revert; its steps build on each other, so their order matters. Another holds a session busy to
 * see when a record too long for live keeping is written. The last turns quoted file names into
 * plain ones without any service.
 */
import { it } from "@effect/vitest"
import * as Database from "@zodezidez/core/database"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { EventTable } from "@zodezidez/core/event/sql"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { like } from "drizzle-orm"
import { Deferred, Effect, Fiber, Layer } from "effect"
import { expect } from "vitest"
import * as Config from "../config/config.ts"
import * as Snapshot from "../snapshot/index.ts"
import { assistantMessage, partOf, userMessage, withDatabase } from "../testing/session.ts"
import * as MessageV2 from "./message-v2.ts"
import * as SessionRunState from "./run-state.ts"
import * as Session from "./session.ts"
import * as SessionSummary from "./summary.ts"

const nodes = LayerNode.group([Session.node, SessionSummary.node])

it.effect("keeps a turn's changes on the message that began it", () => {
  let config: Config.Info = {}
  // Runs inside the mocked comparison, that is, after `summarize` has read the session and before
  // it stores the result. Setting it lets a step below change the session in just that gap.
  let meanwhile: Effect.Effect<unknown> = Effect.void
  const compared: Array<string> = []
  const services = withDatabase(nodes, [
    [Config.node, Layer.mock(Config.Service, { get: () => Effect.sync(() => config) })],
    [
      Snapshot.node,
      Layer.mock(Snapshot.Service, {
        // `push` returns the new length, so `additions` numbers the comparisons: 1 for the first,
        // 2 for the second. A record written by a later comparison would therefore differ from the
        // one stored before.
        diffFull: (from, to) =>
          Effect.as(meanwhile, [
            { file: '"\\303\\251.txt"', additions: compared.push(`${from}..${to}`), deletions: 0 },
          ]),
      }),
    ],
  ])
  return Effect.gen(function* () {
    const sessions = yield* Session.Service
    const summaries = yield* SessionSummary.Service
    const sessionID = (yield* sessions.create()).id
    // The title is there to show that storing the changes keeps the rest of the summary.
    const question = userMessage(sessionID, { summary: { title: "Title", diffs: [] } })
    const { tokens } = assistantMessage(question)
    yield* sessions.updateMessage(question)
    // Each pair is split into its letters, so the three answers hold the steps a to b, b to c and
    // c to d. The first start and the last finish count, which gives the one comparison a..d.
    for (const [from, to] of ["ab", "bc", "cd"]) {
      const answer = yield* sessions.updateMessage(assistantMessage(question))
      yield* sessions.updatePart(partOf(answer, { type: "step-start", snapshot: from! }))
      yield* sessions.updatePart(
        partOf(answer, { type: "step-finish", reason: "stop", cost: 0, tokens, snapshot: to! }),
      )
    }
    // A turn without any answer: it has no snapshots, so its changes are an empty list and
    // `diffFull` isn't called for it.
    const next = yield* sessions.updateMessage(userMessage(sessionID))

    const turn = { sessionID, messageID: question.id }
    yield* summaries.summarize(turn)
    expect(compared).toEqual(["a..d"])
    const stored = yield* sessions.findMessage(sessionID, ({ info }) => info.id === question.id)
    // The stored name stays as Git quoted it. `diff` decodes it on reading: the octal bytes 303
    // and 251 are the UTF-8 form of é.
    expect(stored?.info.summary).toEqual({
      title: "Title",
      diffs: [{ file: '"\\303\\251.txt"', additions: 1, deletions: 0 }],
    })
    expect(yield* summaries.diff(turn)).toEqual([{ file: "é.txt", additions: 1, deletions: 0 }])
    // The steps of later turns don't load them.
    const [seen] = yield* MessageV2.filterCompactedEffect(sessionID)
    expect(seen?.info.summary).toEqual({ title: "Title", diffs: [] })

    yield* summaries.summarize({ sessionID, messageID: next.id })
    expect(yield* summaries.diff({ sessionID, messageID: next.id })).toEqual([])
    expect(yield* summaries.diff({ sessionID })).toEqual([])

    const workspaceID = WorkspaceID.create()
    // The session gets another workspace during the comparison. The record finds an ID other than
    // the one it read at its start and writes nothing, so the message still has `additions: 1` and
    // not 2.
    meanwhile = sessions.setWorkspace({ sessionID, workspaceID })
    yield* summaries.summarize(turn)
    expect(yield* sessions.findMessage(sessionID, ({ info }) => info.id === question.id)).toEqual(stored)

    // The workspace is already set when this record begins, so that check passes. What stops the
    // write now is that the message can't be found, and it must not come back through an update.
    meanwhile = sessions.removeMessage(turn)
    yield* summaries.summarize(turn)
    expect(yield* sessions.findMessage(sessionID, ({ info }) => info.id === question.id)).toBeUndefined()

    config = { snapshot: false }
    yield* summaries.summarize({ sessionID, messageID: next.id })
    // The three are the first summary, the one during the move and the one during the removal.
    expect(compared).toHaveLength(3)
    expect((yield* sessions.get(sessionID)).summary).toEqual({ additions: 0, deletions: 0, files: 0 })

    // A revert tells what it has undone, also when the turn before is still being summed up.
    const undone = { additions: 1, deletions: 0, files: 1 }
    yield* sessions.setRevert({ sessionID, revert: { messageID: next.id }, summary: undone })
    // With a revert on the session, `summarize` leaves the session's totals alone instead of
    // setting them to zero.
    yield* summaries.summarize({ sessionID, messageID: next.id })
    expect((yield* sessions.get(sessionID)).summary).toEqual(undone)
  }).pipe(Effect.provide(services))
})

// Needs the real clock: the sleeps below and the polling in `summarize` would stand still under
// the test clock of `it.effect`.
it.live(
  "keeps a long record once, when the session rests or the server closes, and changes no session for nothing",
  () => {
    let additions = 0
    const services = withDatabase(LayerNode.group([nodes, SessionRunState.node]), [
      [Config.node, Layer.mock(Config.Service, { get: () => Effect.succeed({}) })],
      [
        Snapshot.node,
        Layer.mock(Snapshot.Service, {
          // The name alone has 100,000 characters, and 80 more are added for each file, so the
          // length of 100,080 is over the live limit of 100,000. The counter makes each result
          // differ, so no write is skipped as equal.
          diffFull: () => Effect.sync(() => [{ file: "a".repeat(100_000), additions: ++additions, deletions: 0 }]),
        }),
      ],
    ])
    return Effect.gen(function* () {
      const sessions = yield* Session.Service
      const runs = yield* SessionRunState.Service
      const { summarize, diff } = yield* SessionSummary.Service
      const { id: sessionID, time } = yield* sessions.create()
      const question = yield* sessions.updateMessage(userMessage(sessionID))
      const answer = yield* sessions.updateMessage(assistantMessage(question))
      const { tokens } = answer
      yield* sessions.updatePart(partOf(answer, { type: "step-start", snapshot: "a" }))
      yield* sessions.updatePart(
        partOf(answer, { type: "step-finish", reason: "stop", cost: 0, tokens, snapshot: "b" }),
      )
      const turn = { sessionID, messageID: question.id }
      // An effect, not a value: each `yield*` reads the message again.
      const stored = Effect.map(diff(turn), (changes) => changes.map((change) => change.additions))

      const done = yield* Deferred.make<void>()
      // Keeps the session busy until `done` is completed.
      const work = Effect.as(Deferred.await(done), { info: answer, parts: [] })
      const run = yield* Effect.forkChild(runs.ensureRunning(sessionID, work, () => work))
      yield* Effect.sleep(10)
      // Nobody would make the record after the server has closed.
      const closed = yield* Effect.forkChild(summarize(turn))
      yield* Effect.sleep(100)
      expect(yield* stored).toEqual([])
      // `summarize` can't be interrupted, but its wait for rest can. The interrupt ends that wait,
      // the record is written although the session is still busy, and `Fiber.interrupt` returns
      // after that.
      yield* Fiber.interrupt(closed)
      const known = additions
      expect(yield* stored).toEqual([known])

      const steps = yield* Effect.forkChild(Effect.all([summarize(turn), summarize(turn)], { concurrency: 2 }))
      // Long enough for several polls at 100 milliseconds; the old record must stay while the
      // session is busy.
      yield* Effect.sleep(300)
      expect(yield* stored).toEqual([known])
      yield* Deferred.succeed(done, undefined)
      yield* Fiber.joinAll([run, steps])
      expect(yield* stored).toEqual([additions])
      // At most two live tries, one for each call, and then one due record that both calls share.
      expect(additions).toBeLessThanOrEqual(known + 3)

      const { db } = yield* Database.Service
      const updates = yield* db.select().from(EventTable).where(like(EventTable.type, "session.updated%"))
      // The first `summarize` sets the zero totals, which is the one update. Later calls find them
      // equal and leave the session and its times as they were.
      expect([updates.length, (yield* sessions.get(sessionID)).time]).toEqual([1, time])
    }).pipe(Effect.provide(services))
  },
)

it("reads file names as Git quotes them", () => {
  // Escapes are read from left to right, so two backslashes before an n give a backslash and an n,
  // not a line break. An unknown escape loses its backslash, one at the very end stays, and a lone
  // quote mark is no quoted name.
  const cases = {
    "a b.txt": "a b.txt",
    '"a\\303\\251b.txt"': "aéb.txt",
    '"aéb"': "aéb",
    '"a\\tb\\\\n\\"\\q"': 'a\tb\\n"q',
    '"a\\"': "a\\",
    '"': '"',
  }
  for (const [quoted, plain] of Object.entries(cases)) expect(SessionSummary.unquoteGitPath(quoted)).toBe(plain)
})

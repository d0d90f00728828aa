/*
 * Publishes first-generation session events through the event service and checks the rows and the
 * log that the projector leaves in an in-memory database. Each test runs inside `withSessions`,
 * which publishes two sessions with a user message each, and that in turn runs inside `onServer`,
 * which builds the layers and inserts the project. Tests act mostly on the first session, while
 * the second shows that writes stay within their own session. Reads are effects that query again
 * each time they are yielded, so the same one serves before and after a change.
 */
import { it } from "@effect/vitest"
import { AbsolutePath } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
import { SessionID } from "@zodezidez/schema/session-id"
import * as V1 from "@zodezidez/schema/v1/session"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { eq } from "drizzle-orm"
import { Cause, Effect, Layer } from "effect"
import { describe, expect } from "vitest"
import * as Database from "../database.ts"
import { EventTable } from "../event/sql.ts"
import * as EventV2 from "../event.ts"
import { ProjectTable } from "../project/sql.ts"
import { WorkspaceTable } from "../workspace/sql.ts"
import * as Projector from "./projector.ts"
import { MessageTable, PartTable, SessionTable } from "./sql.ts"

const project = ProjectID.make("project")
const [session, other] = [SessionID.make("ses_1"), SessionID.make("ses_2")]
const [message, foreign] = [V1.MessageID.make("msg_1"), V1.MessageID.make("msg_2")]

/**
 * The `updated` time of 2 comes back in the tests as time_updated, which shows that the column is
 * taken from the record.
 */
const info = (id: SessionID, more: Partial<V1.SessionInfo> = {}): V1.SessionInfo => ({
  id,
  slug: "quiet-otter",
  projectID: project,
  directory: "/repo",
  title: "A session",
  version: "local",
  time: { created: 1, updated: 2 },
  ...more,
})
/**
 * The session is named twice, by the event and by the record inside it, so that a test can make
 * the two disagree.
 */
const user = (id: V1.MessageID, sessionID: SessionID, agent = "build") => ({
  sessionID,
  info: V1.User.make({
    id,
    sessionID,
    role: "user",
    time: { created: 3 },
    agent,
    model: { providerID: "provider" as never, modelID: "model" as never },
  }),
})
/**
 * The cast lets a test give just the fields it needs. By default a part belongs to the first
 * session's message.
 */
const part = (id: string, content: Record<string, unknown>, messageID = message, sessionID = session) => ({
  sessionID,
  time: 4,
  part: { id: V1.PartID.make(id), messageID, sessionID, ...content } as V1.Part,
})
const text = { type: "text", text: "Hello" }
/**
 * The token counts all differ, so a figure written to the wrong column would show.
 */
const step = (cost: number) => ({
  type: "step-finish",
  reason: "stop",
  cost,
  tokens: { input: 10, output: 20, reasoning: 30, cache: { read: 40, write: 50 } },
})

/**
 * `provideMerge` hands the test the same event service and database that the projector uses.
 * `Layer.fresh` keeps them from being shared with another build, so a call nested in a test gets a
 * second, empty server.
 */
const onServer = <A, E>(test: Effect.Effect<A, E, EventV2.Service | Database.Service>) =>
  Effect.gen(function* () {
    const { db } = yield* Database.Service
    yield* db.insert(ProjectTable).values({ id: project, worktree: AbsolutePath.make("/repo"), sandboxes: [] })
    return yield* test
  }).pipe(
    Effect.provide(
      Projector.layer.pipe(
        Layer.provideMerge(EventV2.layer),
        Layer.provideMerge(Database.layerFromPath(":memory:")),
        Layer.fresh,
      ),
    ),
  )

/** Two sessions with a message each. */
const withSessions = <A, E>(test: Effect.Effect<A, E, EventV2.Service | Database.Service>) =>
  Effect.gen(function* () {
    const { publish } = yield* EventV2.Service
    // Each session has a log of its own, which starts with Created at seq 0 and the message at seq
    // 1. The test of the log below counts on these numbers.
    for (const id of [session, other]) yield* publish(V1.Event.Created, { sessionID: id, info: info(id) })
    yield* publish(V1.Event.MessageUpdated, user(message, session))
    yield* publish(V1.Event.MessageUpdated, user(foreign, other))
    return yield* test
  }).pipe(onServer)

/**
 * Projections refuse an event by dying, which `flip` alone wouldn't catch. `sandbox` turns the
 * defect into an ordinary error first. If the effect succeeds, `flip` makes the test fail.
 */
const defect = <A, E, R>(effect: Effect.Effect<A, E, R>) =>
  Effect.map(Effect.flip(Effect.sandbox(effect)), (cause) => Cause.squash(cause))

/**
 * The query names no session and takes the first row, which the tests read as that of ses_1.
 */
const sessionRow = Effect.gen(function* () {
  const { db } = yield* Database.Service
  return (yield* db.select().from(SessionTable).get())!
})

describe("a session's row", () => {
  it.effect("is made once, which marks its workspace as used", () =>
    withSessions(
      Effect.gen(function* () {
        const { publish } = yield* EventV2.Service
        const { db } = yield* Database.Service
        // The projection runs inside the event's commit, so a refused event must not stay in the
        // log either.
        const stored = yield* db.$count(EventTable)
        const again = publish(V1.Event.Created, { sessionID: session, info: info(session, { title: "Again" }) })
        expect(yield* defect(again)).toBeInstanceOf(Projector.SessionAlreadyProjected)
        expect(yield* db.$count(EventTable)).toBe(stored)

        // The workspace starts with a time_used of 0, so any later value shows that creating the
        // session touched it.
        const workspaceID = WorkspaceID.make("wrk_1")
        yield* db
          .insert(WorkspaceTable)
          .values({ id: workspaceID, type: "worktree", project_id: project, time_used: 0 })
        const third = SessionID.make("ses_3")
        yield* publish(V1.Event.Created, { sessionID: third, info: info(third, { workspaceID }) })
        // The projector takes this time from Date.now(), which the test clock doesn't control;
        // under that clock it could still be 0.
        expect((yield* db.select().from(WorkspaceTable).get())?.time_used).toBeGreaterThan(0)
      }),
    ),
  )

  it.effect("keeps what an update doesn't name, except its workspace and its revert", () =>
    withSessions(
      Effect.gen(function* () {
        const { publish } = yield* EventV2.Service
        const update = (more: Partial<V1.SessionInfo>) =>
          publish(V1.Event.Updated, { sessionID: session, info: info(session, more) })
        const summary = { additions: 1, deletions: 2, files: 3, diffs: [] }
        const revert = { messageID: message, snapshot: "tree" }
        // No workspace row exists for wrk_1 here, so this also shows that a session may name a
        // workspace that isn't stored.
        yield* update({ parentID: other, workspaceID: WorkspaceID.make("wrk_1"), summary, revert, cost: 1 })
        const kept = { parent_id: other, summary_files: 3, summary_diffs: [], time_updated: 2 }
        expect(yield* sessionRow).toMatchObject({ ...kept, workspace_id: "wrk_1", revert, cost: 1 })
        // This update names none of the earlier fields. The parent and the summary stay, while the
        // workspace and the revert become null and the cost returns to 0.
        yield* update({ title: "New" })
        expect(yield* sessionRow).toMatchObject({ ...kept, workspace_id: null, revert: null, cost: 0, title: "New" })
      }),
    ),
  )

  it.effect("adds up what the steps cost, each as it was last published", () =>
    withSessions(
      Effect.gen(function* () {
        const { publish } = yield* EventV2.Service
        const spent = Effect.map(sessionRow, (row) => [row.cost, row.tokens_input, row.tokens_cache_write])
        yield* publish(V1.Event.PartUpdated, part("prt_1", step(0.5)))
        // The second version first takes back the 0.5 of the first and then adds 0.7. Without that
        // the cost would be 1.2 and the input tokens 20.
        yield* publish(V1.Event.PartUpdated, part("prt_1", step(0.7)))
        expect(yield* spent).toEqual([0.7, 10, 50])
        yield* publish(V1.Event.PartUpdated, part("prt_2", step(1)))
        yield* publish(V1.Event.PartUpdated, part("prt_3", step(2)))
        // A text that merely quotes the name of the step's end must add nothing. The total is 0.7
        // + 1 + 2 = 3.7, with three times 10 input tokens and three times 50 written to the cache.
        yield* publish(V1.Event.PartUpdated, part("prt_4", { type: "text", text: 'a "step-finish"' }))
        expect(yield* spent).toEqual([3.7, 30, 150])
        yield* publish(V1.Event.PartRemoved, {
          sessionID: session,
          messageID: message,
          partID: V1.PartID.make("prt_3"),
        })
        // Taking back prt_3 leaves 30 - 10 = 20. Only the tokens are compared, because 3.7 - 2
        // isn't exactly 1.7 in floating point.
        expect((yield* spent)[1]).toBe(20)
        // Removing the message has to take back the usage of the parts that it still holds, prt_1
        // and prt_2.
        yield* publish(V1.Event.MessageRemoved, { sessionID: session, messageID: message })
        // Adding and subtracting costs can leave a tiny remainder, which the rounding removes.
        expect((yield* spent).map((value) => Math.round(value * 1e9))).toEqual([0, 0, 0])
        // Usage changed the row several times, yet time_updated is still the 2 from its creation.
        expect((yield* sessionRow).time_updated).toBe(2)
      }),
    ),
  )
})

describe("messages and parts", () => {
  it.effect("are replaced by their next version and go with their session", () =>
    withSessions(
      Effect.gen(function* () {
        const { publish } = yield* EventV2.Service
        const { db } = yield* Database.Service
        yield* publish(V1.Event.MessageUpdated, user(message, session, "plan"))
        yield* publish(V1.Event.PartUpdated, part("prt_1", text))
        yield* publish(V1.Event.PartUpdated, part("prt_1", { ...text, text: "Hello there" }))
        // The id and the session have columns of their own, so `data` must hold the rest of the
        // record.
        const { id, sessionID, ...data } = user(message, session, "plan").info
        expect(yield* db.select().from(MessageTable).get()).toMatchObject({
          id,
          session_id: sessionID,
          data,
          time_created: 3,
        })
        expect(yield* db.select().from(PartTable)).toMatchObject([
          { id: "prt_1", message_id: message, time_created: 4, data: { type: "text", text: "Hello there" } },
        ])
        yield* publish(V1.Event.Deleted, { sessionID: session, info: info(session) })
        // The projector deletes just the session's row; its messages and parts follow through
        // their foreign keys. The one message left is that of the other session.
        expect([yield* db.$count(MessageTable), yield* db.$count(PartTable)]).toEqual([1, 0])
      }),
    ),
  )

  it.effect("log changed files and a command's output once, and end up the same on another server", () =>
    withSessions(
      Effect.gen(function* () {
        const { publish, replay } = yield* EventV2.Service
        const { db } = yield* Database.Service
        // Publishes the same user message again, each time with another patch in its summary.
        const change = (patch: string) => {
          const { sessionID, info } = user(message, session)
          const diffs = [{ file: "a", patch, additions: 1, deletions: 0 }]
          return publish(V1.Event.MessageUpdated, { sessionID, info: { ...info, summary: { title: "Go", diffs } } })
        }
        const events = db.select().from(EventTable).where(eq(EventTable.aggregate_id, session)).orderBy(EventTable.seq)
        // Replaying takes the aggregate's id under another name than the table's column, hence the
        // renaming.
        const serialized = Effect.map(events, (rows) =>
          rows.map(({ aggregate_id: aggregateID, ...event }) => ({ ...event, aggregateID })),
        )
        yield* change("one")
        // The event at seq 2, read while it still holds its patch. The next change empties it in
        // the log, so this copy keeps the earlier form.
        const [, , early] = yield* serialized
        yield* change("two")
        const log = yield* serialized
        // Once "two" is published, the event at seq 2 keeps its title but has no diffs, and seq 3
        // alone holds a patch.
        expect(log.map(({ seq, data }) => [seq, (data as any).info.summary])).toMatchObject([
          [0, undefined],
          [1, undefined],
          [2, { title: "Go", diffs: [] }],
          [3, { title: "Go", diffs: [{ patch: "two" }] }],
        ])

        // A running tool repeats its output so far in each version. The projector treats a stored
        // part as a preview when it is running and longer than 2000 characters, which the 3000
        // used below exceed.
        const output = (output: string) => {
          const state = { status: "running", input: {}, time: { start: 1 }, metadata: { output } }
          return publish(V1.Event.PartUpdated, part("prt_1", { type: "tool", callID: "1", tool: "bash", state }))
        }
        yield* output("a".repeat(3000))
        yield* output("b".repeat(3000))
        // Only the newer version keeps its output; the older one lost its whole metadata when the
        // newer was published.
        const [first, second] = (yield* serialized).slice(-2).map(({ data }) => (data as any).part.state)
        expect([first.metadata, second.metadata.output]).toEqual([undefined, "b".repeat(3000)])

        // Both forms of an event are the same event.
        yield* replay(early!)
        // The database is looked up when this runs, so the same effect reads from either server.
        const messages = Effect.flatMap(Database.Service, ({ db }) => db.select().from(MessageTable).get())
        // The first replay has the early form of seq 2, the second the emptied one. The second
        // server must accept both and not take the repeated events for a conflict.
        const elsewhere = Effect.flatMap(EventV2.Service, ({ replayAll }) =>
          Effect.andThen(replayAll([log[0]!, log[1]!, early!, log[3]!]), replayAll(log)),
        )
        const copy = yield* onServer(Effect.andThen(elsewhere, messages))
        // time_updated is left out of what the two servers must agree on.
        const { time_updated: _, ...row } = (yield* messages)!
        expect(copy).toMatchObject(row)

        yield* publish(V1.Event.MessageRemoved, { sessionID: session, messageID: message })
        // Removing the message empties its last event too, so no diff is left anywhere in the log,
        // not even from the early copy replayed above.
        expect(JSON.stringify(yield* serialized)).not.toContain("patch")
      }),
    ),
  )

  it.effect("of another session are left alone", () =>
    withSessions(
      Effect.gen(function* () {
        const { publish } = yield* EventV2.Service
        const { db } = yield* Database.Service
        yield* publish(V1.Event.PartUpdated, part("prt_other", step(1), foreign, other))
        // The log is among the tables, so an event that was refused but still stored would show.
        const rows = Effect.all(
          [SessionTable, MessageTable, PartTable, EventTable].map((table) => db.select().from(table)),
        )
        const before = yield* rows
        // Three of these contradict themselves: the event names one session and its record
        // another. The other three agree with themselves but touch a message or part that is
        // stored under ses_2, which the projector learns only from the rows.
        const refused: Array<Effect.Effect<unknown>> = [
          publish(V1.Event.MessageUpdated, user(foreign, session)),
          publish(V1.Event.MessageUpdated, { ...user(foreign, other), sessionID: session }),
          publish(V1.Event.PartUpdated, part("prt_other", step(5))),
          publish(V1.Event.PartUpdated, part("prt_new", step(5), foreign)),
          publish(V1.Event.PartUpdated, { ...part("prt_other", step(5), foreign, other), sessionID: session }),
          publish(V1.Event.Updated, { sessionID: session, info: info(other) }),
        ]
        // The effects were only described above; each is published here, one after the other.
        for (const attempt of refused) expect(yield* defect(attempt)).toBeInstanceOf(EventV2.InvalidDurableEvent)
        // A part whose message isn't there breaks its foreign key.
        yield* defect(publish(V1.Event.PartUpdated, part("prt_new", text, V1.MessageID.make("msg_none"))))
        expect(yield* rows).toEqual(before)
      }),
    ),
  )
})

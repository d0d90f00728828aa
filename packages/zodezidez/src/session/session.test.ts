/*
 * Checks the session service against a database: creating, changing, listing, forking and removing
 * sessions, the events it sends, and where a plan is kept. Each database test runs inside
 * `withSessions`, which hands it the service and leaves the database, the event bridge and the run
 * state within reach. Where a result depends on time, the tests write `time_updated` straight into
 * the table, past the service, so that order and limits rest on known numbers. The instance, which
 * decides project, directory and path, is swapped for single calls through `InstanceRef`.
 */
import { readdirSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import * as Database from "@zodezidez/core/database"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { EventTable } from "@zodezidez/core/event/sql"
import * as Global from "@zodezidez/core/global"
import { ProjectTable } from "@zodezidez/core/project/sql"
import { SessionTable } from "@zodezidez/core/session/sql"
import { writeFiles } from "@zodezidez/core/testing/git-repository"
import { AbsolutePath } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
import type * as V1 from "@zodezidez/schema/v1/session"
import { eq } from "drizzle-orm"
import { Effect, Latch } from "effect"
import { describe, expect } from "vitest"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import { assistantMessage, instance, partOf, userMessage, withDatabase } from "../testing/session.ts"
import * as SessionRunState from "./run-state.ts"
import * as Session from "./session.ts"

/**
 * The run state and the event bridge are listed beside the session service because the test of
 * removal uses them directly, to start a loop and to listen.
 */
const nodes = LayerNode.group([Session.node, SessionRunState.node, EventV2Bridge.node])

const withSessions = <A, E>(
  test: (
    sessions: Session.Interface,
  ) => Effect.Effect<A, E, Database.Service | EventV2Bridge.Service | SessionRunState.Service>,
) => Effect.provide(Effect.flatMap(Session.Service, test), withDatabase(nodes))

/**
 * A finished step with fixed tokens, 1 in and 2 out, so that a session's totals tell how many
 * steps were counted.
 */
const step = (message: V1.Info, cost: number) =>
  partOf(message, {
    type: "step-finish",
    reason: "stop",
    cost,
    tokens: { input: 1, output: 2, reasoning: 0, cache: { read: 0, write: 0 } },
  })

describe("a session", () => {
  it.effect("starts empty, in the instance's directory and with a title of its own", () =>
    withSessions((sessions) =>
      Effect.gen(function* () {
        // Only what is wrapped in `at` sees this instance; calls outside it keep the one that the
        // test setup gives.
        const at = Effect.provideService(InstanceRef, instance("/repo/src/app"))
        const session = yield* at(sessions.create())
        expect(session).toMatchObject({
          projectID: "project",
          directory: "/repo/src/app",
          path: "src/app",
          cost: 0,
          tokens: Session.EmptyTokens,
        })
        const child = yield* sessions.create({ parentID: session.id, permission: [], metadata: { a: 1 } })
        // Only the first 16 characters are fixed enough to compare. "New session - " takes 14 of
        // them, which leaves two of what follows; "Child session - " takes all 16.
        expect([session.title, child.title].map((title) => title.slice(0, 16))).toEqual([
          "New session - 20",
          "Child session - ",
        ])
        // One more character makes it a title of the user's: the whole title has to fit the
        // pattern, not just its beginning.
        expect([session.title, child.title, `${child.title}!`].map(Session.isDefaultTitle)).toEqual([true, true, false])
        expect(yield* sessions.get(session.id)).toEqual(session)
        expect(yield* sessions.children(session.id)).toEqual([child])
        // The child was created outside `at`, so its path comes from its own instance and not from
        // its parent, whose path is "src/app".
        expect(child.path).toBe("")
      }),
    ),
  )

  it.effect("keeps every other field when one changes", () =>
    withSessions((sessions) =>
      Effect.gen(function* () {
        const { db } = yield* Database.Service
        const { id: sessionID, ...rest } = yield* sessions.create({ title: "A", metadata: { a: 1 } })
        // A known small time shows which changes move `updated`: it would jump far beyond 5.
        yield* db.update(SessionTable).set({ time_updated: 5 }).where(eq(SessionTable.id, sessionID))
        const time = { ...rest.time, updated: 5 }

        yield* sessions.setTitle({ sessionID, title: "B" })
        yield* sessions.setArchived({ sessionID, time: 7 })
        // The comparison is exact, so a new title and an archive time must both leave `updated` at
        // 5 and everything else as it was created.
        expect(yield* sessions.get(sessionID)).toEqual({
          ...rest,
          id: sessionID,
          title: "B",
          time: { ...time, archived: 7 },
        })

        const revert = { messageID: Session.MessageID.make("msg_1"), snapshot: "tree" }
        yield* sessions.setRevert({ sessionID, revert, summary: { additions: 1, deletions: 2, files: 3 } })
        yield* sessions.setWorkspace({ sessionID, workspaceID: "wrk_1" as never })
        expect(yield* sessions.get(sessionID)).toMatchObject({ revert, summary: { files: 3 }, workspaceID: "wrk_1" })
        yield* sessions.clearRevert(sessionID)
        // Without a `workspaceID` the call takes the session out of its workspace, rather than
        // leaving it as it is.
        yield* sessions.setWorkspace({ sessionID })
        const cleared = yield* sessions.get(sessionID)
        expect(cleared).toMatchObject({ title: "B", metadata: { a: 1 }, summary: { files: 3 } })
        // The key itself must be gone, not just its value. The two names are checked apart,
        // because one list with both would already pass when only one of them is missing.
        expect(Object.keys(cleared)).not.toEqual(expect.arrayContaining(["revert"]))
        expect(Object.keys(cleared)).not.toEqual(expect.arrayContaining(["workspaceID"]))
        expect(cleared.time.updated).toBeGreaterThan(5)
      }),
    ),
  )

  it.effect("counts every finished step, whatever else changes meanwhile", () =>
    withSessions((sessions) =>
      Effect.gen(function* () {
        const { id } = yield* sessions.create()
        const message = assistantMessage(yield* sessions.updateMessage(userMessage(id)))
        yield* sessions.updateMessage(message)
        // Twenty steps of 0.5 alternate with twenty touches: cost 20 × 0.5 = 10, input 20 × 1 =
        // 20, output 20 × 2 = 40. A change that wrote back totals it had read earlier would lose
        // some of them.
        const changes = Array.from({ length: 40 }, (_, n) =>
          n % 2 ? sessions.touch(id) : Effect.asVoid(sessions.updatePart(step(message, 0.5))),
        )
        yield* Effect.all(changes, { concurrency: "unbounded" })
        expect(yield* sessions.get(id)).toMatchObject({ cost: 10, tokens: { input: 20, output: 40 } })
      }),
    ),
  )
})

it.effect("lists a project's sessions by place, title, parent and time", () =>
  withSessions((sessions) =>
    Effect.gen(function* () {
      const { db } = yield* Database.Service
      const parentID = (yield* sessions.create({ title: "root" })).id
      // The names are chosen to be confused: "srcx" begins like "src", and "s_c" matches "src"
      // where an underscore stands for any character.
      const places = { src: "/repo/src", app: "/repo/src/app", srcx: "/repo/srcx", s_c: "/repo/s_c" }
      for (const [title, directory] of Object.entries(places)) {
        yield* Effect.provideService(sessions.create({ title, parentID }), InstanceRef, instance(directory))
      }
      // Turns the session in /repo/srcx into one without a stored path, and the one that was
      // updated longest ago. From here on its title is "old".
      const early = { title: "old", path: null, time_updated: 1 }
      yield* db.update(SessionTable).set(early).where(eq(SessionTable.title, "srcx"))

      // Sorted by title, so that these checks don't depend on the order of the list; that is
      // checked separately below.
      const titles = (input: Parameters<Session.Interface["list"]>[0]) =>
        Effect.map(sessions.list(input), (found) => found.map(({ title }) => title).sort())
      expect(yield* titles({ path: "src" })).toEqual(["app", "src"])
      // The underscore is taken literally, or "src" would be found too.
      expect(yield* titles({ path: "s_c" })).toEqual(["s_c"])
      // A session without a path is found by its directory instead, which brings in "old" beside
      // the two under "src".
      expect(yield* titles({ path: "src", directory: "/repo/srcx" })).toEqual(["app", "old", "src"])
      // An empty path covers the whole project, and the directory beside it narrows nothing.
      expect(yield* titles({ path: "", directory: "/repo/src" })).toHaveLength(5)
      // A directory alone must match exactly: "app", which lies below it, is left out. The scope
      // "project" in the next check lifts this limit.
      expect(yield* titles({ directory: "/repo/src" })).toEqual(["src"])
      expect(yield* titles({ directory: "/repo/src", scope: "project" })).toHaveLength(5)
      expect(yield* titles({ roots: true })).toEqual(["root"])
      // The search ignores case and looks at titles only: "old" isn't found, although its
      // directory contains "sr".
      expect(yield* titles({ search: "SR" })).toEqual(["src"])
      expect(yield* titles({ start: 2 })).not.toContain("old")
      // The list runs from the newest update to the oldest, and "old" was set to 1.
      expect((yield* sessions.list()).at(-1)?.title).toBe("old")
      expect(
        yield* Effect.provideService(sessions.list(), InstanceRef, instance("/repo", { id: ProjectID.make("x") })),
      ).toEqual([])
    }),
  ),
)

it.effect("pages through the sessions of all projects", () =>
  withSessions((sessions) =>
    Effect.gen(function* () {
      const { db } = yield* Database.Service
      const other = ProjectID.make("other")
      // The other project needs a row of its own, since the page shows the name and worktree
      // stored there.
      yield* db
        .insert(ProjectTable)
        .values({ id: other, name: "Other", worktree: AbsolutePath.make("/x"), sandboxes: [] })
      const [first, second, third] = [
        yield* sessions.create(),
        yield* Effect.provideService(sessions.create(), InstanceRef, instance("/x", { id: other })),
        yield* sessions.create(),
      ]
      // Gives the sessions the times 10, 20 and 30 in the order of their creation.
      for (const [index, { id }] of [first, second, third].entries()) {
        yield* db
          .update(SessionTable)
          .set({ time_updated: 10 * index + 10 })
          .where(eq(SessionTable.id, id))
      }
      yield* sessions.setArchived({ sessionID: third.id, time: 1 })

      // The third is the newest but archived, so the page of one holds the second.
      const page = yield* sessions.listGlobal({ limit: 1 })
      expect(page).toMatchObject([{ id: second.id, project: { id: "other", name: "Other", worktree: "/x" } }])
      // The cursor is the time of the last session seen, here 20, and is itself excluded: only the
      // first, at 10, remains.
      const rest = yield* sessions.listGlobal({ cursor: page[0]!.time.updated })
      expect(rest).toEqual([
        { ...first, time: { ...first.time, updated: 10 }, project: { id: "project", worktree: "/repo" } },
      ])
      // With archived ones allowed, the second at 20 and the third remain: `start` includes its
      // own value, unlike the cursor.
      expect(yield* sessions.listGlobal({ archived: true, start: 20 })).toHaveLength(2)
    }),
  ),
)

describe("a fork", () => {
  it.effect("copies the messages before the given one, with what they say of each other", () =>
    withSessions((sessions) =>
      Effect.gen(function* () {
        const source = yield* sessions.create({ title: "A", metadata: { a: 1 }, agent: "plan" })
        // Made by a client whose clock is ahead.
        const question = { ...userMessage(source.id), id: Session.MessageID.make("msg_zzz") }
        const answer = assistantMessage(question)
        const request = userMessage(source.id)
        const later = userMessage(source.id)
        for (const message of [question, answer, request, later]) yield* sessions.updateMessage(message)
        yield* sessions.updatePart(partOf(question, { type: "text", text: "Hello" }))
        yield* sessions.updatePart(step(answer, 2))
        // Points back at the question by id, as the answer does through its parent, so the fork
        // has two kinds of reference to rewrite.
        yield* sessions.updatePart(partOf(request, { type: "compaction", auto: true, tail_start_id: question.id }))

        // The given message is itself left out: question, answer and request are copied, `later`
        // is not.
        const fork = yield* sessions.fork({ sessionID: source.id, messageID: later.id })
        expect(fork).toMatchObject({ title: "A (fork #1)", metadata: { a: 1 } })
        // Title and metadata carry over, but the agent that was chosen for the source does not.
        expect(fork).not.toHaveProperty("agent")
        const [first, second, third, ...more] = yield* sessions.messages({ sessionID: fork.id })
        expect(more).toEqual([])
        expect(first).toMatchObject({ info: { time: question.time }, parts: [{ type: "text", text: "Hello" }] })
        // References lead to the copies: parent and tail start name the new id of the question,
        // not "msg_zzz".
        expect(second!.info).toMatchObject({ parentID: first!.info.id })
        expect(third!.parts).toMatchObject([{ tail_start_id: first!.info.id }])
        // The cost comes with the copied step of the answer.
        expect((yield* sessions.get(fork.id)).cost).toBe(2)

        expect(yield* sessions.messages({ sessionID: source.id })).toHaveLength(4)
        // Nothing stands before the first message, so the fork is empty, which is no failure.
        const empty = yield* sessions.fork({ sessionID: source.id, messageID: question.id })
        expect(yield* sessions.messages({ sessionID: empty.id })).toEqual([])
        // Without a message everything is copied, and the number in the title goes up instead of a
        // second one being added.
        const again = yield* sessions.fork({ sessionID: fork.id })
        expect(again.title).toBe("A (fork #2)")
      }),
    ),
  )

  it.effect("counts up only a number that follows a title", () =>
    withSessions((sessions) =>
      Effect.gen(function* () {
        const { id } = yield* sessions.create({ title: "(fork #3)" })
        // Here "(fork #3)" is the whole title, with nothing before it, so it is kept as a name and
        // gets a number of its own.
        expect((yield* sessions.fork({ sessionID: id })).title).toBe("(fork #3) (fork #1)")
      }),
    ),
  )
})

it.effect("stops a session's work, then removes its children and itself with all that is stored of them", () =>
  withSessions((sessions) =>
    Effect.gen(function* () {
      const { db } = yield* Database.Service
      const events = yield* EventV2Bridge.Service
      const parent = yield* sessions.create()
      const child = yield* sessions.create({ parentID: parent.id })
      yield* sessions.updateMessage(userMessage(child.id))
      const reverted = join(Global.Path.data, "storage/session_diff")
      // Both sessions get a stored diff, so that the empty folder below proves that the child's
      // file goes as well as the parent's.
      writeFiles(reverted, { [`${parent.id}.json`]: "[]", [`${child.id}.json`]: "[]" })
      const log: Array<unknown> = []
      const running = yield* Latch.make()
      const work = Effect.andThen(running.open, Effect.never)
      const stopping = Effect.onInterrupt(work, () => Effect.sync(() => log.push("stopped")))
      const loop = (yield* SessionRunState.Service).ensureRunning(child.id, Effect.never, () => stopping)
      yield* Effect.forkChild(loop)
      // The loop must be under way before the removal, or there would be no interruption to log.
      yield* running.await
      yield* events.listen((event) =>
        Effect.sync(() => {
          if (event.type === "session.deleted") log.push((event.data as { sessionID: string }).sessionID)
        }),
      )
      yield* sessions.remove(parent.id)
      // One log for both sources shows the order: the child's work stops first, then the child is
      // deleted, and the parent last.
      expect(log).toEqual(["stopped", child.id, parent.id])
      // The whole table is read, not just the rows of one session: no event of either may stay
      // behind, even that of the deletion.
      expect(yield* db.select().from(EventTable)).toEqual([])
      expect(readdirSync(reverted)).toEqual([])
      const missing = { _tag: "NotFoundError", message: `Session not found: ${parent.id}` }
      // Reading and removing a session that is gone fail alike, so a second removal is an error
      // and not a silent success. The cast gives the two effects one type.
      for (const attempt of [sessions.get(parent.id), sessions.remove(parent.id)]) {
        expect(yield* Effect.flip(attempt as Effect.Effect<unknown, unknown>)).toMatchObject(missing)
      }
    }),
  ),
)

it.effect("tells of a part as it was when it was stored", () =>
  withSessions((sessions) =>
    Effect.gen(function* () {
      const heard: Array<unknown> = []
      const message = yield* sessions.updateMessage(userMessage((yield* sessions.create()).id))
      // Listens only after the session and its message are stored, so that the part's event is the
      // only one heard.
      yield* (yield* EventV2Bridge.Service).listen((event) => Effect.sync(() => void heard.push(event.data)))
      const metadata = { state: "old" }
      yield* sessions.updatePart(partOf(message, { type: "text", text: "Hello", metadata }))
      // Changes the caller's own object after the call. The event must not share it, or a listener
      // that kept the event would see "new".
      metadata.state = "new"
      expect(heard).toMatchObject([{ part: { metadata: { state: "old" } } }])
    }),
  ),
)

it("a session's plan stands in its repository, or else among the user's data", () => {
  // The two times differ to show that the file is named after the creation, 5, which doesn't
  // change as the session goes on.
  const session = { slug: "quiet-otter", time: { created: 5, updated: 6 } }
  const file = "plans/5-quiet-otter.md"
  expect(Session.plan(session, instance())).toBe(`/repo/.zodezidez/${file}`)
  // With "/" as the worktree there is no repository folder to write to. Only the end of the path
  // is compared, as the data folder before it depends on the machine.
  expect(Session.plan(session, { worktree: "/", project: {} as never })).toMatch(new RegExp(`data/zodezidez/${file}$`))
})

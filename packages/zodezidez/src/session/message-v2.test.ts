/*
 * Writes messages and parts through the session service and reads them back through `MessageV2`,
 * with a session made for each case that needs the database. Those cases cover order and paging, a
 * history longer than one internal page, compaction, and records too long to be fetched along with
 * their row. The cursor's text is tested by itself, without a database.
 */
import { it } from "@effect/vitest"
import type * as Database from "@zodezidez/core/database"
import * as V1 from "@zodezidez/schema/v1/session"
import { Effect } from "effect"
import { expect } from "vitest"
import { assistantMessage, partOf, userMessage, withDatabase } from "../testing/session.ts"
import * as MessageV2 from "./message-v2.ts"
import * as Session from "./session.ts"

const withSession = <A, E>(
  test: (sessions: Session.Interface, id: Session.SessionID) => Effect.Effect<A, E, Database.Service>,
) =>
  Effect.gen(function* () {
    const sessions = yield* Session.Service
    return yield* test(sessions, (yield* sessions.create()).id)
  }).pipe(Effect.provide(withDatabase(Session.node)))

const ids = (messages: ReadonlyArray<V1.WithParts>) => messages.map(({ info }) => info.id)

it.effect("pages through messages by the time they were made, then by identifier", () =>
  withSession((sessions, sessionID) =>
    Effect.gen(function* () {
      expect(yield* MessageV2.page({ sessionID, limit: 2 })).toEqual({ items: [], more: false })
      // Three of them at the same time; the oldest with the greatest identifier.
      const times = { msg_z: 1, msg_a: 2, msg_b: 2, msg_c: 2, msg_0: 3 }
      for (const [id, created] of Object.entries(times)) {
        const message = { ...userMessage(sessionID, { time: { created } }), id: V1.MessageID.make(id) }
        yield* sessions.updateMessage(message)
        for (const text of ["one", "two"]) yield* sessions.updatePart(partOf(message, { type: "text", text }))
      }
      const pages: Array<Array<string>> = []
      let before: string | undefined
      // Walks from the newest page back to the oldest; the missing cursor of the last page ends
      // the loop.
      do {
        const page: MessageV2.Page = yield* MessageV2.page({ sessionID, limit: 2, before })
        pages.push(ids(page.items))
        expect(page.items[0]!.parts).toMatchObject([{ text: "one" }, { text: "two" }])
        expect(page.more).toBe(page.cursor !== undefined)
        before = page.cursor
      } while (before)
      // With a limit of 2, three rows are read: `msg_0`, `msg_c` and `msg_b`. The third only shows
      // that there is more, and the cursor is `msg_c` at time 2. The next page therefore starts at
      // `msg_b`, which has the same time but a smaller identifier.
      expect(pages).toEqual([["msg_c", "msg_0"], ["msg_a", "msg_b"], ["msg_z"]])

      const sessionGone = { sessionID: Session.SessionID.make("ses_x"), limit: 1 }
      expect(yield* Effect.flip(MessageV2.page(sessionGone))).toMatchObject({ message: "Session not found: ses_x" })
      // `page` fails for a session that does not exist, whereas `stream` turns that failure into
      // an empty list.
      expect(yield* MessageV2.stream(sessionGone.sessionID)).toEqual([])
      const messageID = V1.MessageID.make("msg_a")
      expect((yield* MessageV2.get({ sessionID, messageID })).parts).toEqual(yield* MessageV2.parts(messageID))
      // `msg_a` does exist, but the lookup must match the session as well.
      expect(yield* Effect.flip(MessageV2.get({ ...sessionGone, messageID }))).toMatchObject({
        message: "Message not found: msg_a",
      })
    }),
  ),
)

it.effect("reads a long history whole, its newest part, and what follows the last compaction", () =>
  withSession((sessions, sessionID) =>
    Effect.gen(function* () {
      // `walk` reads 50 messages at a time, so 120 take three pages and the joins between them are
      // tested too.
      const messages = Array.from({ length: 120 }, () => userMessage(sessionID))
      for (const message of messages) yield* sessions.updateMessage(message)
      const all = messages.map(({ id }) => id)
      expect(ids(yield* MessageV2.stream(sessionID))).toEqual(all.toReversed())
      expect(ids(yield* sessions.messages({ sessionID, limit: 0 }))).toEqual(all)
      expect(ids(yield* sessions.messages({ sessionID, limit: 3 }))).toEqual(all.slice(-3))
      // Eight messages satisfy the condition; the newest of them is expected.
      expect((yield* sessions.findMessage(sessionID, ({ info }) => info.id <= all[7]!))?.info.id).toBe(all[7])
      expect(yield* sessions.findMessage(sessionID, () => false)).toBeUndefined()

      const request = messages[60]!
      yield* sessions.updatePart(partOf(request, { type: "compaction", auto: true }))
      const summary = yield* sessions.updateMessage(assistantMessage(request, { summary: true, finish: "stop" }))
      const history = ids(yield* MessageV2.filterCompactedEffect(sessionID))
      // The summary was written after all 120 messages, yet it comes right behind its request,
      // ahead of the messages that followed.
      expect(history).toEqual([request.id, summary.id, ...all.slice(61)])

      // These paths come to about 159,000 bytes of JSON, above the 64,000 up to which a patch is
      // read with its row. The first reading fetches it separately, the second takes it from
      // memory.
      const files = Array.from({ length: 10_000 }, (_, n) => `/project/${n}`)
      const patch = yield* sessions.updatePart(partOf(summary, { type: "patch", hash: "a", files }))
      for (const _ of ["first", "again"]) expect(yield* MessageV2.parts(summary.id)).toEqual([patch])
    }),
  ),
)

it.effect("reads a turn whose diffs are too long without them, and no more messages at once than wanted", () =>
  withSession((sessions, sessionID) =>
    Effect.gen(function* () {
      const question = yield* sessions.updateMessage(userMessage(sessionID, { system: "Be brief" }))
      // In JSON each line break takes two bytes, so the patch has 15,000,000 bytes and exceeds
      // `MAX_RECORD_BYTES`.
      const diffs = [{ file: "a", patch: "+\n".repeat(5_000_000), additions: 5_000_000, deletions: 0 }]
      yield* sessions.updateMessage({ ...question, summary: { diffs } })
      const answer = yield* sessions.updateMessage(assistantMessage(question))
      for (const message of [question, answer]) {
        yield* sessions.updatePart(partOf(message, { type: "text", text: "word ".repeat(1000) }))
      }
      const page = (maximumBytes: number, before?: string) =>
        MessageV2.page({ sessionID, limit: 5, maximumBytes, before })
      // `question` is the record from before the diffs, without a `summary`: it is restored from
      // the short event in the log, not from the long row.
      expect((yield* page(20_000)).items.map(({ info }) => info)).toEqual([question, answer])
      // Each text counts for some 5,200 bytes, so 8000 has room for one message and 20,000 for
      // both.
      const newest = yield* page(8000)
      expect(ids(newest.items)).toEqual([answer.id])
      // Even a limit of one byte yields a message; otherwise paging could not advance.
      expect(ids((yield* page(1, newest.cursor)).items)).toEqual([question.id])
    }),
  ),
)

it("refuses what is no cursor", () => {
  const position = { id: V1.MessageID.make("msg_1"), time: 5 }
  const text = MessageV2.cursor.encode(position)
  expect(Buffer.from(text, "base64url").toString()).toBe('{"id":"msg_1","time":5}')
  expect(MessageV2.cursor.decode(text)).toEqual(position)
  // In turn: empty text, an identifier of another kind, a negative time and no time at all.
  for (const json of ["", '{"id":"ses_1","time":5}', '{"id":"msg_1","time":-1}', '{"id":"msg_1"}']) {
    expect(() => MessageV2.cursor.decode(Buffer.from(json).toString("base64url"))).toThrow()
  }
})

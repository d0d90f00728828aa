// Reads the messages of the first-generation engine with their parts. All writing goes through the session service.
import * as Database from "@zodezidez/core/database"
import { MessageTable, PartTable, SessionTable } from "@zodezidez/core/session/sql"
import type { SessionID } from "@zodezidez/schema/session-id"
import * as V1 from "@zodezidez/schema/v1/session"
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import { and, asc, desc, eq, type SQL, sql } from "drizzle-orm"
import { Effect, Schema } from "effect"
import { NotFoundError } from "../storage/not-found.ts"
import { historyStart, summaryFirst } from "./message/history.ts"

export { SYNTHETIC_ATTACHMENT_PROMPT } from "../util/attachment-prompt.ts"
export { fromError } from "./message/failure.ts"
export { filterCompacted, latest } from "./message/history.ts"
export { toModelMessages, toModelMessagesEffect } from "./message/model-messages.ts"

const { MessageUpdated, MessageRemoved, PartUpdated, PartDelta, PartRemoved } = V1.Event
export const Event = { Updated: MessageUpdated, Removed: MessageRemoved, PartUpdated, PartDelta, PartRemoved }

const Position = Schema.Struct({
  id: V1.MessageID,
  time: Schema.Finite.check(Schema.isGreaterThanOrEqualTo(0)),
})
const PositionJson = Schema.fromJsonString(Position)

/** Where a page begins: the message that it stands before. */
export const cursor = {
  encode: ({ id, time }: typeof Position.Type) => Buffer.from(JSON.stringify({ id, time })).toString("base64url"),
  /** Throws when the text is no cursor. */
  decode: (text: string) => Schema.decodeUnknownSync(PositionJson)(Buffer.from(text, "base64url").toString()),
}

export interface Page {
  /** Oldest first. */
  readonly items: Array<V1.WithParts>
  /** Whether there are older messages. */
  readonly more: boolean
  readonly cursor?: string
}

const prepare = (db: EffectSQLiteDatabase) => {
  const [session, message] = [sql.placeholder("session"), sql.placeholder("message")]
  const messages = { id: MessageTable.id, time: MessageTable.time_created, data: MessageTable.data }
  const parts = { id: PartTable.id, message: PartTable.message_id, session: PartTable.session_id, data: PartTable.data }
  const before = (data: typeof MessageTable.data | SQL<MessageRow["data"]>) =>
    db
      .select({ ...messages, data })
      .from(MessageTable)
      .where(
        and(
          eq(MessageTable.session_id, session),
          sql`(${MessageTable.time_created}, ${MessageTable.id}) < (${sql.placeholder("time")}, ${sql.placeholder("id")})`,
        ),
      )
      .orderBy(desc(MessageTable.time_created), desc(MessageTable.id))
      .limit(sql.placeholder("limit"))
      .prepare()
  return {
    session: db.select({ id: SessionTable.id }).from(SessionTable).where(eq(SessionTable.id, session)).prepare(),
    message: db
      .select(messages)
      .from(MessageTable)
      .where(and(eq(MessageTable.id, message), eq(MessageTable.session_id, session)))
      .prepare(),
    before: before(MessageTable.data),
    beforeWithoutDiffs: before(
      sql`json_replace(${MessageTable.data}, '$.summary.diffs', json('[]'))`.mapWith(MessageTable.data),
    ),
    part: db
      .select(parts)
      .from(PartTable)
      .where(
        and(
          eq(PartTable.id, sql.placeholder("part")),
          eq(PartTable.message_id, message),
          eq(PartTable.session_id, session),
        ),
      )
      .prepare(),
    parts: db
      .select(parts)
      .from(PartTable)
      .where(sql`${PartTable.message_id} in (select value from json_each(${sql.placeholder("messages")}))`)
      .orderBy(asc(PartTable.message_id), asc(PartTable.id))
      .prepare(),
  }
}

const prepared = new WeakMap<EffectSQLiteDatabase, ReturnType<typeof prepare>>()

const statements = Effect.map(Database.Service, ({ db }) => {
  const known = prepared.get(db) ?? prepare(db)
  prepared.set(db, known)
  return known
})

type PartRow = Effect.Success<ReturnType<ReturnType<typeof prepare>["parts"]["all"]>>[number]
type MessageRow = Pick<typeof MessageTable.$inferSelect, "id" | "data">

// The data of a row is parsed for this reader alone, and a long history has thousands of rows: it is not copied.
const toPart = ({ id, message: messageID, session: sessionID, data }: PartRow) =>
  Object.assign(data, { id, messageID, sessionID }) as V1.Part

const partsOf = Effect.fnUntraced(function* (messageIDs: ReadonlyArray<V1.MessageID>) {
  const groups = new Map<string, Array<V1.Part>>(messageIDs.map((id) => [id, []]))
  const rows = yield* (yield* statements).parts.all({ messages: JSON.stringify(messageIDs) })
  for (const row of rows) groups.get(row.message)!.push(toPart(row))
  return groups
}, Effect.orDie)

const withParts = (sessionID: SessionID, rows: ReadonlyArray<MessageRow>) =>
  Effect.map(partsOf(rows.map(({ id }) => id)), (parts) =>
    rows.map(
      ({ id, data }): V1.WithParts => ({
        info: Object.assign(data, { id, sessionID }) as V1.Info,
        parts: parts.get(id)!,
      }),
    ),
  )

/** The parts of a message in their order. */
export const parts = (messageID: V1.MessageID) => Effect.map(partsOf([messageID]), (groups) => groups.get(messageID)!)

export const getPart = Effect.fnUntraced(function* (input: {
  readonly sessionID: SessionID
  readonly messageID: V1.MessageID
  readonly partID: V1.PartID
}) {
  const { sessionID: session, messageID: message, partID: part } = input
  const row = yield* (yield* statements).part.get({ session, message, part })
  return row && toPart(row)
}, Effect.orDie)

export const get = Effect.fn("MessageV2.get")(function* (input: {
  readonly sessionID: SessionID
  readonly messageID: V1.MessageID
}) {
  const { sessionID: session, messageID: message } = input
  const row = yield* Effect.orDie((yield* statements).message.get({ session, message }))
  if (!row) return yield* new NotFoundError({ message: `Message not found: ${message}` })
  const [found] = yield* withParts(session, [row])
  return found!
})

/** The newest messages, or the newest of those that stand before the cursor. */
export const page = Effect.fn("MessageV2.page")(function* (input: {
  readonly sessionID: SessionID
  readonly limit: number
  readonly before?: string | undefined
  /** Leaves the list of each turn's changed files empty. */
  readonly withoutDiffs?: boolean | undefined
}) {
  const { sessionID: session, limit, before } = input
  const start = before === undefined ? { id: "", time: Number.MAX_SAFE_INTEGER } : cursor.decode(before)
  const read = yield* statements
  const rows = yield* Effect.orDie(
    (input.withoutDiffs ? read.beforeWithoutDiffs : read.before).all({ session, ...start, limit: limit + 1 }),
  )
  if (rows.length === 0 && !(yield* Effect.orDie(read.session.get({ session })))) {
    return yield* new NotFoundError({ message: `Session not found: ${session}` })
  }
  const more = rows.length > limit
  const kept = rows.slice(0, limit).reverse()
  const items = yield* withParts(session, kept)
  return { items, more, ...(more && { cursor: cursor.encode(kept[0]!) }) } satisfies Page
})

const PAGE = 50

/** Hands over a session's messages, newest first, until `visit` says that it has seen enough. */
export const walk = Effect.fnUntraced(function* (
  sessionID: SessionID,
  visit: (message: V1.WithParts) => boolean,
  { withoutDiffs = false } = {},
) {
  let before: string | undefined
  do {
    const { items, cursor }: Page = yield* page({ sessionID, limit: PAGE, before, withoutDiffs })
    if (items.toReversed().some(visit)) return
    before = cursor
  } while (before !== undefined)
})

/** Every message of a session, newest first; none when there is no such session. */
export const stream = (sessionID: SessionID) =>
  Effect.suspend(() => {
    const messages: Array<V1.WithParts> = []
    const collect = walk(sessionID, (message) => messages.push(message) === 0)
    return Effect.as(
      Effect.catchTag(collect, "NotFoundError", () => Effect.void),
      messages,
    )
  })

/**
 * The history that the model sees, oldest first. What a compaction has summed up is not read, and neither are the diffs
 * of the turns: they hold whole files, which would fill the memory with garbage at every step.
 */
export const filterCompactedEffect = (sessionID: SessionID) =>
  Effect.suspend(() => {
    const messages: Array<V1.WithParts> = []
    const isStart = historyStart()
    const visit = (message: V1.WithParts) => {
      messages.push(message)
      return isStart(message)
    }
    const collect = walk(sessionID, visit, { withoutDiffs: true })
    return Effect.map(
      Effect.catchTag(collect, "NotFoundError", () => Effect.void),
      () => summaryFirst(messages.reverse()),
    )
  })

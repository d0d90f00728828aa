// Reads the messages of the first-generation engine with their parts. All writing goes through the session service.
import * as Database from "@zodezidez/core/database"
import { EventTable } from "@zodezidez/core/event/sql"
import { MessageTable, PartTable, SessionTable } from "@zodezidez/core/session/sql"
import { versionedType } from "@zodezidez/schema/event"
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

/**
 * The diffs of a turn may list tens of thousands of files, and those of earlier versions held hundreds of megabytes. A
 * longer record is read without its diffs, since SQLite would hold up the whole server while it fetches the row.
 */
const MAX_RECORD_BYTES = 12_000_000
/** The same for readers who don't want the diffs anyway. */
const MAX_SHORT_BYTES = 64_000
/** So many long lists of changed files stay in memory. */
const MAX_PATCHES = 10

const { type, durable } = V1.Event.MessageUpdated
const updated = versionedType(type, durable!.version)

const prepare = (db: EffectSQLiteDatabase) => {
  const [session, message] = [sql.placeholder("session"), sql.placeholder("message")]
  // The length is known without the row's text.
  const bytes = sql<number>`octet_length(${MessageTable.data})`
  const data = sql`${MessageTable.data}`
  const dataWithoutDiffs = sql`json_replace(${data}, '$.summary.diffs', json('[]'))`
  const messages = (read: SQL) => ({
    id: MessageTable.id,
    time: MessageTable.time_created,
    bytes,
    data: sql`case when ${bytes} <= ${sql.placeholder("most")} then ${read} end`.mapWith(
      MessageTable.data,
    ) as SQL<MessageData | null>,
  })
  const before = (read: SQL) =>
    db
      .select(messages(read))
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
  const parts = { id: PartTable.id, message: PartTable.message_id, session: PartTable.session_id, data: PartTable.data }
  const isLongPatch = sql`octet_length(${PartTable.data}) > ${MAX_SHORT_BYTES}
    and substr(${PartTable.data}, 1, 15) = '{"type":"patch"'`
  const shortParts = {
    ...parts,
    data: sql`case when not (${isLongPatch}) then ${PartTable.data} end`.mapWith(
      PartTable.data,
    ) as SQL<PartData | null>,
  }
  return {
    session: db.select({ id: SessionTable.id }).from(SessionTable).where(eq(SessionTable.id, session)).prepare(),
    message: db
      .select(messages(data))
      .from(MessageTable)
      .where(and(eq(MessageTable.id, message), eq(MessageTable.session_id, session)))
      .prepare(),
    before: before(data),
    beforeWithoutDiffs: before(dataWithoutDiffs),
    /** A user's message as the log tells it without its diffs. */
    logged: db
      .select({ data: EventTable.data })
      .from(EventTable)
      .where(
        and(
          eq(EventTable.aggregate_id, session),
          eq(EventTable.type, updated),
          sql`case when octet_length(${EventTable.data}) <= ${MAX_SHORT_BYTES}
            then ${EventTable.data} ->> '$.info.id' = ${message} and ${EventTable.data} ->> '$.info.role' = 'user' end`,
        ),
      )
      .orderBy(desc(EventTable.seq))
      .limit(1)
      .prepare(),
    withoutDiffs: db
      .select({ data: dataWithoutDiffs.mapWith(MessageTable.data) })
      .from(MessageTable)
      .where(eq(MessageTable.id, message))
      .prepare(),
    /** How much the parts of each message come to in an answer. */
    sizes: db
      .select({ message: PartTable.message_id, bytes: sql<number>`sum(octet_length(${PartTable.data}) + 200)` })
      .from(PartTable)
      .where(sql`${PartTable.message_id} in (select value from json_each(${sql.placeholder("messages")}))`)
      .groupBy(PartTable.message_id)
      .prepare(),
    /** Long records without their diffs, by id. Nothing else of a user's message ever changes. */
    short: new Map<string, string>(),
    /** The long lists of changed files that were read last, by id. Nobody changes them, and each step reads them again. */
    patches: new Map<string, PartData>(),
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
      .select(shortParts)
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

type PartRow = Effect.Success<ReturnType<ReturnType<typeof prepare>["part"]["all"]>>[number]
type PartData = (typeof PartTable.$inferSelect)["data"]
type MessageData = (typeof MessageTable.$inferSelect)["data"]
type MessageRow = Effect.Success<ReturnType<ReturnType<typeof prepare>["before"]["all"]>>[number]

// The data of a row is parsed for this reader alone, and a long history has thousands of rows: it is not copied.
const toPart = ({ id, message: messageID, session: sessionID, data }: PartRow) =>
  Object.assign(data, { id, messageID, sessionID }) as V1.Part

const readPatch = Effect.fnUntraced(function* ({ id, message, session }: Omit<PartRow, "data">) {
  const { part, patches } = yield* statements
  const data = patches.get(id) ?? (yield* part.get({ session, message, part: id }))?.data
  // Removed a moment ago.
  if (!data) return undefined
  patches.delete(id)
  patches.set(id, data)
  for (const oldest of patches.keys()) if (patches.size > MAX_PATCHES) patches.delete(oldest)
  return { ...data }
})

const partsOf = Effect.fnUntraced(function* (messageIDs: ReadonlyArray<V1.MessageID>) {
  const groups = new Map<string, Array<V1.Part>>(messageIDs.map((id) => [id, []]))
  const rows = yield* (yield* statements).parts.all({ messages: JSON.stringify(messageIDs) })
  for (const row of rows) {
    const data = row.data ?? (yield* readPatch(row))
    if (data) groups.get(row.message)!.push(toPart({ ...row, data }))
  }
  return groups
}, Effect.orDie)

const readWithoutDiffs = Effect.fnUntraced(function* (session: SessionID, message: V1.MessageID) {
  const { short, logged, withoutDiffs } = yield* statements
  const known = short.get(message)
  if (known !== undefined) return JSON.parse(known) as MessageData
  const event = yield* logged.get({ session, message })
  const data = event ? (event.data.info as MessageData) : (yield* withoutDiffs.get({ message }))!.data
  if (data.role !== "user") return data
  // The log may still tell of a few diffs, from an earlier step of the turn.
  if (data.summary) Object.assign(data.summary, { diffs: [] })
  short.set(message, JSON.stringify(data))
  return data
}, Effect.orDie)

const withParts = Effect.fnUntraced(function* (sessionID: SessionID, rows: ReadonlyArray<MessageRow>) {
  const parts = yield* partsOf(rows.map(({ id }) => id))
  const long = new Map<string, MessageData>()
  for (const { id, data } of rows) if (!data) long.set(id, yield* readWithoutDiffs(sessionID, id))
  return rows.map(
    ({ id, data }): V1.WithParts => ({
      info: Object.assign(data ?? long.get(id)!, { id, sessionID }) as V1.Info,
      parts: parts.get(id)!,
    }),
  )
})

/** The first of the rows whose messages fit into so many bytes, and one in any case. */
const fitting = Effect.fnUntraced(function* (rows: ReadonlyArray<MessageRow>, maximumBytes: number) {
  const sizes = yield* (yield* statements).sizes.all({ messages: JSON.stringify(rows.map(({ id }) => id)) })
  const parts = new Map(sizes.map(({ message, bytes }) => [message, bytes]))
  let total = 0
  const end = rows.findIndex(({ id, data, bytes }) => {
    total += (data ? bytes : 0) + (parts.get(id) ?? 0)
    return total > maximumBytes
  })
  return end === -1 ? rows : rows.slice(0, Math.max(1, end))
}, Effect.orDie)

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
  const row = yield* Effect.orDie((yield* statements).message.get({ session, message, most: MAX_RECORD_BYTES }))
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
  /** Ends the page early, after one message at least. */
  readonly maximumBytes?: number | undefined
}) {
  const { sessionID: session, limit, withoutDiffs = false, maximumBytes } = input
  const start = input.before === undefined ? { id: "", time: Number.MAX_SAFE_INTEGER } : cursor.decode(input.before)
  const read = yield* statements
  const most = withoutDiffs ? MAX_SHORT_BYTES : MAX_RECORD_BYTES
  const before = withoutDiffs ? read.beforeWithoutDiffs : read.before
  const rows = yield* Effect.orDie(before.all({ session, ...start, limit: limit + 1, most }))
  if (rows.length === 0 && !(yield* Effect.orDie(read.session.get({ session })))) {
    return yield* new NotFoundError({ message: `Session not found: ${session}` })
  }
  const wanted = rows.slice(0, limit)
  const kept = (maximumBytes ? yield* fitting(wanted, maximumBytes) : wanted).toReversed()
  const more = rows.length > kept.length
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

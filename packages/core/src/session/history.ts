// Reads a session's messages. A model is given those from the latest compaction on, and the updates of the system context
// that its baseline does not hold yet.
import type { SessionID } from "@zodezidez/schema/session-id"
import * as SessionMessage from "@zodezidez/schema/session-message"
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import { and, asc, desc, eq, gt, gte, ne, or, type SQL, sql } from "drizzle-orm"
import { Effect, Option, Schema } from "effect"
import { MessageDecodeError } from "./errors.ts"
import { SessionContextEpochTable as EpochTable, SessionMessageTable as Table } from "./sql.ts"

/**
 * Selects rows of a session's messages, decodes them against the schema and gives them in the
 * order of their event numbers. Those numbers are also what the compaction and the baseline are
 * compared by. `load` looks up the stored baseline, `entriesForRunner` picks the rows for the
 * model, and `loadForRunner` drops the numbers. A failing query is a defect, while a row that
 * can't be decoded is a typed failure of the whole read.
 */
export interface Entry {
  /** The number of the event that made the message. */
  readonly seq: number
  readonly message: SessionMessage.Message
}

type Database = EffectSQLiteDatabase
type Row = Pick<typeof Table.$inferSelect, "id" | "type" | "seq" | "data">

const columns = { id: Table.id, type: Table.type, seq: Table.seq, data: Table.data }
const decodeMessage = Schema.decodeUnknownOption(SessionMessage.Message)

export const decode = Effect.fnUntraced(function* (sessionID: SessionID, rows: ReadonlyArray<Row>) {
  const entries: Array<Entry> = []
  for (const { id, type, seq, data } of rows) {
    // The columns `id` and `type` are not part of the stored data and must be put back before
    // decoding.
    const message = decodeMessage({ ...data, id, type })
    // The first bad row ends the read; the entries decoded before it are not returned.
    if (Option.isNone(message)) return yield* new MessageDecodeError({ sessionID, messageID: id })
    entries.push({ seq, message: message.value })
  }
  return entries
})

export const messagesOf = (entries: ReadonlyArray<Entry>) => entries.map(({ message }) => message)

/** The session's messages that meet a condition, oldest first unless told otherwise. */
export const select = (db: Database, sessionID: SessionID, where: SQL | undefined, order = asc, limit?: number) => {
  const query = db
    .select(columns)
    .from(Table)
    .where(and(eq(Table.session_id, sessionID), where))
    .orderBy(order(Table.seq))
  // The limit applies after the ordering, so with `desc` it keeps the newest messages, and gives
  // them newest first.
  const rows = Effect.orDie((limit === undefined ? query : query.limit(limit)).all())
  return Effect.flatMap(rows, (rows) => decode(sessionID, rows))
}

const latest = (db: Database, sessionID: SessionID, where: SQL) =>
  db
    .select({ seq: Table.seq })
    .from(Table)
    .where(and(eq(Table.session_id, sessionID), where))
    .orderBy(desc(Table.seq))
    .limit(1)
    .get()
    .pipe(Effect.orDie)

export const latestCompaction = (db: Database, sessionID: SessionID) =>
  latest(db, sessionID, eq(Table.type, "compaction"))

/** Where a message stands in its session. */
export const position = (db: Database, sessionID: SessionID, id: SessionMessage.ID) =>
  Effect.map(latest(db, sessionID, eq(Table.id, id)), (row) => row?.seq)

/**
 * The comparison includes the compaction message itself. Without a compaction this is undefined,
 * which `and` ignores, so the whole session is meant.
 */
const sinceCompaction = (db: Database, sessionID: SessionID) =>
  Effect.map(latestCompaction(db, sessionID), (compaction) => compaction && gte(Table.seq, compaction.seq))

export const entriesForRunner = Effect.fn("SessionHistory.entriesForRunner")(function* (
  db: Database,
  sessionID: SessionID,
  baselineSeq?: number,
) {
  const recent = yield* sinceCompaction(db, sessionID)
  // Without a baseline, system messages fall under the same cut as the others.
  if (baselineSeq === undefined) return yield* select(db, sessionID, recent)
  // Strictly greater, because an update numbered like the baseline is already in it.
  const updates = and(eq(Table.type, "system"), gt(Table.seq, baselineSeq))
  // With a compaction at 40 and a baseline of 55, this gives system messages from 56 on and the
  // others from 40 on. With a baseline of 30, system messages from 31 on are included, although
  // they precede the compaction.
  return yield* select(db, sessionID, or(and(ne(Table.type, "system"), recent), updates))
})

export const loadForRunner = Effect.fn("SessionHistory.loadForRunner")(
  (db: Database, sessionID: SessionID, baselineSeq?: number) =>
    Effect.map(entriesForRunner(db, sessionID, baselineSeq), messagesOf),
)

export const load = Effect.fn("SessionHistory.load")(function* (db: Database, sessionID: SessionID) {
  const epoch = db.select({ seq: EpochTable.baseline_seq }).from(EpochTable).where(eq(EpochTable.session_id, sessionID))
  // A session without an epoch row has no baseline and takes the simple path of
  // `entriesForRunner`.
  return yield* loadForRunner(db, sessionID, (yield* Effect.orDie(epoch.get()))?.seq)
})

/** The tool calls of the current context that have no result. Searching the text spares decoding a whole history. */
export const unsettledTools = Effect.fnUntraced(function* (db: Database, sessionID: SessionID) {
  // Only a coarse sieve: a tool's input or output may hold the same word as a value. The state is
  // therefore checked again after decoding.
  const mentions = sql`(instr(${Table.data}, '"pending"') or instr(${Table.data}, '"running"'))`
  const where = and(eq(Table.type, "assistant"), yield* sinceCompaction(db, sessionID), mentions)
  // Every message that passed the sieve is decoded whole, so one that can't be decoded fails this
  // search too.
  return messagesOf(yield* select(db, sessionID, where)).flatMap((message) =>
    (message.type === "assistant" ? message.content : [])
      .filter((item) => item.type === "tool")
      .filter(({ state }) => state.status === "pending" || state.status === "running")
      .map((tool) => ({ assistantMessageID: message.id, tool })),
  )
})

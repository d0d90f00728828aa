// The baseline of a session's system context, and the snapshot of what the model has been told since. An epoch begins with
// the first turn, and anew after a compaction, a move, a committed revert, or a change that no update can tell.
import { ContextUpdated } from "@zodezidez/schema/session-event"
import type { SessionID } from "@zodezidez/schema/session-id"
import * as SessionMessage from "@zodezidez/schema/session-message"
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import { eq } from "drizzle-orm"
import { DateTime, Effect, Schema } from "effect"
import * as Event from "../event.ts"
import * as SystemContext from "../system-context.ts"
import { ContextSnapshotDecodeError } from "./errors.ts"
import { latestCompaction } from "./history.ts"
import { SessionContextEpochTable as Table } from "./sql.ts"

export interface Epoch {
  readonly baseline: string
  /** The updates up to this event are part of the baseline. */
  readonly baselineSeq: number
}

type Database = EffectSQLiteDatabase
type Load = Effect.Effect<SystemContext.SystemContext>

const of = (sessionID: SessionID) => eq(Table.session_id, sessionID)

const exists = Effect.fn("SessionContextEpoch.exists")(function* (db: Database, sessionID: SessionID) {
  return (yield* db.select({ id: Table.session_id }).from(Table).where(of(sessionID)).get()) !== undefined
}, Effect.orDie)

const find = Effect.fn("SessionContextEpoch.find")((db: Database, sessionID: SessionID) =>
  Effect.orDie(db.select().from(Table).where(of(sessionID)).get()),
)

const create = Effect.fnUntraced(function* (db: Database, context: SystemContext.SystemContext, sessionID: SessionID) {
  const generation = yield* SystemContext.initialize(context)
  const baselineSeq = yield* Event.latestSequence(db, sessionID)
  const row = { session_id: sessionID, ...generation, baseline_seq: baselineSeq }
  yield* Effect.orDie(db.insert(Table).values(row).run())
  return { baseline: generation.baseline, baselineSeq } satisfies Epoch
})

const change = Effect.fnUntraced(function* (
  db: Database,
  sessionID: SessionID,
  values: Partial<typeof Table.$inferInsert>,
) {
  const changed = yield* db.update(Table).set(values).where(of(sessionID)).returning({ id: Table.session_id })
  if (changed.length === 0) yield* Effect.die(new Error("Context Epoch not found"))
}, Effect.orDie)

/** Gives nothing, and loads nothing, when the session has an epoch already. */
export const initialize = Effect.fn("SessionContextEpoch.initialize")(function* (
  db: Database,
  load: Load,
  sessionID: SessionID,
) {
  return (yield* exists(db, sessionID)) ? undefined : yield* create(db, yield* load, sessionID)
})

/** Brings the epoch up to date; a change of the context becomes a system message. */
export const prepare = Effect.fn("SessionContextEpoch.prepare")(function* (
  db: Database,
  events: Event.Interface,
  load: Load,
  sessionID: SessionID,
) {
  const context = yield* load
  const row = yield* find(db, sessionID)
  if (!row) return yield* create(db, context, sessionID)
  const stored = yield* Effect.mapError(
    Schema.decodeUnknownEffect(SystemContext.Snapshot)(row.snapshot),
    (error) => new ContextSnapshotDecodeError({ sessionID, details: String(error) }),
  )
  const compaction = yield* latestCompaction(db, sessionID)
  const compactedAt = compaction && compaction.seq > row.baseline_seq ? compaction.seq : undefined
  const result = yield* (compactedAt === undefined ? SystemContext.reconcile : SystemContext.replace)(context, stored)

  if (result._tag === "ReplacementReady") {
    const baselineSeq = compactedAt ?? (yield* Event.latestSequence(db, sessionID))
    yield* change(db, sessionID, { ...result.generation, baseline_seq: baselineSeq })
    return { baseline: result.generation.baseline, baselineSeq }
  }
  if (result._tag === "Updated") {
    const { text, snapshot } = result
    const data = { sessionID, messageID: SessionMessage.ID.create(), timestamp: yield* DateTime.now, text }
    yield* events.publish(ContextUpdated, data, { commit: () => change(db, sessionID, { snapshot }) })
  }
  return { baseline: row.baseline, baselineSeq: row.baseline_seq }
})

export const reset = Effect.fn("SessionContextEpoch.reset")(function* (db: Database, sessionID: SessionID) {
  yield* db.delete(Table).where(of(sessionID))
}, Effect.orDie)

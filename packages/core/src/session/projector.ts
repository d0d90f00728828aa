// Turns durable session events into rows, inside the commit of each event; nothing else writes those rows. The first
// generation's sessions, messages and parts are written here, the second generation's rows in `projections.ts`.
import * as V1 from "@zodezidez/schema/v1/session"
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import { and, eq, sql } from "drizzle-orm"
import { Effect, Layer } from "effect"
import * as Database from "../database.ts"
import { makeGlobalNode } from "../effect/app-node.ts"
import { refuse } from "../event/errors.ts"
import * as Outdated from "../event/outdated.ts"
import * as EventV2 from "../event.ts"
import { WorkspaceTable } from "../workspace/sql.ts"
import * as Projections from "./projections.ts"
import { sessionRow } from "./session-row.ts"
import { MessageTable, PartTable, SessionTable } from "./sql.ts"

/** A session with the id of a new one is there already. */
export class SessionAlreadyProjected extends Error {
  override readonly name = "SessionAlreadyProjected"
}

type PartData = (typeof PartTable.$inferSelect)["data"]

const prepare = (db: EffectSQLiteDatabase) => {
  const [id, session, message] = [sql.placeholder("id"), sql.placeholder("session"), sql.placeholder("message")]
  const [time, data] = [sql.placeholder("time"), sql.placeholder("data")]
  const plus = (column: keyof typeof SessionTable.$inferSelect) =>
    sql`${SessionTable[column]} + ${sql.placeholder(column)}`
  // Most parts are large and have no usage, and searching a text is cheaper than parsing it.
  const ending = sql`case when instr(${PartTable.data}, '"step-finish"') then ${PartTable.data} end`
  const isPreview = sql<number>`length(${PartTable.data}) > 2000 and instr(${PartTable.data}, '"status":"running"')`
  const stored = { session_id: PartTable.session_id, ending: ending.mapWith(PartTable.data), isPreview }

  return {
    applyUsage: db
      .update(SessionTable)
      .set({
        cost: plus("cost"),
        tokens_input: plus("tokens_input"),
        tokens_output: plus("tokens_output"),
        tokens_reasoning: plus("tokens_reasoning"),
        tokens_cache_read: plus("tokens_cache_read"),
        tokens_cache_write: plus("tokens_cache_write"),
        // Usage does not count as a change of the session.
        time_updated: sql`${SessionTable.time_updated}`,
      })
      .where(eq(SessionTable.id, session))
      .prepare(),
    revert: db.select({ revert: SessionTable.revert }).from(SessionTable).where(eq(SessionTable.id, session)).prepare(),
    putMessage: db
      .insert(MessageTable)
      .values({ id, session_id: session, time_created: time, data })
      .onConflictDoUpdate({
        target: MessageTable.id,
        set: { data: sql`excluded.data` },
        setWhere: eq(MessageTable.session_id, sql`excluded.session_id`),
      })
      .returning({ id: MessageTable.id })
      .prepare(),
    holdsFiles: db
      // A long one holds nothing else, and searching it would take long.
      .select({
        answer: sql<number>`octet_length(${MessageTable.data}) > 10000 or instr(${MessageTable.data}, '"diffs":[{')`,
      })
      .from(MessageTable)
      .where(and(eq(MessageTable.id, message), eq(MessageTable.session_id, session)))
      .prepare(),
    messageSession: db
      .select({ session_id: MessageTable.session_id })
      .from(MessageTable)
      .where(eq(MessageTable.id, message))
      .prepare(),
    part: db.select(stored).from(PartTable).where(eq(PartTable.id, id)).prepare(),
    partsOf: db
      .select(stored)
      .from(PartTable)
      .where(and(eq(PartTable.message_id, message), eq(PartTable.session_id, session)))
      .prepare(),
    putPart: db
      .insert(PartTable)
      .values({ id, message_id: message, session_id: session, time_created: time, data })
      .onConflictDoUpdate({ target: PartTable.id, set: { data: sql`excluded.data` } })
      .prepare(),
  }
}

const make = Effect.gen(function* () {
  const events = yield* EventV2.Service
  const { db } = yield* Database.Service
  const statements = prepare(db)
  const makeOutdated = Outdated.make(db)
  const { Created, Updated, Deleted, MessageUpdated, MessageRemoved, PartUpdated, PartRemoved } = V1.Event

  /** Adds or takes back what a part's model call cost. Only the parts that end a step tell it. */
  const applyUsage = (session: string, part: PartData | null | undefined, sign: 1 | -1) => {
    // Rows of earlier versions may lack either figure.
    if (part?.type !== "step-finish" || part.cost === undefined || !part.tokens) return Effect.void
    const { cost, tokens } = part
    return statements.applyUsage.run({
      session,
      cost: sign * cost,
      tokens_input: sign * tokens.input,
      tokens_output: sign * tokens.output,
      tokens_reasoning: sign * tokens.reasoning,
      tokens_cache_read: sign * tokens.cache.read,
      tokens_cache_write: sign * tokens.cache.write,
    })
  }

  /** An event writes only what belongs to its own session; it would otherwise overwrite another's history. */
  const foreign = (
    { type, data }: { readonly type: string; readonly data: { readonly sessionID: string } },
    id: string,
  ) => refuse(type, `${id} does not belong to session ${data.sessionID}`)

  yield* events.project(
    Created,
    Effect.fnUntraced(function* (event) {
      const { sessionID, info } = event.data
      if (info.id !== sessionID) return yield* foreign(event, info.id)
      const inserted = yield* db
        .insert(SessionTable)
        .values(sessionRow(info))
        .onConflictDoNothing({ target: SessionTable.id })
        .returning({ id: SessionTable.id })
      if (inserted.length === 0) return yield* Effect.die(new SessionAlreadyProjected())
      if (!info.workspaceID) return
      yield* db.update(WorkspaceTable).set({ time_used: Date.now() }).where(eq(WorkspaceTable.id, info.workspaceID))
    }),
  )

  /** The first generation's record has no place for the `files` of a revert, without which it can't be cleared. */
  const keepingFiles = Effect.fnUntraced(function* ({ id, revert }: V1.SessionInfo) {
    if (!revert) return null
    const stored = (yield* statements.revert.get({ session: id }))?.revert
    const isSame = stored?.messageID === revert.messageID && stored.snapshot === revert.snapshot
    return isSame && "files" in stored ? { ...revert, files: stored.files } : revert
  })

  yield* events.project(
    Updated,
    Effect.fnUntraced(function* (event) {
      const { sessionID, info } = event.data
      if (info.id !== sessionID) return yield* foreign(event, info.id)
      const row = { ...sessionRow(info), revert: yield* keepingFiles(info) }
      yield* db.update(SessionTable).set(row).where(eq(SessionTable.id, sessionID))
    }),
  )

  yield* events.project(Deleted, ({ data }) => db.delete(SessionTable).where(eq(SessionTable.id, data.sessionID)))

  /** Before a message's next event, or its end. */
  const releaseFiles = Effect.fnUntraced(function* (session: string, message: string) {
    if ((yield* statements.holdsFiles.get({ session, message }))?.answer)
      yield* makeOutdated("message", session, message)
  })

  yield* events.project(
    MessageUpdated,
    Effect.fnUntraced(function* (event) {
      const { id, sessionID: session, ...data } = event.data.info
      if (session !== event.data.sessionID) return yield* foreign(event, id)
      if (data.role === "user") yield* releaseFiles(session, id)
      const written = yield* statements.putMessage.all({ id, session, time: data.time.created, data })
      if (written.length === 0) yield* foreign(event, id)
    }),
  )

  yield* events.project(
    MessageRemoved,
    Effect.fnUntraced(function* ({ data: { sessionID: session, messageID: message } }) {
      for (const part of yield* statements.partsOf.all({ message, session }))
        yield* applyUsage(session, part.ending, -1)
      yield* releaseFiles(session, message)
      yield* db.delete(MessageTable).where(and(eq(MessageTable.id, message), eq(MessageTable.session_id, session)))
    }),
  )

  yield* events.project(
    PartUpdated,
    Effect.fnUntraced(function* (event) {
      const { id, messageID: message, sessionID: session, ...data } = event.data.part
      const stored = yield* statements.part.get({ id })
      // A part that is there stays with its message; a new one must find its own.
      const owner = stored ?? (yield* statements.messageSession.get({ message }))
      if (session !== event.data.sessionID || (owner && owner.session_id !== session)) return yield* foreign(event, id)
      if (stored?.isPreview) yield* makeOutdated("part", session, id)
      yield* statements.putPart.run({ id, message, session, time: event.data.time, data })
      yield* applyUsage(session, stored?.ending, -1)
      yield* applyUsage(session, data, 1)
    }),
  )

  yield* events.project(
    PartRemoved,
    Effect.fnUntraced(function* ({ data: { sessionID: session, partID: id } }) {
      const stored = yield* statements.part.get({ id })
      if (stored?.session_id !== session) return
      yield* applyUsage(session, stored.ending, -1)
      yield* db.delete(PartTable).where(eq(PartTable.id, id))
    }),
  )

  yield* Projections.register(db, events)
})

export const layer = Layer.effectDiscard(make)
export const node = makeGlobalNode({ name: "session-projector", layer, deps: [EventV2.node, Database.node] })

// The inbox of a session. A prompt is admitted at any time; the session's drain promotes it into the conversation. Both
// are events, and their projections here refuse what contradicts the stored entry.
import { Prompt } from "@zodezidez/schema/prompt"
import type { SessionDelivery } from "@zodezidez/schema/session-delivery"
import { PromptAdmitted, Prompted } from "@zodezidez/schema/session-event"
import type { SessionID } from "@zodezidez/schema/session-id"
import type { Admitted } from "@zodezidez/schema/session-input"
import * as SessionMessage from "@zodezidez/schema/session-message"
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import { and, asc, eq, isNull, lte, sql } from "drizzle-orm"
import { DateTime, Effect, Schema } from "effect"
import { preparedOnce } from "../database/prepared.ts"
import type * as Event from "../event.ts"
import { SessionMessageTable, SessionInputTable as Table } from "./sql.ts"

export { SessionDelivery as Delivery } from "@zodezidez/schema/session-delivery"
export { Admitted } from "@zodezidez/schema/session-input"

/** A defect of the commit that meets it. */
export class LifecycleConflict extends Schema.TaggedError<LifecycleConflict>()("SessionInput.LifecycleConflict", {
  id: SessionMessage.ID,
}) {}

/**
 * Keeps prompts in a table from admission to promotion. `admit` and the two promoting functions
 * only publish events; the `project` functions write the rows that those events stand for. A row
 * waits as long as `promoted_seq` is null, and `admitted_seq` gives its turn. Steers are promoted
 * together up to a cutoff, queued prompts one at a time. Publishing may lose a race against
 * another caller, so after a defect the stored row is read to see whether the work is already
 * done.
 */
type Database = EffectSQLiteDatabase
type Request = Pick<Admitted, "id" | "sessionID" | "prompt" | "delivery">
type Projection = Request & Pick<Admitted, "timeCreated">

const statements = preparedOnce((db) => {
  const [id, session, seq] = [sql.placeholder("id"), sql.placeholder("session"), sql.placeholder("seq")]
  const delivery = sql.placeholder("delivery")
  // Shared by `anyWaiting`, `oldest` and `upTo`, so that they agree on what waits: same session,
  // same delivery, not promoted.
  const waiting = and(eq(Table.session_id, session), isNull(Table.promoted_seq), eq(Table.delivery, delivery))
  const { id: messageID } = SessionMessageTable
  return {
    find: db.select().from(Table).where(eq(Table.id, id)).prepare(),
    message: db.select({ id: messageID }).from(SessionMessageTable).where(eq(messageID, id)).prepare(),
    anyWaiting: db.select({ id: Table.id }).from(Table).where(waiting).limit(1).prepare(),
    oldest: db.select().from(Table).where(waiting).orderBy(asc(Table.admitted_seq)).limit(1).prepare(),
    upTo: db
      .select()
      .from(Table)
      .where(and(waiting, lte(Table.admitted_seq, seq)))
      .orderBy(asc(Table.admitted_seq))
      .prepare(),
    insert: db
      .insert(Table)
      .values({
        id,
        session_id: session,
        prompt: sql.placeholder("prompt"),
        delivery,
        admitted_seq: seq,
        time_created: sql.placeholder("time"),
      })
      .onConflictDoNothing()
      .returning({ id: Table.id })
      .prepare(),
    promote: db
      .update(Table)
      .set({ promoted_seq: sql`${seq}` })
      .where(eq(Table.id, id))
      .prepare(),
  }
})

/**
 * Both throw on a prompt that does not fit the schema. Within the effects below that is a defect,
 * not a typed failure.
 */
const decodePrompt = Schema.decodeSync(Prompt)
const encodePrompt = Schema.encodeSync(Prompt)

/**
 * `promotedSeq` is left out, not set to null, while the prompt waits; the checks below rely on
 * undefined.
 */
const fromRow = (row: typeof Table.$inferSelect): Admitted => ({
  admittedSeq: row.admitted_seq,
  id: row.id,
  sessionID: row.session_id,
  prompt: decodePrompt(row.prompt),
  delivery: row.delivery,
  timeCreated: DateTime.makeUnsafe(row.time_created),
  ...(row.promoted_seq !== null && { promotedSeq: row.promoted_seq }),
})

/**
 * The id and the time are not compared. A repeated request comes at another time but can still ask
 * for the same thing.
 */
export const equivalent = (input: Request, expected: Omit<Request, "id">) =>
  input.delivery === expected.delivery &&
  input.sessionID === expected.sessionID &&
  Prompt.equivalence(input.prompt, expected.prompt)

/**
 * Stricter than `equivalent`: the event of a promotion carries the time of the admission, so the
 * two times must agree.
 */
const matchesProjection = (input: Admitted, expected: Projection) =>
  equivalent(input, expected) && DateTime.Equivalence(input.timeCreated, expected.timeCreated)

export const find = Effect.fn("SessionInput.find")(function* (db: Database, id: SessionMessage.ID) {
  const row = yield* statements(db).find.get({ id })
  return row && fromRow(row)
}, Effect.orDie)

/** An id that was admitted before gives the stored entry, whatever it holds: the caller compares. */
export const admit = Effect.fn("SessionInput.admit")(function* (
  db: Database,
  events: Event.Interface,
  { id, sessionID, prompt, delivery }: Request,
): Effect.fn.Return<Admitted> {
  // Looked up first, so that repeating an admission publishes no second event.
  const stored = yield* find(db, id)
  if (stored) return stored
  // One timestamp serves both the event and the answer, so the answer needs no second read of the
  // row.
  const timestamp = yield* DateTime.now
  return yield* events.publish(PromptAdmitted, { messageID: id, sessionID, timestamp, prompt, delivery }).pipe(
    Effect.flatMap(({ durable }) =>
      durable
        ? Effect.succeed({ admittedSeq: durable.seq, id, sessionID, prompt, delivery, timeCreated: timestamp })
        : Effect.die(new Error("Prompt admission event is missing aggregate sequence")),
    ),
    // Another admission of the same id may have been committed first.
    Effect.catchDefect((defect) =>
      Effect.flatMap(find(db, id), (it) => (it ? Effect.succeed(it) : Effect.die(defect))),
    ),
  )
})

/**
 * Raised as a defect, so it bypasses the typed errors; `publish` recognizes it by its class.
 */
const conflict = ({ id }: Request) => Effect.die(new LifecycleConflict({ id }))

const insert = Effect.fnUntraced(function* (db: Database, input: Projection, seq: number) {
  const { id, sessionID: session, delivery } = input
  const [prompt, time] = [encodePrompt(input.prompt), DateTime.toEpochMillis(input.timeCreated)]
  // The insert ignores a conflict and then returns no row, which is how an id that is already
  // taken shows.
  if (!(yield* statements(db).insert.get({ id, session, prompt, delivery, seq, time }))) yield* conflict(input)
})

export const projectAdmitted = Effect.fn("SessionInput.projectAdmitted")(function* (
  db: Database,
  input: Projection & { readonly admittedSeq: number },
) {
  // The id will become that of the user message, so one that a message already has can't be
  // admitted.
  if (yield* statements(db).message.get({ id: input.id })) return yield* conflict(input)
  yield* insert(db, input, input.admittedSeq)
}, Effect.orDie)

export const projectPrompted = Effect.fn("SessionInput.projectPrompted")(function* (
  db: Database,
  input: Projection & { readonly promotedSeq: number },
) {
  const { id, promotedSeq: seq } = input
  const stored = yield* find(db, id)
  // A prompt may arrive with no admission stored. An event numbered 12 then inserts a row admitted
  // at 12, which the last statement also promotes at 12.
  if (!stored) yield* insert(db, input, seq)
  else if (!matchesProjection(stored, input) || (stored.promotedSeq ?? seq) !== seq) return yield* conflict(input)
  // Reached by a row just inserted, by one that waited, and by one that this same event had
  // promoted before. For the last it writes the same number again, so projecting an event twice
  // changes nothing.
  yield* statements(db).promote.run({ id, seq })
}, Effect.orDie)

export const hasPending = Effect.fn("SessionInput.hasPending")(function* (
  db: Database,
  session: SessionID,
  delivery: SessionDelivery,
) {
  // Tells whether a prompt waits without decoding it.
  return (yield* statements(db).anyWaiting.get({ session, delivery })) !== undefined
}, Effect.orDie)

/** The user message carries the time of the admission. */
const publish = Effect.fn("SessionInput.publish")(function* (
  db: Database,
  events: Event.Interface,
  rows: ReadonlyArray<typeof Table.$inferSelect>,
) {
  // Published one after another, so the prompts enter the conversation in the order of the rows.
  for (const { id, sessionID, timeCreated: timestamp, prompt, delivery } of rows.map(fromRow)) {
    yield* Effect.catchDefect(
      events.publish(Prompted, { sessionID, timestamp, messageID: id, prompt, delivery }),
      Effect.fnUntraced(function* (defect) {
        // A conflict is passed over only if the row turns out to be promoted, which means that
        // someone else was faster. A conflict over a row that still waits, like other defects,
        // ends the promotion.
        const isPromoted = defect instanceof LifecycleConflict && (yield* find(db, id))?.promotedSeq !== undefined
        if (!isPromoted) yield* Effect.die(defect)
      }),
    )
  }
  // Counts the rows that were read, including those that someone else has promoted meanwhile.
  return rows.length
})

/** Promotes the steers that were admitted up to an event, oldest first, and tells how many they were. */
export const promoteSteers = Effect.fn("SessionInput.promoteSteers")(function* (
  db: Database,
  events: Event.Interface,
  session: SessionID,
  cutoff: number,
) {
  // The cutoff is inclusive. With steers admitted at 18, 20 and 23 and a cutoff of 20, the first
  // two are promoted and the third goes on waiting.
  return yield* publish(db, events, yield* statements(db).upTo.all({ session, delivery: "steer", seq: cutoff }))
}, Effect.orDie)

export const promoteNextQueued = Effect.fn("SessionInput.promoteNextQueued")(function* (
  db: Database,
  events: Event.Interface,
  session: SessionID,
) {
  // The statement gives one row at most, so the count is 0 or 1 and the answer tells whether a
  // queued prompt was there.
  return (yield* publish(db, events, yield* statements(db).oldest.all({ session, delivery: "queue" }))) > 0
}, Effect.orDie)

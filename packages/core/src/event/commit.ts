// Writes the durable event log. An event gets the next number of its aggregate and is stored together with everything
// that its projectors write, or nothing is. What waits for it hears of it after the outermost commit.
import { isDeepStrictEqual } from "node:util"
import type * as Event from "@zodezidez/schema/event"
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import { and, eq, isNull, sql } from "drizzle-orm"
import { Effect } from "effect"
import { refuse } from "./errors.ts"
import { outdated } from "./outdated.ts"
import { judge, type Replay } from "./replay.ts"
import { type SerializedEvent, serialize } from "./serialized.ts"
import { EventSequenceTable, EventTable } from "./sql.ts"

/** Work that belongs to the commit: its failure undoes everything. */
export type Work = Effect.Effect<unknown, unknown>

export interface Commit {
  readonly definition: Event.AnyDefinition
  readonly event: Event.Envelope<any>
  /**
   * Run one after another in the order of this list, each with the event and its `durable` part; a
   * failing one keeps the later ones from running.
   */
  readonly projectors: ReadonlyArray<(event: any) => Work>
  /** The publisher's own part, which is given the event's number. */
  readonly hook?: ((seq: number) => Work) | undefined
  /**
   * Set for an event that already has its number; without it the event takes the next free one.
   */
  readonly replay?: Replay | undefined
  /** Called once the event is there to stay, in the publisher's task. */
  readonly committed: (event: Event.Envelope, serialized: SerializedEvent) => Effect.Effect<void>
}

/**
 * Builds each statement once per committer; a run only binds the placeholders. `adopt` touches a
 * row only while it has no owner, and `advance` keeps an owner that is already set.
 */
const prepare = (db: EffectSQLiteDatabase) => {
  const [id, aggregate, seq] = [sql.placeholder("id"), sql.placeholder("aggregate"), sql.placeholder("seq")]
  const owner = sql.placeholder("owner")
  const { aggregate_id, owner_id } = EventSequenceTable
  return {
    sequence: db.select().from(EventSequenceTable).where(eq(aggregate_id, aggregate)).prepare(),
    at: db
      .select()
      .from(EventTable)
      .where(and(eq(EventTable.aggregate_id, aggregate), eq(EventTable.seq, seq)))
      .prepare(),
    withID: db
      .select({ aggregate: EventTable.aggregate_id, seq: EventTable.seq })
      .from(EventTable)
      .where(eq(EventTable.id, id))
      .prepare(),
    adopt: db
      .update(EventSequenceTable)
      .set({ owner_id: sql`${owner}` })
      .where(and(eq(aggregate_id, aggregate), isNull(owner_id)))
      .prepare(),
    advance: db
      .insert(EventSequenceTable)
      .values({ aggregate_id: aggregate, seq, owner_id: owner })
      .onConflictDoUpdate({
        target: aggregate_id,
        set: { seq: sql`excluded.seq`, owner_id: sql`coalesce(${owner_id}, excluded.owner_id)` },
      })
      .prepare(),
    append: db
      .insert(EventTable)
      .values({
        id,
        aggregate_id: aggregate,
        seq,
        type: sql.placeholder("type"),
        data: sql.placeholder("data"),
      })
      .prepare(),
  }
}

/** The event as it was committed, or nothing when a replayed one was passed over. */
export type Committer = (commit: Commit) => Effect.Effect<Event.Envelope | undefined>

export const make = (db: EffectSQLiteDatabase): Committer => {
  const statements = prepare(db)

  // Tells whether the log has this very event at its number. Id and type must match, then the
  // data.
  const holds = (event: SerializedEvent) =>
    Effect.map(statements.at.get({ aggregate: event.aggregateID, seq: event.seq }), (stored) => {
      if (stored?.id !== event.id || stored.type !== event.type) return false
      // The round trip through JSON drops fields that are undefined, which a strict comparison
      // would otherwise tell apart from the stored data.
      const [own, other] = [stored.data, JSON.parse(JSON.stringify(event.data))]
      // Both sides are reduced, since either may already have lost its large parts to a later
      // event of the same record.
      return isDeepStrictEqual(outdated(event.type, own), outdated(event.type, other))
    })

  const write = Effect.fnUntraced(function* (commit: Commit, aggregate: string) {
    const { definition, event, replay } = commit
    const stored = yield* statements.sequence.get({ aggregate })
    // With no row the last number counts as -1, so the first event gets 0; after a last number of
    // 4 the next gets 5.
    const last = stored?.seq ?? -1
    const seq = replay?.seq ?? last + 1
    const durable = { aggregateID: aggregate, seq, version: definition.durable!.version }
    const serialized = serialize(definition, event, durable)

    if (replay) {
      // A number above the last can't be stored yet, so the lookup is skipped: with 4 as the last,
      // 5 skips it and 3 is compared.
      const known = seq <= last && (yield* holds(serialized))
      const verdict = judge(replay, { last, owner: stored?.owner_id ?? undefined, known })
      // Adopting changes the owner alone: the verdict isn't "commit", so the event itself is
      // passed over below.
      if (verdict === "adopt") yield* statements.adopt.run({ aggregate, owner: replay.ownerID })
      if (typeof verdict === "object") return yield* refuse(event.type, verdict.refused)
      if (verdict !== "commit") return undefined
    }

    // Looks through all aggregates. It comes after the replay's verdict, so that an event passed
    // over there isn't refused for its own id.
    const same = yield* statements.withID.get({ id: event.id })
    if (same) {
      return yield* refuse(
        event.type,
        `Event ${event.id} already exists at aggregate ${same.aggregate} sequence ${same.seq}`,
      )
    }

    const committed = { ...event, durable }
    // Projectors and hook run before the two writes below, so a read of the log from within them
    // doesn't find this event yet.
    for (const projector of commit.projectors) yield* projector(committed)
    if (commit.hook) yield* commit.hook(seq)
    yield* statements.advance.run({ aggregate, seq, owner: replay?.ownerID })
    yield* statements.append.run({ id: event.id, aggregate, seq, type: serialized.type, data: serialized.data })
    // Suspended because the call itself already wakes the readers of durable streams; made here
    // directly, it would do so before the commit.
    yield* db.afterCommit(Effect.suspend(() => commit.committed(committed, serialized)))
    return committed
  })

  return (commit) => {
    const { type, data } = commit.event
    // Needs a durable definition; `publish` checks for that before it comes here.
    const field = commit.definition.durable!.aggregate
    const aggregate: unknown = data[field]
    if (typeof aggregate !== "string") return refuse(type, `Expected string aggregate field ${field}`)
    const expected = commit.replay?.aggregateID ?? aggregate
    // Can differ only for a replay, whose stated aggregate must be the one named in its data.
    if (expected !== aggregate) return refuse(type, `Aggregate mismatch: expected ${expected}, got ${aggregate}`)
    // An immediate transaction takes SQLite's write lock at its start, so no other connection can
    // use up the number between reading the last one and storing the next.
    return db
      .transaction(() => write(commit, aggregate), { behavior: "immediate" })
      .pipe(Effect.orDie, Effect.uninterruptible)
  }
}

// Reads the event log. These take the query handle, so that they see what the caller's own transaction has written.
import type * as Event from "@zodezidez/schema/event"
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import { and, asc, eq, gt, inArray } from "drizzle-orm"
import { Effect, Schema } from "effect"
import { EventSequenceTable, EventTable } from "./sql.ts"

/** Which events are wanted, and the schema of all of them. */
export interface Manifest<A> {
  readonly definitions: ReadonlyMap<string, Event.AnyDefinition>
  readonly schema: Schema.Codec<A, any>
}

interface Page<A> {
  readonly aggregateID: string
  readonly after?: number | undefined
  readonly limit: number
  readonly manifest: Manifest<A>
}

/** The number of the aggregate's last event; -1 when it has none. */
export const latestSequence = Effect.fn("EventV2.latestSequence")(function* (
  db: EffectSQLiteDatabase,
  aggregateID: string,
) {
  const row = yield* db.select().from(EventSequenceTable).where(eq(EventSequenceTable.aggregate_id, aggregateID)).get()
  return row?.seq ?? -1
}, Effect.orDie)

export const readAggregate = Effect.fn("EventV2.readAggregate")(function* <A>(
  db: EffectSQLiteDatabase,
  { aggregateID, after = -1, limit, manifest: { definitions, schema } }: Page<A>,
) {
  const { aggregate_id, seq, type } = EventTable
  const rows = yield* db
    .select()
    .from(EventTable)
    .where(and(eq(aggregate_id, aggregateID), inArray(type, [...definitions.keys()]), gt(seq, after)))
    .orderBy(asc(seq))
    .limit(limit + 1)
  const decode = Schema.decodeUnknownSync(schema)
  const events = rows.slice(0, limit).map(({ id, type, seq, data }) => {
    const definition = definitions.get(type)!
    return decode({
      id,
      type: definition.type,
      durable: { aggregateID, seq, version: definition.durable!.version },
      data,
    })
  })
  return { events, hasMore: rows.length > limit }
}, Effect.orDie)

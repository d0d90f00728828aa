// Streams of an aggregate's events: those that are stored, then each new one. A reader registers before it first reads
// and every commit wakes it, so nothing falls between the two.
import type * as Event from "@zodezidez/schema/event"
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import { and, asc, eq, gt, sql } from "drizzle-orm"
import { type Cause, Effect, Queue, Stream } from "effect"
import { deserialize } from "./serialized.ts"
import { EventTable } from "./sql.ts"

/** Bounds what one read holds in memory and how long it keeps everything else waiting. */
const PAGE = 500

/** Holds one signal at most: a read fetches all that came since the last. */
type Wake = Queue.Queue<void, Cause.Done>

export class DurableStreams {
  private readonly readers = new Map<string, Set<Wake>>()
  private readonly read

  constructor(db: EffectSQLiteDatabase, beforeRead: Effect.Effect<void> = Effect.void) {
    const page = db
      .select()
      .from(EventTable)
      .where(
        and(eq(EventTable.aggregate_id, sql.placeholder("aggregate")), gt(EventTable.seq, sql.placeholder("after"))),
      )
      .orderBy(asc(EventTable.seq))
      .limit(PAGE)
      .prepare()
    this.read = (aggregate: string, after: number) =>
      Effect.orDie(Effect.andThen(beforeRead, page.all({ aggregate, after })))
  }

  wake(aggregate: string) {
    for (const reader of this.readers.get(aggregate) ?? []) Queue.offerUnsafe(reader, undefined)
  }

  stream(aggregate: string, after = -1): Stream.Stream<Event.Envelope> {
    return Stream.unwrap(
      Effect.gen({ self: this }, function* () {
        const wake = yield* Effect.acquireRelease(this.register(aggregate), (reader) =>
          Effect.sync(() => this.unregister(aggregate, reader)),
        )
        // The first signal is for what is there already.
        Queue.offerUnsafe(wake, undefined)
        let cursor = after
        const next = Effect.map(
          Effect.suspend(() => this.read(aggregate, cursor)),
          (rows) => {
            if (rows.length === PAGE) Queue.offerUnsafe(wake, undefined)
            cursor = rows.at(-1)?.seq ?? cursor
            return rows.map((row) => deserialize({ ...row, aggregateID: row.aggregate_id }).event)
          },
        )
        return Stream.fromQueue(wake).pipe(
          Stream.mapEffect(() => next),
          Stream.flattenIterable,
        )
      }),
    )
  }

  /** Ends every stream. */
  readonly close = Effect.sync(() => {
    for (const reader of [...this.readers.values()].flatMap((readers) => [...readers])) Queue.endUnsafe(reader)
  })

  private register(aggregate: string): Effect.Effect<Wake> {
    return Effect.map(Queue.sliding<void, Cause.Done>(1), (reader) => {
      const readers = this.readers.get(aggregate) ?? new Set()
      this.readers.set(aggregate, readers.add(reader))
      return reader
    })
  }

  private unregister(aggregate: string, reader: Wake) {
    Queue.shutdownUnsafe(reader)
    const readers = this.readers.get(aggregate)
    if (readers?.delete(reader) && readers.size === 0) this.readers.delete(aggregate)
  }
}

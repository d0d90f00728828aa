// What the two sides of a sync read from their event logs: how far each history goes, and the events that the other lacks.
import * as Database from "@zodezidez/core/database"
import { EventSequenceTable, EventTable } from "@zodezidez/core/event/sql"
import { SessionTable } from "@zodezidez/core/session/sql"
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { and, eq, gt, sql } from "drizzle-orm"
import { Effect, Stream } from "effect"

/** For each aggregate, the number of its last event. */
export type SequenceState = Readonly<Record<string, number>>

type Head = { readonly aggregate: string; readonly seq: number }
const toState = (heads: ReadonlyArray<Head>): SequenceState =>
  Object.fromEntries(heads.map(({ aggregate, seq }) => [aggregate, seq]))

export const sequenceOf = (state: SequenceState, aggregate: string) =>
  Object.hasOwn(state, aggregate) ? state[aggregate]! : -1

/** The events that lie between two states, by ascending number. A log has no gaps, so nothing has to be sorted. */
function* between(known: SequenceState, current: SequenceState): Generator<Head> {
  let open = Object.entries(current)
    .map(([aggregate, last]) => ({ aggregate, first: sequenceOf(known, aggregate) + 1, last }))
    .filter(({ first, last }) => first <= last)
  for (let seq = 0; open.length > 0; seq++) {
    for (const { aggregate, first } of open) if (first <= seq) yield { aggregate, seq }
    open = open.filter(({ last }) => last > seq)
  }
}

/** How many events are read and sent together. */
const PAGE = 100

export const make = Effect.map(Database.Service, ({ db }) => {
  const [aggregate, seq] = [sql.placeholder("aggregate"), sql.placeholder("seq")]
  const head = { aggregate: EventSequenceTable.aggregate_id, seq: EventSequenceTable.seq }
  const heads = db.select(head).from(EventSequenceTable).prepare()
  const headOf = db.select(head).from(EventSequenceTable).where(eq(head.aggregate, aggregate)).prepare()
  const { id, aggregate_id, type, data } = EventTable
  const stored = db
    .select({ id, aggregate_id, seq: EventTable.seq, type, data: sql<string>`${data}` })
    .from(EventTable)
    .where(and(eq(aggregate_id, aggregate), eq(EventTable.seq, seq)))
    .prepare()

  const load = Effect.orDie(Effect.map(heads.all(), toState))

  /** The data goes out as the text that it is stored as. A session that was removed meanwhile is left out. */
  const asJson = Effect.fnUntraced(function* (page: ReadonlyArray<Head>) {
    const rows: Array<string> = []
    for (const event of page) {
      const row = yield* stored.get(event)
      if (row) rows.push(`${JSON.stringify({ ...row, data: undefined }).slice(0, -1)},"data":${row.data}}`)
    }
    return rows.join(",")
  }, Effect.orDie)

  return {
    load,
    /** -1 for an aggregate without events. */
    last: (aggregate: string) => Effect.orDie(Effect.map(headOf.get({ aggregate }), (row) => row?.seq ?? -1)),
    ofWorkspace: (workspaceID: WorkspaceID) =>
      db
        .select(head)
        .from(EventSequenceTable)
        .innerJoin(SessionTable, eq(SessionTable.id, head.aggregate))
        .where(eq(SessionTable.workspace_id, workspaceID))
        .pipe(Effect.map(toState), Effect.orDie),
    /** The next events of an aggregate, in the form in which they are replayed. */
    after: (aggregate: string, seq: number, limit: number) =>
      db
        .select({ id, aggregateID: aggregate_id, seq: EventTable.seq, type, data })
        .from(EventTable)
        .where(and(eq(aggregate_id, aggregate), gt(EventTable.seq, seq)))
        .orderBy(EventTable.seq)
        .limit(limit)
        .pipe(Effect.orDie),
    /** All that the log holds now beyond the known state, as the pieces of one JSON array. */
    history: (known: SequenceState) =>
      Effect.map(load, (current) => {
        const rows = Stream.fromIteratorSucceed(between(known, current), PAGE).pipe(
          Stream.chunks,
          Stream.mapEffect(asJson),
          Stream.filter((text) => text !== ""),
          Stream.intersperse(","),
        )
        return Stream.make("[").pipe(Stream.concat(rows), Stream.concat(Stream.make("]")))
      }),
  }
})

export type EventLog = Effect.Success<typeof make>

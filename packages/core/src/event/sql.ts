// The durable event log: each aggregate's events, numbered from 0 without gaps.
import type * as Event from "@zodezidez/schema/event"
import { index, integer, sqliteTable, text, uniqueIndex } from "drizzle-orm/sqlite-core"
import { json } from "../database/columns.ts"

export const EventSequenceTable = sqliteTable("event_sequence", {
  aggregate_id: text().primaryKey(),
  /** The number of the aggregate's last event. */
  seq: integer().notNull(),
  /** Whose server the history is replicated with, if any. */
  owner_id: text(),
})

export const EventTable = sqliteTable(
  "event",
  {
    id: text().$type<Event.ID>().primaryKey(),
    aggregate_id: text()
      .notNull()
      .references(() => EventSequenceTable.aggregate_id, { onDelete: "cascade" }),
    seq: integer().notNull(),
    /** The event's type with the version of its data. */
    type: text().notNull(),
    data: json<Record<string, unknown>>().notNull(),
  },
  (table) => [
    uniqueIndex("event_aggregate_seq_idx").on(table.aggregate_id, table.seq),
    index("event_aggregate_type_seq_idx").on(table.aggregate_id, table.type, table.seq),
  ],
)

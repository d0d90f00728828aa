// Columns that many tables share.
import { integer, text } from "drizzle-orm/sqlite-core"

/** Epoch milliseconds; the current time when an insert names none. */
export const timeOfInsert = () => integer().notNull().$default(Date.now)

/** When a row was created and last written. A write that names neither is stamped with the current time. */
export const timestamps = () => ({
  time_created: timeOfInsert(),
  time_updated: integer().notNull().$onUpdate(Date.now),
})

/** A JSON document, given and read as the value it holds. */
export const json = <T>() => text({ mode: "json" }).$type<T>()

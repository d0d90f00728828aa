// The database's records about itself.
import { integer, sqliteTable, text } from "drizzle-orm/sqlite-core"

/** The migrations that the file has had. */
export const MigrationTable = sqliteTable("migration", {
  id: text().primaryKey(),
  time_completed: integer().notNull(),
})

/** Part of the file format; nothing uses it. */
export const DataMigrationTable = sqliteTable("data_migration", {
  name: text().primaryKey(),
  time_completed: integer().notNull(),
})

// Brings a database file up to date: a new one gets the whole schema at once, one in use the migrations that it has not
// had. Other processes may do the same to the same file, so every decision is made again inside the transaction that
// acts on it.
import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import { eq, sql } from "drizzle-orm"
import { Effect, Semaphore } from "effect"
import { type Migration, migrations } from "./migrations.ts"
import * as Schema from "./schema.gen.ts"
import { MigrationTable } from "./sql.ts"

export type { Migration } from "./migrations.ts"

const immediate = { behavior: "immediate" } as const
const lock = Semaphore.makeUnsafe(1)

const tableNames = (db: EffectSQLiteDatabase) =>
  Effect.map(
    db.all<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'"),
    (tables) => tables.map(({ name }) => name),
  )

/** Tells a new file from one of this system. Any other is refused; nothing has been written to it then. */
export const inspect = Effect.fnUntraced(function* (db: EffectSQLiteDatabase) {
  const tables = yield* tableNames(db)
  if (tables.includes("session")) return "current"
  if (tables.length === 0) return "empty"
  return yield* Effect.die(new Error("Database is not empty and has no session table"))
})

const recorded = (db: EffectSQLiteDatabase) =>
  Effect.map(db.select().from(MigrationTable), (rows) => new Set(rows.map(({ id }) => id)))

const record = (db: EffectSQLiteDatabase, ids: ReadonlyArray<string>) => {
  const time_completed = Date.now()
  return db.insert(MigrationTable).values(ids.map((id) => ({ id, time_completed })))
}

const create = Effect.fnUntraced(function* (db: EffectSQLiteDatabase) {
  if ((yield* inspect(db)) !== "empty") return
  yield* Schema.up(db)
  yield* db.run(Schema.createTable(MigrationTable))
  yield* record(
    db,
    migrations.map(({ id }) => id),
  )
})

/** Older versions kept their record in a table of another tool. It counts until there is a record of our own. */
const adoptLegacyRecord = Effect.fnUntraced(function* (db: EffectSQLiteDatabase) {
  if (!(yield* tableNames(db)).includes("__drizzle_migrations")) return
  yield* db.run(
    sql`INSERT OR IGNORE INTO migration (id, time_completed)
      SELECT name, ${Date.now()} FROM __drizzle_migrations
      WHERE name IS NOT NULL AND NOT EXISTS (SELECT 1 FROM migration)`,
  )
})

const applyOne = Effect.fnUntraced(function* (db: EffectSQLiteDatabase, { id, up }: Migration) {
  if (yield* db.select().from(MigrationTable).where(eq(MigrationTable.id, id)).get()) return
  yield* up(db)
  yield* record(db, [id])
})

/** Applies what is pending of a list. Each migration is kept or undone with its record. */
export const applyOnly = Effect.fnUntraced(function* (db: EffectSQLiteDatabase, list: ReadonlyArray<Migration>) {
  yield* db.run(Schema.createTable(MigrationTable))
  let done = yield* recorded(db)
  if (done.size === 0) {
    yield* adoptLegacyRecord(db)
    done = yield* recorded(db)
  }
  for (const migration of list) {
    if (!done.has(migration.id)) yield* db.transaction((transaction) => applyOne(transaction, migration), immediate)
  }
})

export const apply = (db: EffectSQLiteDatabase) =>
  lock.withPermit(
    Effect.gen(function* () {
      if ((yield* inspect(db)) === "empty") yield* db.transaction(create, immediate)
      yield* applyOnly(db, migrations)
    }),
  )

// The table in which the migrator keeps what a database has had, and its upgrade from the form without names.
import { type SQL, sql } from "drizzle-orm"
import { Effect, Schema } from "effect"
import type { EffectSQLiteDatabase } from "./database.ts"

/** A migration as its folder holds it. */
export interface LocalMigration {
  readonly name: string
  readonly sql: ReadonlyArray<string>
  /** The time in the folder's name, in milliseconds. */
  readonly folderMillis: number
  readonly hash: string
}

export class MigrationTableError extends Schema.TaggedError<MigrationTableError>()("MigrationTableError", {
  message: Schema.String,
  cause: Schema.optional(Schema.Defect()),
}) {}

const CURRENT_VERSION = 1

/** Tells whether the table exists, after bringing one in an older form up to date. */
export const upgradeIfNeeded = Effect.fn("sqlite-query.upgradeIfNeeded")(function* (
  db: EffectSQLiteDatabase,
  table: string,
  migrations: ReadonlyArray<LocalMigration>,
) {
  const found = yield* db.get(sql`SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ${table}`)
  if (found === undefined) return false
  const columns = yield* db.values<[string]>(sql`SELECT name as column_name FROM pragma_table_info(${table})`)
  const version = columns.some(([name]) => name === "name") ? 1 : 0
  for (let from = version; from < CURRENT_VERSION; from++) {
    const upgrade = upgrades[from]
    if (upgrade === undefined) {
      const message = `No upgrade path from migration table version ${from} to ${from + 1}`
      return yield* new MigrationTableError({ message, cause: { version: from } })
    }
    yield* upgrade(db, table, migrations)
  }
  return true
})

interface Row {
  readonly id: number | null
  readonly hash: string
  readonly created_at: number | string
}

const upgradeFromV0 = Effect.fnUntraced(function* (
  db: EffectSQLiteDatabase,
  table: string,
  migrations: ReadonlyArray<LocalMigration>,
) {
  const name = sql.identifier(table)
  const rows = yield* db.all<Row>(sql`SELECT id, hash, created_at FROM ${name} ORDER BY id ASC`)
  const names = yield* Effect.try({
    try: () => prepareSQLiteMigrationBackfill(rows, migrations),
    catch: (cause) =>
      new MigrationTableError({ message: cause instanceof Error ? cause.message : String(cause), cause }),
  })
  const statements: Array<SQL> = [
    sql`ALTER TABLE ${name} ADD COLUMN "name" text`,
    sql`ALTER TABLE ${name} ADD COLUMN "applied_at" TEXT`,
    ...names.map(
      ({ name: migration, column, value }) =>
        sql`UPDATE ${name} SET "name" = ${migration}, "applied_at" = NULL WHERE ${sql.identifier(column)} = ${value}`,
    ),
  ]
  yield* db.transaction((tx) => Effect.forEach(statements, (statement) => tx.run(statement), { discard: true }))
})

/** The upgrade from each version to the next. */
const upgrades: ReadonlyArray<typeof upgradeFromV0> = [upgradeFromV0]

/** Finds the name for each old row, and the column by which to find that row again. */
export const prepareSQLiteMigrationBackfill = (rows: ReadonlyArray<Row>, migrations: ReadonlyArray<LocalMigration>) => {
  const sorted = migrations.toSorted((a, b) => a.folderMillis - b.folderMillis || a.name.localeCompare(b.name))
  const byTime = Map.groupBy(sorted, ({ folderMillis }) => folderMillis)
  const byHash = new Map(sorted.map((migration) => [migration.hash, migration]))

  const unmatched: Array<Row> = []
  const matched = rows.flatMap((row) => {
    // Folder names hold whole seconds, old rows the milliseconds too.
    const candidates = byTime.get(Number(`${String(row.created_at).slice(0, -3)}000`)) ?? []
    const alone = candidates.length === 1 ? candidates[0] : undefined
    const migration = alone ?? candidates.find(({ hash }) => hash !== "" && hash === row.hash) ?? byHash.get(row.hash)
    if (migration === undefined) {
      unmatched.push(row)
      return []
    }
    const column = row.id !== null ? "id" : alone ? "created_at" : "hash"
    return [{ name: migration.name, column, value: row[column] } as const]
  })
  if (unmatched.length > 0) {
    const list = unmatched.map((row) => `[id: ${row.id}, created_at: ${row.created_at}]`).join(", ")
    throw new Error(
      `While upgrading your database migrations table we found ${unmatched.length} (${list}) migrations in the database that do not match any local migration. This means that some migrations were applied to the database but are missing from the local environment`,
    )
  }
  return matched
}

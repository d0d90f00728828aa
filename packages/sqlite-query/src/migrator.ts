// Applies the migrations of a folder to a database and records them there. The server migrates its own file by other
// means and only reads the table that this leaves.
import { createHash } from "node:crypto"
import { readdir, readFile } from "node:fs/promises"
import { join } from "node:path"
import { sql } from "drizzle-orm"
import { Effect, Schema } from "effect"
import type { EffectSQLiteDatabase } from "./database.ts"
import { type LocalMigration, upgradeIfNeeded } from "./migration-table.ts"

export interface Settings {
  /** Holds a folder for each migration, named by 14 digits of time and a name, with its `migration.sql`. */
  readonly migrationsFolder: string
  readonly migrationsTable?: string | undefined
  /** Records the only migration as done, for a database that already has its schema. */
  readonly init?: boolean | undefined
}

export class MigratorInitError extends Schema.TaggedError<MigratorInitError>()("MigratorInitError", {
  /** What there must not be: recorded migrations, or several local ones. */
  exitCode: Schema.Literals(["databaseMigrations", "localMigrations"]),
}) {}

/** Takes the settings, or the folder alone. */
export const migrate = Effect.fn("sqlite-query.migrate")(function* (
  db: EffectSQLiteDatabase,
  settings: Settings | string,
) {
  const {
    migrationsFolder,
    migrationsTable = "__drizzle_migrations",
    init = false,
  }: Settings = typeof settings === "string" ? { migrationsFolder: settings } : settings
  const migrations = yield* Effect.promise(() => readMigrations(migrationsFolder))
  const table = sql.identifier(migrationsTable)

  if (!(yield* upgradeIfNeeded(db, migrationsTable, migrations))) {
    yield* db.run(
      sql`CREATE TABLE IF NOT EXISTS ${table} (id INTEGER PRIMARY KEY, hash text NOT NULL, created_at numeric, name text, applied_at TEXT)`,
    )
  }
  const recorded = yield* db.all<{ name: string | null }>(sql`SELECT id, hash, created_at, name FROM ${table}`)
  const record = ({ hash, folderMillis, name }: LocalMigration) =>
    db.run(
      sql`INSERT INTO ${table} (hash, created_at, name, applied_at) VALUES (${hash}, ${folderMillis}, ${name}, ${new Date().toISOString()})`,
    )

  if (init) {
    if (recorded.length > 0) return yield* new MigratorInitError({ exitCode: "databaseMigrations" })
    if (migrations.length > 1) return yield* new MigratorInitError({ exitCode: "localMigrations" })
    yield* Effect.forEach(migrations, record)
    return
  }

  const done = new Set(recorded.map(({ name }) => name))
  const pending = migrations.filter(({ name }) => !done.has(name))
  if (pending.length === 0) return
  yield* db.transaction((tx) =>
    Effect.gen(function* () {
      for (const migration of pending) {
        for (const statement of migration.sql) yield* tx.run(statement)
        yield* record(migration)
      }
    }),
  )
})

/** Reads the migrations in the order of their folders' names, which is that of their creation. */
const readMigrations = async (folder: string): Promise<ReadonlyArray<LocalMigration>> => {
  const entries = await readdir(folder, { withFileTypes: true })
  const names = entries.filter((entry) => entry.isDirectory() && /^\d{14}_/.test(entry.name)).map(({ name }) => name)
  return Promise.all(
    names.sort().map(async (name) => {
      const text = await readFile(join(folder, name, "migration.sql"), "utf8")
      return {
        name,
        sql: text.split("--> statement-breakpoint").filter((statement) => statement.trim() !== ""),
        folderMillis: folderMillis(name),
        hash: createHash("sha256").update(text).digest("hex"),
      }
    }),
  )
}

const folderMillis = (name: string) => {
  const [year, month, day, hour, minute, second] = name
    .match(/^(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)(\d\d)/)!
    .slice(1)
    .map(Number)
  return Date.UTC(year!, month! - 1, day, hour, minute, second)
}

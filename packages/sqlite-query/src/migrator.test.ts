/*
 * Runs the migrator on real folders of SQL files and checks both the recorded names and what the
 * migrations did to the database. The helpers write a temporary folder for each set of migrations
 * and hand a database to each test body. Successive `migrate` calls within a test build on what
 * earlier ones left, so their order matters. The last test needs no database and calls the
 * matching of old rows directly.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { expect, it } from "@effect/vitest"
import { Effect } from "effect"
import * as Database from "./database.ts"
import { type LocalMigration, prepareSQLiteMigrationBackfill } from "./migration-table.ts"
import { migrate } from "./migrator.ts"
import * as TestClient from "./testing.ts"

const first = "20260127222353_first"
const second = "20260211171708_second"
/**
 * The moment in the name of `first`; months count from 0, so January is 0.
 */
const time = Date.UTC(2026, 0, 27, 22, 23, 53)

const folder = (migrations: Record<string, string>) => {
  const root = mkdtempSync(join(tmpdir(), "migrations-"))
  for (const [name, text] of Object.entries(migrations)) {
    mkdirSync(join(root, name))
    writeFileSync(join(root, name, "migration.sql"), text)
  }
  return root
}

/**
 * The client is provided around both the making of the database and the body, so they share it.
 */
const test = (name: string, body: (db: Database.EffectSQLiteDatabase) => Effect.Effect<void, unknown>) =>
  it.effect(name, () => Effect.flatMap(Database.makeWithDefaults(), body).pipe(Effect.provide(TestClient.layer)))

const names = (db: Database.EffectSQLiteDatabase) => db.values("SELECT name FROM __drizzle_migrations").asEffect()

test("applies what is pending, all of it or nothing", (db) =>
  Effect.gen(function* () {
    const one = { [first]: "CREATE TABLE a (id)\n--> statement-breakpoint\nINSERT INTO a VALUES (1)" }
    yield* migrate(db, folder(one))
    // The insert of 2 succeeds, then `no` is a syntax error. The rollback takes back the 2 and
    // leaves `second` unrecorded. `Effect.exit` keeps the failure from ending the test.
    yield* Effect.exit(migrate(db, folder({ ...one, [second]: "INSERT INTO a VALUES (2)--> statement-breakpoint no" })))
    expect([yield* names(db), yield* db.values("SELECT id FROM a")]).toEqual([[[first]], [[1]]])
    // `first` is skipped by its name; running it again would fail, as table `a` exists.
    yield* migrate(db, folder({ ...one, [second]: "INSERT INTO a VALUES (3)" }))
    expect([yield* names(db), yield* db.values("SELECT id FROM a")]).toEqual([
      [[first], [second]],
      [[1], [3]],
    ])
  }))

test("init records the only migration without running it", (db) =>
  Effect.gen(function* () {
    const migrationsFolder = folder({ [first]: "CREATE TABLE a (id)" })
    const two = folder({ [first]: "", [second]: "" })
    // This refusal still leaves an empty migrations table, so the `init` below finds nothing
    // recorded and goes through.
    const several = yield* Effect.flip(migrate(db, { migrationsFolder: two, init: true }))
    expect(several).toMatchObject({ exitCode: "localMigrations" })
    yield* migrate(db, { migrationsFolder, init: true })
    expect(yield* names(db)).toEqual([[first]])
    expect(yield* db.get("SELECT 1 FROM sqlite_master WHERE name = 'a'")).toBeUndefined()
    const again = yield* Effect.flip(migrate(db, { migrationsFolder, init: true }))
    expect(again).toMatchObject({ exitCode: "databaseMigrations" })
  }))

test("a table without names gets them", (db) =>
  Effect.gen(function* () {
    yield* db.run("CREATE TABLE __drizzle_migrations (id INTEGER PRIMARY KEY, hash text NOT NULL, created_at numeric)")
    // The hash matches nothing, so only time can find the migration: the last three digits, 123,
    // are replaced by 000, which gives `time`.
    yield* db.run(`INSERT INTO __drizzle_migrations VALUES (1, 'old', ${time + 123})`)
    // The text is no valid SQL, so the test would fail if the migration were run again.
    yield* migrate(db, folder({ [first]: "this ran long ago" }))
    expect(yield* db.all("SELECT id, name, applied_at FROM __drizzle_migrations")).toEqual([
      { id: 1, name: first, applied_at: null },
    ])
  }))

const local = (name: string, hash: string, folderMillis = time): LocalMigration => ({
  name,
  hash,
  folderMillis,
  sql: [],
})

it("old rows are matched by time, then by hash", () => {
  const migrations = [local("b", "hash-b"), local("a", "hash-a"), local("c", "hash-c", time + 5000)]
  const match = (id: number | null, hash: string, created_at: number) =>
    prepareSQLiteMigrationBackfill([{ id, hash, created_at }], migrations)
  expect(match(1, "other", time + 5123)).toEqual([{ name: "c", column: "id", value: 1 }])
  // Without an id, the row is found again by `created_at`, since `c` is alone at its second.
  expect(match(null, "other", time + 5123)).toEqual([{ name: "c", column: "created_at", value: time + 5123 }])
  // `a` and `b` share this time, so the hash decides and also becomes the column to search by.
  expect(match(null, "hash-b", time)).toEqual([{ name: "b", column: "hash", value: "hash-b" }])
  // A `created_at` of 1 is cut to 0, where no migration lies, so the hash is looked up among all
  // of them.
  expect(match(2, "hash-a", 1)).toEqual([{ name: "a", column: "id", value: 2 }])
  expect(() => match(7, "other", time)).toThrow(`we found 1 ([id: 7, created_at: ${time}]) migrations in the database`)
})

/*
 * Checks the two ways to the current schema, creation in one go and migration step by step, and
 * the record that the runner keeps. Tests work on in-memory databases. An old file is imitated by
 * applying just the first entries of the list and adding rows with SQL that fits the tables of
 * that stage; then the rest is applied. Schemas are compared through a description read back from
 * SQLite, and the record by rowid, which shows the order of application.
 */
import { it } from "@effect/vitest"
import { type EffectSQLiteDatabase, makeWithDefaults } from "@zodezidez/sqlite-query/database"
import { sql } from "drizzle-orm"
import { Effect } from "effect"
import { describe, expect } from "vitest"
import * as DatabaseMigration from "./migration.ts"
import { migrations } from "./migrations.ts"
import * as Sqlite from "./sqlite.ts"

/**
 * The database handed to a test is empty, without even the migration table, so the test decides
 * which migrations it has seen.
 */
const memory = <A, E>(test: (db: EffectSQLiteDatabase) => Effect.Effect<A, E>) =>
  Effect.flatMap(makeWithDefaults(), test).pipe(Effect.provide(Sqlite.layer({ filename: ":memory:" })))

/** Makes the file as it was when only the first migrations existed. */
const old = (db: EffectSQLiteDatabase, count: number) => DatabaseMigration.applyOnly(db, migrations.slice(0, count))

const run = (db: EffectSQLiteDatabase, statements: ReadonlyArray<string>) =>
  Effect.forEach(statements, (text) => db.run(text), { discard: true })

const recorded = (db: EffectSQLiteDatabase) =>
  Effect.map(db.values<[string]>("SELECT id FROM migration ORDER BY rowid"), (rows) => rows.map(([id]) => id))

/** Everything about the tables that a reader can notice; the order of columns is none of it. */
const describeSchema = Effect.fnUntraced(function* (db: EffectSQLiteDatabase) {
  const tables = yield* db.all<{ name: string; sql: string }>(
    "SELECT name, sql FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%' ORDER BY name",
  )
  const description: Record<string, unknown> = {}
  for (const table of tables) {
    // One row per index, with its columns joined into one text: event_aggregate_seq_idx gives
    // aggregate_id,seq. Unique and partial indexes are told apart from plain ones.
    const indexes = yield* db.all(sql`
      SELECT index_.name, index_."unique", index_.partial, index_.origin, group_concat(part.name) AS columns
      FROM pragma_index_list(${table.name}) AS index_, pragma_index_info(index_.name) AS part
      GROUP BY index_.name ORDER BY index_.name`)
    description[table.name] = {
      columns: yield* db.all(
        sql`SELECT name, type, "notnull", dflt_value, pk FROM pragma_table_info(${table.name}) ORDER BY name`,
      ),
      references: yield* db.all(
        sql`SELECT "from", "table", "to", on_update, on_delete FROM pragma_foreign_key_list(${table.name}) ORDER BY "from"`,
      ),
      indexes,
      constraints: [...table.sql.matchAll(/CONSTRAINT `?(\w+)/g)].map(([, name]) => name).sort(),
    }
  }
  return description
})

describe("the migrations", () => {
  it.effect("lead to the schema of a new database", () =>
    Effect.gen(function* () {
      const fresh = yield* memory((db) => Effect.andThen(DatabaseMigration.apply(db), describeSchema(db)))
      const migrated = yield* memory((db) => Effect.andThen(old(db, migrations.length), describeSchema(db)))

      // The two differences that files in use have kept.
      const expected = JSON.parse(JSON.stringify(fresh), (_, value) => {
        // Migration 20260507164347_add_workspace_time had to give existing rows a value, so its
        // default remains in migrated files. SQLite reports defaults as text, hence "0".
        if (value?.name === "time_used") return { ...value, dflt_value: "0" }
        return value
      })
      expected.account_state.columns.find(({ name }: { name: string }) => name === "id").notnull = 1
      // The migration table itself is one of the twenty. SQLite's own tables are filtered out by
      // their prefix.
      expect(Object.keys(fresh)).toHaveLength(20)
      expect(JSON.parse(JSON.stringify(migrated))).toEqual(expected)
    }),
  )

  it.effect("carry the rows of old files over", () =>
    memory((db) =>
      Effect.gen(function* () {
        // Six is the last stage at which account still has selected_org_id and workspace still has
        // config. The next two migrations remove them.
        yield* old(db, 6)
        yield* run(db, [
          String.raw`INSERT INTO project (id, worktree, icon_url, sandboxes, time_created, time_updated) VALUES
            ('windows', 'C:\repo', 'icon', '["C:\\copy","\\\\server\\copy"]', 1, 1),
            ('posix', '/re\po', NULL, '["/co\\py"]', 1, 1)`,
          String.raw`INSERT INTO session (id, project_id, slug, directory, title, version, time_created, time_updated) VALUES
            ('ses_1', 'windows', 's', '\\server\repo', 't', 'v', 1, 1), ('ses_2', 'posix', 's', '/re\po', 't', 'v', 1, 1)`,
          `INSERT INTO message (id, session_id, time_created, time_updated, data) VALUES
            ('msg_1', 'ses_1', 1, 1, '{"role":"assistant","cost":0.5,"tokens":{"input":3,"cache":{"read":7}}}'),
            ('msg_2', 'ses_1', 1, 1, '{"role":"assistant","cost":0.25,"tokens":{"input":4,"output":1}}'),
            ('msg_3', 'ses_1', 1, 1, '{"role":"user","cost":9}')`,
          `INSERT INTO account (id, email, url, access_token, refresh_token, selected_org_id, time_created, time_updated)
            VALUES ('a', 'e', 'u', 't', 'r', 'org', 1, 1)`,
          "INSERT INTO account_state (id, active_account_id) VALUES (1, 'a')",
          "INSERT INTO workspace (id, project_id, config) VALUES ('wrk_1', 'posix', '{}')",
        ])

        // The workspace has to be looked at here, as 20260604172448_event_sourced_session_input
        // deletes the rows of that table later on.
        yield* old(db, 11)
        expect(yield* db.values("SELECT id, type, name FROM workspace")).toEqual([["wrk_1", "", ""]])

        yield* DatabaseMigration.apply(db)
        expect(yield* db.values("SELECT active_account_id, active_org_id FROM account_state")).toEqual([["a", "org"]])
        // /re\po starts with neither a drive nor two backslashes, so its backslash is part of a
        // name and stays. In the JSON of the other project each doubled backslash becomes one
        // slash.
        expect(yield* db.values("SELECT worktree, icon_url_override, sandboxes FROM project ORDER BY id")).toEqual([
          ["/re\\po", null, '["/co\\\\py"]'],
          ["C:/repo", "icon", '["C:/copy","//server/copy"]'],
        ])
        // The assistant messages add up to 0.5 + 0.25 = 0.75 in cost and 3 + 4 = 7 input tokens.
        // Fields missing from a message add nothing, and the user's cost of 9 is left out. A
        // session without messages gets zeros, not NULL.
        expect(
          yield* db.values(`SELECT directory, cost, tokens_input, tokens_output, tokens_cache_read, tokens_cache_write
            FROM session ORDER BY id`),
        ).toEqual([
          ["//server/repo", 0.75, 7, 1, 7, 0],
          ["/re\\po", 0, 0, 0, 0, 0],
        ])
      }),
    ),
  )
})

describe("the runner", () => {
  it.effect("takes over the record that older versions kept, once", () =>
    memory((db) =>
      Effect.gen(function* () {
        yield* old(db, 20)
        // The names are copied before the migration table is dropped, which leaves the older
        // record as the sole one.
        yield* run(db, [
          "CREATE TABLE __drizzle_migrations (id integer PRIMARY KEY, hash text, created_at numeric, name text)",
          "INSERT INTO __drizzle_migrations (name) SELECT id FROM migration ORDER BY rowid",
          "INSERT INTO __drizzle_migrations (name) VALUES ('unknown'), (NULL)",
          "DROP TABLE migration",
        ])
        yield* DatabaseMigration.apply(db)
        const ids = migrations.map(({ id }) => id)
        // Adopted names come first, including one that the list doesn't know; the row without a
        // name is passed over. The remaining migrations follow.
        const all = [...ids.slice(0, 20), "unknown", ...ids.slice(20)]
        expect(yield* recorded(db)).toEqual(all)

        // The migration table has rows by now, so the older record is no longer consulted and this
        // name stays out.
        yield* db.run("INSERT INTO __drizzle_migrations (name) VALUES ('late')")
        yield* DatabaseMigration.apply(db)
        expect(yield* recorded(db)).toEqual(all)
      }),
    ),
  )

  it.effect("undoes a migration that fails, keeps those before it, and tries it again", () =>
    memory((db) =>
      Effect.gen(function* () {
        const step = (id: string, ...statements: Array<string>) => ({
          id,
          up: (transaction: EffectSQLiteDatabase) => run(transaction, statements),
        })
        const first = step("1", "CREATE TABLE a (id integer PRIMARY KEY)")
        // The first insert succeeds and the second breaks the primary key, so there is something
        // to undo.
        const broken = step("2", "INSERT INTO a VALUES (1)", "INSERT INTO a VALUES (1)")
        const error = yield* Effect.flip(DatabaseMigration.applyOnly(db, [first, broken]))
        expect(error.message).toContain("UNIQUE constraint failed: a.id")
        expect(yield* recorded(db)).toEqual(["1"])

        // This insert would meet the same constraint if the row of the failed attempt had
        // survived. Step 1 is skipped as recorded; run again, its CREATE TABLE would fail.
        yield* DatabaseMigration.applyOnly(db, [first, step("2", "INSERT INTO a VALUES (1)")])
        expect(yield* recorded(db)).toEqual(["1", "2"])
      }),
    ),
  )
})

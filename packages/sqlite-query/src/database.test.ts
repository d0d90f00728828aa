/*
 * Runs statements against a real SQLite engine and compares what comes back with what is stored.
 * Each test starts from open, which creates two tables by hand-written SQL and sets the shared
 * clock back to 1, and then hands the database object to the test's body. The client is provided
 * around both steps, so a second database object made in a body works on the same tables. The
 * clock is one variable for the whole module, so these tests must not run concurrently.
 */
import { expect, it } from "@effect/vitest"
import { asc, eq, gt, relations, sql } from "drizzle-orm"
import { Cache } from "drizzle-orm/cache/core/cache"
import { integer, sqliteTable, text, uniqueIndex } from "drizzle-orm/sqlite-core"
import { Effect, Tracer } from "effect"
import { SafeIntegers } from "effect/sql/SqlClient"
import type { SqliteClient } from "./client.ts"
import * as Database from "./database.ts"
import { QueryError } from "./errors.ts"
import { QueryCache } from "./query-cache.ts"
import * as TestClient from "./testing.ts"

/**
 * The time that the next computed time_updated gets. A test moves it forward by hand to tell an
 * insert from a later update.
 */
let now = 0

/**
 * The tables are not created from this declaration, so columns and the partial index must be kept
 * in step with the SQL in open. time_updated has no default, so its function also supplies the
 * value on insert.
 */
const User = sqliteTable(
  "user",
  {
    id: text().primaryKey(),
    name: text(),
    active: integer({ mode: "boolean" }),
    data: text({ mode: "json" }).$type<{ readonly tags: ReadonlyArray<string> }>(),
    time_updated: integer()
      .notNull()
      .$onUpdateFn(() => now),
  },
  (table) => [uniqueIndex("user_name").on(table.name).where(sql`name > ''`)],
)
const Pet = sqliteTable("pet", { id: text().primaryKey(), user: text(), name: text() })

/**
 * The statements run in order: the index needs its table. They would fail on a database that
 * already has these tables.
 */
const open = Effect.gen(function* () {
  const db = yield* Database.makeWithDefaults()
  yield* db.run(
    "create table user (id text primary key, name text, active integer, data text, time_updated integer not null)",
  )
  yield* db.run("create unique index user_name on user (name) where name > ''")
  yield* db.run("create table pet (id text primary key, user text, name text)")
  now = 1
  return db
})

/**
 * The layer goes around open and body together. Provided to open alone, it would leave a body that
 * makes another database without a client.
 */
const test = (name: string, body: (db: Database.EffectSQLiteDatabase) => Effect.Effect<void, unknown, SqliteClient>) =>
  it.effect(name, () => Effect.flatMap(open, body).pipe(Effect.provide(TestClient.layer)))

test("a row reads back as it was written, and columns left out are null or computed", (db) =>
  Effect.gen(function* () {
    const data = { tags: ["a", "b"] }
    // An insert without returning gives an empty list, not the row.
    expect(yield* db.insert(User).values({ id: "u1", active: true, data })).toEqual([])
    const row = { id: "u1", name: null, active: true, data, time_updated: 1 }
    expect(yield* db.select().from(User)).toEqual([row])
    expect(yield* db.select().from(User).where(eq(User.id, "none")).get()).toBeUndefined()
    // A raw statement bypasses the column decoders and shows the stored form: true is 1, and the
    // object is its JSON text.
    expect(yield* db.get("select active, data from user")).toEqual({ active: 1, data: '{"tags":["a","b"]}' })
  }))

test("an update sets what has a value, and the time of the change", (db) =>
  Effect.gen(function* () {
    yield* db.insert(User).values({ id: "u1", name: "Ann", active: true })
    now = 2
    // undefined means that the column is left alone, so the name stays Ann. The time is not
    // mentioned, yet it becomes 2.
    const changed = db.update(User).set({ name: undefined, active: false }).where(eq(User.id, "u1")).returning()
    expect(yield* changed.get()).toMatchObject({ name: "Ann", active: false, time_updated: 2 })
    // The computed time alone does not count as a change: with every given value undefined, set
    // throws before anything runs.
    expect(() => db.update(User).set({ name: undefined })).toThrow("No values to set")
    now = 3
    // null, unlike undefined, is written. A time that is set explicitly wins over the function:
    // the column is set to itself and stays 2 although the clock says 3.
    yield* db.update(User).set({ name: null, time_updated: User.time_updated })
    expect(yield* db.select().from(User).get()).toMatchObject({ name: null, time_updated: 2 })
  }))

test("on a conflict, returned rows tell what happened", (db) =>
  Effect.gen(function* () {
    // One builder is run twice below. The first run inserts and returns the row; the second meets
    // the existing key, does nothing and so has no row to return.
    const ann = db.insert(User).values({ id: "u1", name: "Ann" }).onConflictDoNothing().returning({ id: User.id })
    expect(yield* ann.get()).toEqual({ id: "u1" })
    expect(yield* ann.get()).toBeUndefined()

    // setWhere looks at the stored row, not at the new values. The first call finds Ann and writes
    // Bea; the second finds Bea, so the condition is false, Cleo is not written and no row
    // returns.
    const upsert = (name: string) =>
      db
        .insert(User)
        .values({ id: "u1", name })
        .onConflictDoUpdate({ target: User.id, set: { name }, setWhere: eq(User.name, "Ann") })
        .returning({ name: User.name })
    expect(yield* upsert("Bea").get()).toEqual({ name: "Bea" })
    expect(yield* upsert("Cleo").get()).toBeUndefined()
    expect(yield* db.select({ name: User.name }).from(User)).toEqual([{ name: "Bea" }])

    // The condition names a partial index as the target.
    const again = db.insert(User).values({ id: "u2", name: "Bea" })
    // SQLite accepts a partial index as a target only with a condition that implies the index's
    // own. The key u2 is new, so the equal name is the only conflict, and the count stays 1.
    yield* again.onConflictDoNothing({ target: User.name, where: sql`name > ''` })
    expect(yield* db.$count(User)).toBe(1)
  }))

// Nothing is executed here: the builder methods throw by themselves, so plain functions are enough
// to catch the errors.
test("mistakes in building a statement are raised at once", (db) =>
  Effect.sync(() => {
    expect(() => db.insert(User).values([])).toThrow("values() must be called with at least one value")
    // The inner select gives one column where the table has three. The cast gets this past the
    // type checker, so that the check at run time is reached.
    expect(() => db.insert(Pet).select((query) => query.select({ id: User.id }).from(User) as never)).toThrow(
      "Insert select error: selected fields are not the same",
    )
    // The first join stands outside the expectation and must succeed; the second join of the same
    // table is the one to throw.
    const pets = db.update(User).set({ name: "x" }).from(Pet).innerJoin(Pet, eq(Pet.user, User.id))
    expect(() => pets.innerJoin(Pet, undefined)).toThrow('Alias "pet" is already used in this query')
    expect(() =>
      db
        .insert(User)
        .values({ id: "u1" })
        .onConflictDoUpdate({ target: User.id, set: { name: "x" }, where: sql`1`, setWhere: sql`1` }),
    ).toThrow('You cannot use both "where" and "targetWhere"/"setWhere"')
  }))

test("joins keep columns of one name apart, and a missing row is null", (db) =>
  Effect.gen(function* () {
    yield* db.insert(User).values([
      { id: "u1", name: "Ann" },
      { id: "u2", name: "Bea" },
    ])
    yield* db.insert(Pet).values({ id: "p1", user: "u1", name: "Rex" })
    // Both tables have a column called name. The nested selection decides where each value goes.
    const pairs = db
      .select({ user: User.name, pet: { id: Pet.id, name: Pet.name } })
      .from(User)
      .leftJoin(Pet, eq(Pet.user, User.id))
      .orderBy(asc(User.id))
    // Bea has no pet, so the whole nested object is null instead of an object with null fields.
    expect(yield* pairs).toEqual([
      { user: "Ann", pet: { id: "p1", name: "Rex" } },
      { user: "Bea", pet: null },
    ])
    // values() keeps the flat order of the selection, so the missing pet shows as two nulls here.
    expect(yield* pairs.values()).toEqual([
      ["Ann", "p1", "Rex"],
      ["Bea", null, null],
    ])
    expect(yield* db.selectDistinct({ pet: Pet }).from(Pet)).toEqual([{ pet: { id: "p1", user: "u1", name: "Rex" } }])

    const owner = db.$with("owner").as(db.select({ id: Pet.user }).from(Pet))
    expect(
      yield* db.with(owner).select({ name: User.name }).from(User).innerJoin(owner, eq(owner.id, User.id)),
    ).toEqual([{ name: "Ann" }])
    // Only users with a matching pet are touched: Ann takes the name Rex, and Bea keeps hers.
    yield* db
      .update(User)
      .set({ name: sql`${Pet.name}` })
      .from(Pet)
      .where(eq(Pet.user, User.id))
    // The count is a subquery evaluated for each user, so a user without pets gets 0 and is not
    // lost as in an inner join.
    expect(yield* db.select({ name: User.name, pets: db.$count(Pet, eq(Pet.user, User.id)) }).from(User)).toEqual([
      { name: "Rex", pets: 1 },
      { name: "Bea", pets: 0 },
    ])
  }))

test("changes can be limited to the first rows of an order", (db) =>
  Effect.gen(function* () {
    yield* db.insert(Pet).values(["p1", "p2", "p3"].map((id) => ({ id, user: "u1" })))
    // The condition leaves p2 and p3, the order puts p2 first, and the limit stops there. p3 must
    // survive for the update below.
    const first = db
      .delete(Pet)
      .where(gt(Pet.id, "p1"))
      .orderBy((pet) => asc(pet.id))
      .limit(1)
    expect(yield* first.returning({ id: Pet.id })).toEqual([{ id: "p2" }])
    yield* db.update(Pet).set({ name: "last" }).orderBy(sql`${Pet.id} desc`).limit(1)
    expect(yield* db.select({ id: Pet.id }).from(Pet).where(eq(Pet.name, "last"))).toEqual([{ id: "p3" }])
  }))

test("a prepared statement takes its values, and computes its defaults, on every run", (db) =>
  Effect.gen(function* () {
    // The time is computed on each run and not when the statement is prepared: u1 gets 1 and u2
    // gets 2. A placeholder's value still passes through its column's encoder, which turns the
    // object into JSON.
    const insert = db
      .insert(User)
      .values({ id: sql.placeholder("id"), data: sql.placeholder("data") })
      .prepare()
    yield* insert.run({ id: "u1", data: { tags: ["a"] } })
    now = 2
    expect(yield* insert.execute({ id: "u2", data: null })).toEqual([])
    const find = db
      .select({ data: User.data, time: User.time_updated })
      .from(User)
      .where(eq(User.id, sql.placeholder("id")))
    const prepared = find.prepare()
    expect(yield* prepared.get({ id: "u1" })).toEqual({ data: { tags: ["a"] }, time: 1 })
    expect(yield* prepared.execute({ id: "u2" })).toEqual([{ data: null, time: 2 }])
    // A null must be stored as SQL null. Encoded as JSON it would be the text null, and the type
    // would read as text.
    expect(yield* db.get("select typeof(data) as type from user where id = 'u2'")).toEqual({ type: "null" })
  }))

test("a failed statement names its SQL and its cause, and shows no parameters in logs", (db) =>
  Effect.gen(function* () {
    yield* db.insert(Pet).values({ id: "secret" })
    const error = yield* Effect.flip(db.insert(Pet).values({ id: "secret" }).asEffect())
    expect(error).toBeInstanceOf(QueryError)
    // The message takes the innermost cause and adds the SQL, which holds a placeholder where the
    // value was.
    expect(error.message).toMatch(/^UNIQUE constraint failed: pet.id \(in: insert into "pet"/)
    expect(error.params).toEqual(["secret"])
    expect(error.cause).toMatchObject({ _tag: "SqlError", reason: { _tag: "ConstraintError" } })
    expect((error.cause as Error).message).toBe("UNIQUE constraint failed: pet.id")
    // params is not enumerable: code can read it, as above, but serialising the error leaves it
    // out.
    expect(JSON.stringify(error)).not.toContain("secret")

    // The broken JSON gets in by a raw statement. Reading it through the column's decoder then
    // fails, with the parser's error as the cause.
    yield* db.run("insert into user values ('u1', null, null, '{', 0)")
    expect((yield* Effect.flip(db.select().from(User).all())).cause).toBeInstanceOf(SyntaxError)
    // A text that does not compile is a defect, not a typed failure, so the whole exit is examined
    // instead of a flipped error.
    expect((yield* Effect.exit(db.run("selec"))).toString()).toContain("syntax error")
  }))

test("a kept statement follows changes of the schema", (db) =>
  Effect.gen(function* () {
    yield* db.insert(Pet).values({ id: "p1" })
    // Both runs use the same text and so the same kept statement. The second must show the added
    // column and no longer the dropped one.
    const all = db.all("select * from pet")
    expect(yield* all).toEqual([{ id: "p1", user: null, name: null }])
    yield* db.run("alter table pet add column age integer default 3")
    yield* db.run("alter table pet drop column user")
    expect(yield* all).toEqual([{ id: "p1", name: null, age: 3 }])
    expect(yield* db.values("select * from pet")).toEqual([["p1", null, 3]])
  }))

test("a statement has a span while somebody collects them", (db) =>
  Effect.gen(function* () {
    const spans: Array<Tracer.Span> = []
    const collector = Tracer.make({
      span(options) {
        const span = new Tracer.NativeSpan(options)
        spans.push(span)
        return span
      },
    })
    // The collector surrounds this one statement, so the setup in open leaves no spans in the
    // list.
    yield* Effect.provideService(db.get("select 1 as one").asEffect(), Tracer.Tracer, collector)
    expect(spans.map(({ name, attributes }) => [name, attributes.get("db.system.name")])).toEqual([
      ["sql.execute", "sqlite"],
    ])
  }))

test("a relational query nests the rows of related tables, decoded", (db) =>
  Effect.gen(function* () {
    const data = { tags: ["a"] }
    yield* db.insert(User).values([{ id: "u1", name: "Ann", active: true, data }, { id: "u2" }])
    yield* db.insert(Pet).values([
      { id: "p1", user: "u1", name: "Rex" },
      { id: "p2", user: "u1", name: "Tom" },
    ])
    // The keys users and pets become the names under query. The other two entries only say how the
    // tables are related.
    const { query } = yield* Database.makeWithDefaults({
      relations: {
        users: User,
        pets: Pet,
        userRelations: relations(User, ({ many }) => ({ pets: many(Pet) })),
        petRelations: relations(Pet, ({ one }) => ({
          owner: one(User, { fields: [Pet.user], references: [User.id] }),
        })),
      },
    })
    const columns = { id: true, active: true, data: true } as const
    // A user without pets gets an empty list, not null.
    expect(yield* query.users.findMany({ columns, with: { pets: { columns: { name: true } } } })).toEqual([
      { id: "u1", active: true, data, pets: [{ name: "Rex" }, { name: "Tom" }] },
      { id: "u2", active: null, data: null, pets: [] },
    ])
    const tom = query.pets.findFirst({ where: (pet, { eq }) => eq(pet.name, "Tom"), with: { owner: true } })
    // Rows nested by the engine are decoded too: the owner's active is a boolean and data an
    // object.
    expect(yield* tom.prepare().execute()).toMatchObject({ id: "p2", owner: { name: "Ann", active: true, data } })
    expect(yield* query.pets.findFirst({ where: eq(Pet.name, "none") })).toBeUndefined()
  }))

/**
 * Keeps each result with the names of the tables it was read from, so that a write can find the
 * results it makes stale.
 */
class MapCache extends Cache {
  readonly kept = new Map<string, { readonly rows: Array<unknown>; readonly tables: Array<string> }>()
  /**
   * Under this strategy only selects that ask for it with $withCache are kept.
   */
  strategy() {
    return "explicit" as const
  }
  async get(key: string) {
    return this.kept.get(key)?.rows
  }
  async put(key: string, rows: Array<unknown>, tables: Array<string>) {
    this.kept.set(key, { rows, tables })
  }
  async onMutate({ tables }: { readonly tables?: unknown }) {
    // The argument may hold one table or a list; flattening makes both a list. An entry goes as
    // soon as it shares one table with the change.
    const changed = [tables].flat()
    for (const [key, { tables }] of this.kept) if (tables.some((it) => changed.includes(it))) this.kept.delete(key)
  }
}

test("a cached select runs again after a write to its table, and always inside a transaction", (db) =>
  Effect.gen(function* () {
    // The inner service wins over the cache in DefaultServices, which is provided around the whole
    // body and still supplies the logger.
    const cached = yield* Effect.provideService(Database.make(), QueryCache, new MapCache())
    const names = (from: Pick<typeof cached, "select">) => from.select({ name: Pet.name }).from(Pet).$withCache()
    yield* cached.insert(Pet).values({ id: "p1", name: "Rex" })
    expect(yield* names(cached)).toEqual([{ name: "Rex" }])
    // The cache can't see this write.
    yield* db.run("update pet set name = 'Tom'")
    // The old name proves that the rows came from the cache. run() and a select without $withCache
    // read the new one.
    expect(yield* names(cached)).toEqual([{ name: "Rex" }])
    expect(yield* names(cached).run()).toEqual([{ name: "Tom" }])
    expect(yield* cached.select({ name: Pet.name }).from(Pet)).toEqual([{ name: "Tom" }])
    // A transaction has to see the current rows, so it reads Tom where the cached select still
    // gave Rex.
    expect(yield* cached.transaction((tx) => names(tx).asEffect())).toEqual([{ name: "Tom" }])
    // This write goes through the builder that knows the cache, so the entry for pet is dropped
    // without a call to invalidate.
    yield* cached.update(Pet).set({ name: "Max" })
    expect(yield* names(cached)).toEqual([{ name: "Max" }])
    yield* db.run("update pet set name = 'Tom'")
    yield* cached.$cache.invalidate({ tables: "pet" })
    expect(yield* names(cached)).toEqual([{ name: "Tom" }])
  }).pipe(Effect.provide(Database.DefaultServices)))

test("a kept statement reads integers as each caller wants them", (db) =>
  Effect.gen(function* () {
    // This is 2 to the power of 53 plus 1, the first positive integer that a number cannot
    // represent exactly.
    const big = () => db.get("select 9007199254740993 as n").asEffect()
    expect(yield* big().pipe(Effect.provideService(SafeIntegers, true))).toEqual({ n: 9007199254740993n })
    const small = db.get("select 1 as n")
    expect(yield* Effect.provideService(small.asEffect(), SafeIntegers, true)).toEqual({ n: 1n })
    // The same kept statement has just read bigints. The mode is set again on every run; otherwise
    // this would still give 1n.
    expect(yield* small).toEqual({ n: 1 })
  }))

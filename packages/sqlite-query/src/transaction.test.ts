/*
 * Checks transactions against a real in-memory database, by the rows that remain and by the
 * recorded statements that open or end a transaction or savepoint. Tests with several tasks steer
 * them with a Deferred and explicit yields, so the order of steps inside those bodies matters.
 * Many bodies mix `tx` and the outer `db` on purpose: what a statement belongs to is decided by
 * the task's context, not by the object it is called on.
 */
import { expect, it } from "@effect/vitest"
import { Context, Deferred, Effect, Exit, Fiber, type Layer } from "effect"
import * as Database from "./database.ts"
import { RollbackError } from "./errors.ts"
import * as TestClient from "./testing.ts"

/**
 * The table is created outside any transaction, and its text is not among the recorded boundaries,
 * so expected lists start with the test's own `begin`.
 */
const open = Effect.gen(function* () {
  const db = yield* Database.makeWithDefaults()
  yield* db.run("create table item (id integer primary key)")
  return db
})

/**
 * The layer is provided around each test separately, so each has its own database and its own list
 * of statements.
 */
const test = (
  name: string,
  body: (db: Database.EffectSQLiteDatabase) => Effect.Effect<void, unknown, Layer.Success<typeof TestClient.layer>>,
) => it.effect(name, () => Effect.flatMap(open, body).pipe(Effect.provide(TestClient.layer)))

const add = (db: Database.EffectSQLiteDatabase, id: number) => db.run(`insert into item values (${id})`)
/**
 * Flattens one-column rows: `[[1], [4]]` becomes `[1, 4]`.
 */
const items = (db: Database.EffectSQLiteDatabase) => Effect.map(db.values("select id from item"), (rows) => rows.flat())

test("keeps all of a body's writes or none, also those made through the database object", (db) =>
  Effect.gen(function* () {
    // The second insert goes through `db` but runs in the same task, so it is rolled back together
    // with the first.
    const failed = db.transaction((tx) => Effect.andThen(add(tx, 1), Effect.andThen(add(db, 2), Effect.fail("no"))))
    expect(yield* Effect.flip(failed)).toBe("no")
    expect(yield* Effect.flip(db.transaction((tx) => tx.rollback()))).toBeInstanceOf(RollbackError)
    expect(yield* db.transaction((tx) => Effect.as(add(tx, 3), "done"), { behavior: "immediate" })).toBe("done")
    expect(yield* items(db)).toEqual([3])
    expect(yield* TestClient.boundaries).toEqual([
      "begin deferred",
      "rollback",
      "begin deferred",
      "rollback",
      "begin immediate",
      "commit",
    ])
  }))

test("a transaction inside another is a savepoint, undone alone when its failure is handled", (db) =>
  Effect.gen(function* () {
    yield* db.transaction((tx) =>
      Effect.gen(function* () {
        yield* add(tx, 1)
        // Runs as savepoint 1, with the deepest transaction as savepoint 2. Releasing 2 merges row
        // 3 into 1, so the rollback of 1 undoes both 2 and 3.
        const inner = tx.transaction((nested) =>
          Effect.gen(function* () {
            yield* add(nested, 2)
            yield* db.transaction((deepest) => add(deepest, 3))
            return yield* nested.rollback()
          }),
        )
        // Turns the rollback's failure into a value; unhandled, it would undo the outer
        // transaction as well.
        yield* Effect.exit(inner)
        yield* db.transaction((nested) => add(nested, 4))
      }),
    )
    expect(yield* items(db)).toEqual([1, 4])
    // Rolling back to a savepoint leaves it on SQLite's stack, so a release has to follow. The
    // next sibling is at the same depth and uses the name effect_sql_1 again.
    expect(yield* TestClient.boundaries).toEqual([
      "begin deferred",
      "savepoint effect_sql_1",
      "savepoint effect_sql_2",
      "release savepoint effect_sql_2",
      "rollback to savepoint effect_sql_1",
      "release savepoint effect_sql_1",
      "savepoint effect_sql_1",
      "release savepoint effect_sql_1",
      "commit",
    ])
  }))

test("other tasks wait for the end of a transaction; an interrupted one leaves nothing", (db) =>
  Effect.gen(function* () {
    const inside = yield* Deferred.make<void>()
    const holder = yield* db
      .transaction((tx) =>
        Effect.andThen(add(tx, 1), Effect.andThen(Deferred.succeed(inside, undefined), Effect.never)),
      )
      .pipe(Effect.forkChild)
    // Makes sure that the holder has begun and written before the other tasks start.
    yield* Deferred.await(inside)

    const reader = yield* Effect.forkChild(items(db))
    const writer = yield* Effect.forkChild(db.transaction((tx) => add(tx, 2)))
    yield* Effect.yieldNow
    // An undefined poll means that the task is still running; the yield before it gave both a
    // chance to get further.
    expect([reader.pollUnsafe(), writer.pollUnsafe()]).toEqual([undefined, undefined])

    yield* Fiber.interrupt(holder)
    // The reader sees neither 1, which was rolled back, nor 2, which is not yet written.
    expect(yield* Fiber.join(reader)).toEqual([])
    yield* Fiber.join(writer)
    expect(yield* items(db)).toEqual([2])
  }))

test("a task that outlives its transaction is outside: it never writes in a stranger's", (db) =>
  Effect.gen(function* () {
    const go = yield* Deferred.make<void>()
    const late = Effect.andThen(Deferred.await(go), add(db, 1))
    // The detached task inherits the context entry of this transaction, which commits as soon as
    // the fork returns. By the time `go` is given, that entry is closed and has no parent.
    const straggler = yield* db.transaction(() => Effect.forkDetach(late))
    const stranger = db.transaction((tx) =>
      Effect.gen(function* () {
        yield* add(tx, 2)
        yield* Deferred.succeed(go, undefined)
        // The yields let the straggler try its insert while this transaction is open. It has to
        // wait, so the read below finds 2 alone.
        yield* Effect.yieldNow
        yield* Effect.yieldNow
        expect(yield* items(tx)).toEqual([2])
        return yield* tx.rollback()
      }),
    )
    yield* Effect.exit(stranger)
    yield* Fiber.join(straggler)
    // Had the straggler's insert joined the stranger's transaction, the rollback would have taken
    // 1 with it.
    expect(yield* items(db)).toEqual([1])
  }))

test("a task that outlives only a savepoint goes on in the transaction around it", (db) =>
  Effect.gen(function* () {
    const body = db.transaction((tx) =>
      Effect.gen(function* () {
        const go = yield* Deferred.make<void>()
        const late = Effect.andThen(Deferred.await(go), add(db, 1))
        // When the straggler writes, its savepoint is closed but the parent is still open, so the
        // insert belongs to `tx` and goes with its rollback.
        const straggler = yield* tx.transaction(() => Effect.forkDetach(late))
        yield* Deferred.succeed(go, undefined)
        yield* Fiber.join(straggler)
        expect(yield* items(tx)).toEqual([1])
        return yield* tx.rollback()
      }),
    )
    yield* Effect.exit(body)
    expect(yield* items(db)).toEqual([])
  }))

test("a savepoint that ends after the transaction around it fails, and leaves others' savepoints alone", (db) =>
  Effect.gen(function* () {
    const go = yield* Deferred.make<void>()
    const late = db.transaction(() => Deferred.await(go))
    // Starting at once lets the task open its savepoint while the outer transaction is still
    // there. Started later, it would find itself outside and begin a transaction of its own.
    const straggler = yield* db.transaction(() => Effect.forkDetach(late, { startImmediately: true }))
    // Its nested savepoint is also at depth 1 and so has the same name, effect_sql_1, as the
    // straggler's, which vanished with the first commit.
    const stranger = db.transaction((tx) =>
      tx.transaction((nested) =>
        Effect.gen(function* () {
          yield* add(nested, 1)
          yield* Deferred.succeed(go, undefined)
          // The straggler's body succeeds, but its end finds the parent closed and fails without
          // sending a release.
          expect(Exit.isFailure(yield* Fiber.await(straggler))).toBe(true)
          return yield* nested.rollback()
        }),
      ),
    )
    // If the straggler had released the shared name, the nested rollback would find no savepoint
    // and a SqlError would come out here instead.
    expect(yield* Effect.flip(stranger)).toBeInstanceOf(RollbackError)
  }))

test("nothing is kept of a body that goes on after the engine rolled back by itself", (db) =>
  Effect.gen(function* () {
    yield* add(db, 1)
    const body = db.transaction((tx) =>
      Effect.gen(function* () {
        yield* add(tx, 2)
        // Row 1 exists already, so the conflict makes SQLite roll back the whole transaction, row
        // 2 included. The failure is swallowed to let the body go on.
        yield* Effect.exit(tx.run("insert or rollback into item values (1)"))
        // The task still carries an open transaction while the connection has none, so this insert
        // is refused instead of being committed by itself.
        yield* add(tx, 3)
      }),
    )
    expect(yield* Effect.flip(body)).toMatchObject({ message: expect.stringContaining("was rolled back") })
    expect(yield* items(db)).toEqual([1])
  }))

test("work after a commit waits for the outermost one, in order and with its own context", (db) =>
  Effect.gen(function* () {
    // The default shows which context a piece of work ran with: "Ann" if the one at registration
    // was kept, "nobody" otherwise.
    const Name = Context.Reference("test/Name", { defaultValue: () => "nobody" })
    const seen: Array<string> = []
    const note = (what: string) =>
      db.afterCommit(
        Effect.map(Effect.all([Name, items(db)]), ([name, ids]) => seen.push(`${what} ${name} ${ids}`)).pipe(
          Effect.orDie,
          Effect.asVoid,
        ),
      )

    yield* db.transaction((tx) =>
      Effect.gen(function* () {
        yield* add(tx, 1)
        yield* Effect.provideService(note("first"), Name, "Ann")
        yield* db.transaction(() => note("inner"))
        // A savepoint passes its waiting work to the parent when it is released, so this note goes
        // with the rollback.
        yield* Effect.exit(db.transaction((nested) => Effect.andThen(note("dropped"), nested.rollback())))
        // The fault is caught and logged for this piece alone, which is why "last" still runs
        // after it.
        yield* db.afterCommit(Effect.die("a fault here concerns nobody else"))
        yield* note("last")
        expect(seen).toEqual([])
      }),
    )
    expect(seen).toEqual(["first Ann 1", "inner nobody 1", "last nobody 1"])

    yield* Effect.exit(db.transaction((tx) => Effect.andThen(note("dropped"), tx.rollback())))
    yield* note("outside")
    // Outside a transaction the note runs at once. As the fourth entry it also shows that the
    // second "dropped" left nothing.
    expect(seen.slice(3)).toEqual(["outside nobody 1"])
  }))

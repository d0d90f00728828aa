/*
 * Exercises the opening and closing of SQLite files, and the two clients that work over one
 * connection. Most tests build separate service graphs with a helper and close them by hand, so
 * that the sharing of a connection and its end can be observed. The others take a layer for an
 * in-memory database. Transactions, locks and journal modes are tested against the real engine,
 * with temporary folders for the files.
 */
import { mkdtempSync, readFileSync, statSync, symlinkSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { expect, it } from "@effect/vitest"
import { SqliteClient } from "@zodezidez/sqlite-query/client"
import * as Query from "@zodezidez/sqlite-query/database"
import { Deferred, Effect, Exit, Fiber, Layer, Scope, String } from "effect"
import { SafeIntegers, SqlClient } from "effect/sql/SqlClient"
import { hasSmallDisk, NO_SMALL_DISK, runOnSmallDisk } from "../testing/small-disk.ts"
import * as Sqlite from "./sqlite.ts"

const directory = () => mkdtempSync(join(tmpdir(), "sqlite-"))

/** Builds a service graph of its own for the file, as each runtime of the process does. */
const open = (options: Sqlite.Options) =>
  Effect.gen(function* () {
    // The scope is made by hand because the test decides when a graph ends; closing it releases
    // that graph's use of the connection.
    const scope = yield* Scope.make()
    // A fresh memo map keeps this graph from reusing layers built for another one. Any sharing
    // that the tests see therefore comes from the module's own map of open files.
    const context = yield* Layer.buildWithMemoMap(Sqlite.layer(options), Layer.makeMemoMapUnsafe(), scope).pipe(
      Effect.onError(() => Scope.close(scope, Exit.void)),
    )
    const db = yield* Effect.provideContext(Query.makeWithDefaults(), context)
    return { db, connection: db.$client.connection, close: Scope.close(scope, Exit.void) }
  })

it.effect("all graphs share one connection for a file, until its last user is gone", () =>
  Effect.gen(function* () {
    const folder = directory()
    const filename = join(folder, "a.db")
    const first = yield* open({ filename })
    // The second path differs as text but leads to the same device and inode, which is what
    // identifies a file.
    symlinkSync(folder, `${folder}-link`)
    const second = yield* open({ filename: join(`${folder}-link`, "a.db") })
    expect(second.connection).toBe(first.connection)

    yield* first.db.run("create table item (id integer)")
    // The holder stops in the middle of its transaction until it is told to go on, which leaves
    // time for a read through the other graph to queue up.
    const inside = yield* Deferred.make<void>()
    const go = yield* Deferred.make<void>()
    const holder = yield* first.db
      .transaction((tx) =>
        Effect.gen(function* () {
          yield* Deferred.succeed(inside, undefined)
          yield* Deferred.await(go)
          yield* tx.run("insert into item values (1)")
        }),
      )
      .pipe(Effect.forkChild)
    yield* Deferred.await(inside)
    const reader = yield* Effect.forkChild(second.db.values("select id from item").asEffect())
    // Lets the reader start and wait for its turn while the transaction is still open.
    yield* Effect.yieldNow
    yield* Deferred.succeed(go, undefined)
    yield* Fiber.join(holder)
    // The reader sees the row because it ran only after the commit; an earlier read would have
    // returned nothing.
    expect(yield* Fiber.join(reader)).toEqual([[1]])

    yield* first.close
    expect(second.connection.native.isOpen).toBe(true)
    yield* second.close
    expect(second.connection.native.isOpen).toBe(false)
    // The last close removed the entry for the file, so this opens a new connection, which finds
    // the committed row on disk.
    const third = yield* open({ filename })
    expect(yield* third.db.values("select id from item")).toEqual([[1]])
    yield* third.close
  }),
)

it.effect("an in-memory database is private to its graph", () =>
  Effect.gen(function* () {
    const [first, second] = [yield* open({ filename: ":memory:" }), yield* open({ filename: ":memory:" })]
    yield* first.db.run("create table item (id integer)")
    expect(yield* second.db.all("select * from sqlite_master")).toEqual([])
    yield* Effect.all([first.close, second.close])
  }),
)

it.effect("a new file is its owner's only, and gets the write-ahead journal unless told otherwise", () =>
  Effect.gen(function* () {
    const folder = directory()
    const journal = Effect.fnUntraced(function* (options: Omit<Sqlite.Options, "filename">, name: string) {
      const { db, close } = yield* open({ filename: join(folder, name), ...options })
      const mode = yield* db.get("pragma journal_mode")
      yield* close
      return mode
    })
    // The order of these three matters: the write-ahead mode is stored in the file, so the run
    // that switches it comes last, and the read-only run needs the file that the first one
    // created.
    expect(yield* journal({ disableWAL: true }, "a.db")).toEqual({ journal_mode: "delete" })
    expect(yield* journal({ readonly: true }, "a.db")).toEqual({ journal_mode: "delete" })
    expect(yield* journal({}, "a.db")).toEqual({ journal_mode: "wal" })
    // The mask drops the bits for the file's type and leaves the permissions. Windows has no such
    // owner, group and other bits.
    if (process.platform !== "win32") expect(statSync(join(folder, "a.db")).mode & 0o777).toBe(0o600)

    const foreign = join(folder, "notes.txt")
    writeFileSync(foreign, "not a database, and longer than the header of one")
    // A file that can't be opened is a defect, not a typed failure, and its content stays as it
    // was.
    expect(Exit.hasDies(yield* Effect.exit(open({ filename: foreign })))).toBe(true)
    expect(readFileSync(foreign, "utf8")).toMatch(/^not a database/)
    expect(Exit.hasDies(yield* Effect.exit(open({ filename: join(folder, "missing", "a.db") })))).toBe(true)
  }),
)

// Runs on the real clock, since the pauses between attempts would never end on the test clock
// unless it were moved by hand.
it.live("the switch of the journal is repeated while another connection holds the file", () =>
  Effect.gen(function* () {
    const filename = join(directory(), "a.db")
    // A connection outside the shared map plays the part of another process.
    const other = new DatabaseSync(filename)
    other.exec("create table item (id integer); begin exclusive")
    // Opening must leave the journal alone here, or it would run into the lock itself.
    const { db, connection, close } = yield* open({ filename, disableWAL: true })
    // Without patience the lock error comes out instead of being waited for.
    const failure = yield* Effect.flip(Sqlite.useWriteAheadLog(connection))
    expect(failure.reason._tag).toBe("LockTimeoutError")

    // Starting at once makes the first attempt meet the lock before the commit below; a later
    // attempt, 20 milliseconds apart from the one before, then succeeds.
    const patient = yield* Effect.forkChild(Sqlite.useWriteAheadLog(connection, 5000), { startImmediately: true })
    other.exec("commit")
    other.close()
    yield* Fiber.join(patient)
    expect(yield* db.get("pragma journal_mode")).toEqual({ journal_mode: "wal" })
    yield* close
  }),
)

it.effect("an extension that can't be loaded is a failure with its reason", () =>
  Effect.gen(function* () {
    const client = yield* SqliteClient
    const error = yield* Effect.flip(client.loadExtension("/nowhere/extension"))
    expect(error.reason).toMatchObject({ message: "Failed to load extension", operation: "loadExtension" })
  }).pipe(Effect.provide(Sqlite.layer({ filename: ":memory:", allowExtension: true }))),
)

it.effect("the plain SQL client transforms names, and its statements belong to the transaction of their task", () =>
  Effect.gen(function* () {
    const client = yield* SqlClient
    const db = yield* Query.makeWithDefaults()
    yield* db.run("create table item (user_id integer)")
    // The key userId is written as the column user_id, and turned back when rows are read.
    const insert = (userId: number) => client`insert into item ${client.insert({ userId })}`
    yield* insert(1)
    expect(yield* client`select * from item`).toEqual([{ userId: 1 }])
    expect(yield* client`select ${client("userId")} from item`.values).toEqual([[1]])
    // The typed client shares the connection but not the renaming, so it shows the column's real
    // name.
    expect(yield* db.all("select * from item")).toEqual([{ user_id: 1 }])
    // The setting is read from the running task's context, so it can be given for a single
    // statement.
    expect(yield* Effect.provideService(client`select * from item`, SafeIntegers, true)).toEqual([{ userId: 1n }])

    // Each client writes inside a transaction that the other one opened and that fails, so 2 and 3
    // must both vanish. Only 1 and 4 remain.
    yield* Effect.exit(db.transaction((tx) => Effect.andThen(insert(2), Effect.fail(tx.rollback()))))
    yield* Effect.exit(client.withTransaction(Effect.andThen(db.run("insert into item values (3)"), Effect.fail("no"))))
    yield* client.withTransaction(insert(4))
    expect(yield* db.values("select user_id from item")).toEqual([[1], [4]])

    // A reserved connection must join the transaction of its task. If it waited for the permit
    // that this task already holds, the second run would never finish.
    const inside = client.reserve.pipe(
      Effect.flatMap((connection) => connection.executeValues("select count(*) from item", [])),
      Effect.scoped,
    )
    expect([yield* inside, yield* client.withTransaction(inside)]).toEqual([[[2]], [[2]]])
  }).pipe(
    Effect.provide(
      Sqlite.layer({
        filename: ":memory:",
        transformQueryNames: String.camelToSnake,
        transformResultNames: String.snakeToCamel,
      }),
    ),
  ),
)

it.skipIf(!hasSmallDisk)(
  `a statement says that the disk is full, and works once there is room (${NO_SMALL_DISK})`,
  () => {
    const program = join(import.meta.dirname, "../testing/full-disk-statement.ts")
    expect(runOnSmallDisk(program)).toEqual(["database or disk is full", ""])
  },
)

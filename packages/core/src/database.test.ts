/*
 * Checks how the path of the database is chosen, how a file is opened, refused and shared, and how
 * rows behave in it. The choice is tested as a plain function. The rest goes through
 * layerFromPath, which also builds the server's own layer, mostly on real files in temporary
 * directories. Some claims are checked from outside the service: the bytes and neighbours of a
 * refused file, and separate processes that open one new file together. The expected 38 is the
 * length of the migration list and changes with it.
 */
import { spawn } from "node:child_process"
import { once } from "node:events"
import { mkdtemp, readdir, readFile, stat, writeFile } from "node:fs/promises"
import { tmpdir } from "node:os"
import { basename, dirname, join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { it } from "@effect/vitest"
import { AbsolutePath } from "@zodezidez/schema/base"
import { ProjectID } from "@zodezidez/schema/project-id"
import { SessionID } from "@zodezidez/schema/session-id"
import { eq } from "drizzle-orm"
import { Effect } from "effect"
import { describe, expect, onTestFinished } from "vitest"
import { migrations } from "./database/migrations.ts"
import * as Database from "./database.ts"
import { ProjectTable } from "./project/sql.ts"
import { SessionTable, TodoTable } from "./session/sql.ts"

/** Each round gives a race of some microseconds another chance; set more to hunt for one. */
const ROUNDS = Number(process.env.ROUNDS ?? 3)

/**
 * The directory exists afterwards but the file does not, so opening it takes the path of a new
 * database. A directory per call also lets a test list what lies beside its file.
 */
const newFile = async () => join(await mkdtemp(join(tmpdir(), "database-")), "test.db")

describe("the file", () => {
  const latest = { data: "/data", channel: "latest" }
  // A row changes one or two things against the defaults. In feature/x y the slash and the space
  // each become a hyphen, and TRUE leaves the channel's own file in use because the switch is
  // compared exactly.
  it.each([
    [latest, "/data/zodezidez.db"],
    [{ ...latest, channel: "dev" }, "/data/zodezidez-dev.db"],
    [{ ...latest, channel: "feature/x y" }, "/data/zodezidez-feature-x-y.db"],
    [{ ...latest, channel: "dev", disableChannels: "true" }, "/data/zodezidez.db"],
    [{ ...latest, channel: "dev", disableChannels: "TRUE" }, "/data/zodezidez-dev.db"],
    [{ ...latest, file: "" }, "/data/zodezidez.db"],
    [{ ...latest, file: "work.db" }, "/data/work.db"],
    [{ ...latest, file: "/else/work.db" }, "/else/work.db"],
    [{ ...latest, file: ":memory:" }, ":memory:"],
  ])("%o is %s", (choice, file) => {
    expect(Database.choose(choice, "linux")).toBe(file)
  })

  it("may be named by a drive under Windows", () => {
    // The rules of posix would take D:\work.db for a relative name and join it to the data
    // directory, so the platform is given here instead of taken from the host.
    expect(Database.choose({ data: "C:\\data", channel: "latest", file: "D:\\work.db" }, "win32")).toBe("D:\\work.db")
  })
})

/**
 * Each call builds the layer anew: the file is opened, inspected and migrated before the body
 * runs.
 */
const open = <A, E>(file: string, body: (db: Database.Service["Service"]["db"]) => Effect.Effect<A, E>) =>
  Effect.flatMap(Database.Service, ({ db }) => body(db)).pipe(Effect.provide(Database.layerFromPath(file)))

describe("opening", () => {
  it("gives a new file, which only its owner may read, the schema with every migration recorded", async () => {
    const file = await newFile()
    const recorded = await Effect.runPromise(open(file, (db) => db.values("SELECT id FROM migration ORDER BY rowid")))
    expect(recorded).toHaveLength(38)
    expect(recorded.flat()).toEqual(migrations.map(({ id }) => id))
    // The upper bits of the mode hold the kind of file. The mask removes them: 0o100600 & 0o777 is
    // 0o600.
    expect((await stat(file)).mode & 0o777).toBe(0o600)
  })

  // None of these has a session table, which is what the inspection looks for. A table called
  // migration is not enough.
  it.each([
    "CREATE TABLE migration (id text PRIMARY KEY)",
    "CREATE TABLE __drizzle_migrations (name text)",
    "PRAGMA journal_mode = WAL; CREATE TABLE notes (text text)",
  ])("refuses a file of another program and leaves it as it is: %s", async (content) => {
    const file = await newFile()
    const foreign = new DatabaseSync(file)
    foreign.exec(content)
    foreign.close()
    const before = await readFile(file)

    const outcome = Effect.runPromise(open(file, () => Effect.void))
    await expect(outcome).rejects.toThrow("Database is not empty and has no session table")
    expect(before.equals(await readFile(file))).toBe(true)
    // A write-ahead log left behind would show up here as a second name, test.db-wal.
    expect(await readdir(dirname(file))).toEqual([basename(file)])
  })

  it("names a file that can't be used", async () => {
    const file = await newFile()
    await writeFile(file, "damaged ".repeat(100))
    const message = `The database ${file} can't be used: file is not a database`
    await expect(Effect.runPromise(open(file, () => Effect.void))).rejects.toThrow(message)
  })

  it("works for servers that start at the same moment on one new file", async () => {
    // Loads the modules, reports that it is ready, then spins until the given time, since timers
    // could wake the processes milliseconds apart. The process id as key keeps the servers' rows
    // distinct.
    const program = `
      import { Effect } from "effect"
      import { layerFromPath, Service } from "./database.ts"
      process.stdout.write("ready")
      process.stdin.on("data", (data) => {
        const { file, time } = JSON.parse(data)
        while (Date.now() < time) {}
        const write = Effect.flatMap(Service, ({ db }) =>
          db.run("INSERT INTO event_sequence (aggregate_id, seq) VALUES ('" + process.pid + "', 0)"))
        Effect.runPromise(Effect.provide(write, layerFromPath(file))).then(
          () => process.stdout.write("done"),
          (error) => process.stdout.write(String(error)),
        )
      })`
    const server = async () => {
      const child = spawn(process.execPath, ["--input-type=module", "-e", program], { cwd: import.meta.dirname })
      onTestFinished(() => void child.kill())
      const answer = async () => String((await once(child.stdout, "data"))[0])
      // The first answer is "ready". Waiting for it keeps loading time out of the race.
      await answer()
      return { child, answer }
    }
    const servers = await Promise.all([server(), server(), server(), server()])
    for (let round = 0; round < ROUNDS; round++) {
      const file = await newFile()
      const start = JSON.stringify({ file, time: Date.now() + 50 })
      // The listeners are attached before the start signal is written, because output that arrives
      // without one would be lost.
      const answers = servers.map(({ answer }) => answer())
      for (const { child } of servers) child.stdin.write(start)
      expect(await Promise.all(answers)).toEqual(Array(4).fill("done"))
      const counts = await Effect.runPromise(
        open(file, (db) => db.values("SELECT (SELECT count(*) FROM event_sequence), (SELECT count(*) FROM migration)")),
      )
      // Four servers wrote a row each, and the migrations were recorded once rather than once per
      // server.
      expect(counts).toEqual([[4, 38]])
    }
  })
})

it.effect("rows keep their form, are stamped, and go with their project", () =>
  open(":memory:", (db) =>
    Effect.gen(function* () {
      const project = ProjectID.make("project")
      const session = SessionID.create()
      const sandboxes = [AbsolutePath.make("/copy")]
      yield* db.insert(ProjectTable).values({ id: project, worktree: AbsolutePath.make("/repo"), sandboxes })
      yield* db.insert(SessionTable).values({
        id: session,
        project_id: project,
        slug: "quiet-otter",
        directory: "/repo",
        title: "A session",
        version: "local",
        metadata: { any: ["value"] },
      })
      yield* db
        .insert(TodoTable)
        .values({ session_id: session, content: "Test", status: "pending", priority: "high", position: 0 })

      const stored = yield* db.select().from(ProjectTable).get()
      expect(stored).toMatchObject({ worktree: "/repo", sandboxes: ["/copy"], commands: null })
      expect(stored?.time_created).toBeGreaterThan(0)
      yield* db.update(ProjectTable).set({ name: "Named", time_updated: 1 }).where(eq(ProjectTable.id, project))
      // The update before named time_updated and so stored 1. This one leaves it out and gets the
      // current time.
      yield* db.update(ProjectTable).set({ name: "Renamed" }).where(eq(ProjectTable.id, project))
      expect((yield* db.select().from(ProjectTable).get())?.time_updated).toBeGreaterThan(1)
      expect(yield* db.select().from(SessionTable).get()).toMatchObject({ cost: 0, metadata: { any: ["value"] } })

      yield* db.delete(ProjectTable)
      expect([yield* db.$count(SessionTable), yield* db.$count(TodoTable)]).toEqual([0, 0])
    }),
  ),
)

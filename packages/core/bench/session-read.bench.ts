// What it costs to read a long session through typed queries, against the bare statements with `JSON.parse`.

import { mkdtempSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { SessionID } from "@zodezidez/schema/session-id"
import { asc, eq } from "drizzle-orm"
import { Effect } from "effect"
import * as Database from "../src/database.ts"
import { MessageTable, PartTable } from "../src/session/sql.ts"
import { type Bench, median } from "../src/testing/bench.ts"

/**
 * Each round reads the whole session once in both ways, and the medians are taken over these
 * rounds.
 */
const ROUNDS = 50
const MESSAGES = 1000
const PARTS = 5

const session = SessionID.make("ses_1")
/**
 * Pads to six digits so that ids, which SQLite compares as text, sort in numeric order: 42 becomes
 * "000042" and comes before "000100".
 */
const number = (n: number) => String(n).padStart(6, "0")
const user = { role: "user", time: { created: 1 }, agent: "build", model: { providerID: "p", modelID: "m" } }
/**
 * The output is 30 lines of 18 characters, 540 in all, so parsing the 5000 parts weighs in the
 * timing and not just the row access.
 */
const tool = {
  type: "tool",
  callID: "call",
  tool: "read",
  state: {
    status: "completed",
    input: { filePath: "/repo/file.ts" },
    output: "A line of a file.\n".repeat(30),
    title: "file.ts",
    metadata: { preview: "A line of a file.", truncated: false },
    time: { start: 1, end: 2 },
  },
}

/**
 * Needs a file whose tables exist already, as it only inserts. It uses a connection of its own and
 * closes it before anything is measured.
 */
const fill = (file: string) => {
  const db = new DatabaseSync(file)
  // The transaction stays open after this call, so the prepared inserts below join it. Without it
  // each of the 6000 rows would be committed by itself.
  db.exec(`
    BEGIN;
    INSERT INTO project (id, worktree, sandboxes, time_created, time_updated) VALUES ('p', '/', '[]', 1, 1);
    INSERT INTO session (id, project_id, slug, directory, title, version, time_created, time_updated)
      VALUES ('${session}', 'p', 'slug', '/', '', '', 1, 1)`)
  const message = db.prepare(
    "INSERT INTO message (id, session_id, time_created, time_updated, data) VALUES (?, ?, ?, 1, ?)",
  )
  const part = db.prepare(
    "INSERT INTO part (id, message_id, session_id, time_created, time_updated, data) VALUES (?, ?, ?, 1, 1, ?)",
  )
  for (let m = 0; m < MESSAGES; m++) {
    // The index doubles as creation time, so ordering by time and ordering by id give the same
    // sequence.
    message.run(`msg_${number(m)}`, session, m, JSON.stringify(user))
    for (let p = 0; p < PARTS; p++) part.run(`prt_${number(m)}_${p}`, `msg_${number(m)}`, session, JSON.stringify(tool))
  }
  db.exec("COMMIT")
  db.close()
}

/**
 * Opens the connection and prepares both statements up front. The returned function can then be
 * timed for running them and parsing alone.
 */
const byHand = (file: string) => {
  const db = new DatabaseSync(file)
  const messages = db.prepare("SELECT id, session_id, data FROM message WHERE session_id = ? ORDER BY time_created, id")
  const parts = db.prepare(
    "SELECT id, message_id, session_id, data FROM part WHERE session_id = ? ORDER BY message_id, id",
  )
  return () => {
    // The parsed value replaces the text in the row, which leaves rows of the same shape as the
    // typed queries select.
    for (const row of [...messages.all(session), ...parts.all(session)]) row.data = JSON.parse(row.data as string)
  }
}

export const bench: Bench = async () => {
  const file = join(mkdtempSync(join(tmpdir(), "read-")), "test.db")
  const measure = Effect.gen(function* () {
    // The layer is built before this body runs, and that has to come first: `fill` creates no
    // tables.
    const { db } = yield* Database.Service
    fill(file)
    const hand = byHand(file)
    const times = { typed: [] as Array<number>, bare: [] as Array<number> }
    const { session_id } = MessageTable
    // Both ways alternate within a round, so a slow spell of the machine tends to touch both
    // series.
    for (let round = 0; round < ROUNDS; round++) {
      const start = performance.now()
      yield* db
        .select({ id: MessageTable.id, session_id, data: MessageTable.data })
        .from(MessageTable)
        .where(eq(session_id, session))
        .orderBy(asc(MessageTable.time_created), asc(MessageTable.id))
      yield* db
        .select({
          id: PartTable.id,
          message_id: PartTable.message_id,
          session_id: PartTable.session_id,
          data: PartTable.data,
        })
        .from(PartTable)
        .where(eq(PartTable.session_id, session))
        .orderBy(asc(PartTable.message_id), asc(PartTable.id))
      // One reading of the clock ends the typed part and begins the bare one.
      const middle = performance.now()
      hand()
      times.typed.push(middle - start)
      times.bare.push(performance.now() - middle)
    }
    // A median keeps a few slow rounds, such as a first one with cold caches, from shifting the
    // result.
    return [median(times.typed), median(times.bare)] as const
  })
  const [typed, bare] = await Effect.runPromise(Effect.provide(measure, Database.layerFromPath(file)))
  const what = `reading ${MESSAGES} messages with ${MESSAGES * PARTS} parts`
  return [{ what, value: typed, baseline: ["bare statements", bare], aim: { times: 2 } }]
}

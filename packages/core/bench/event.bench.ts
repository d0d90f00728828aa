// What it costs to commit one durable event with the row that it projects, against the same rows written by hand.

import { mkdtempSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { SessionID } from "@zodezidez/schema/session-id"
import * as V1 from "@zodezidez/schema/v1/session"
import { Effect, Layer } from "effect"
import * as Database from "../src/database.ts"
import * as EventV2 from "../src/event.ts"
import * as Projector from "../src/session/projector.ts"
import { type Bench, median } from "../src/testing/bench.ts"

const ROUNDS = 20
const EVENTS = 500

const session = SessionID.make("ses_1")
const message = V1.MessageID.make("msg_1")
/**
 * The parts written later refer to this session and message. `prepare` splits the text at
 * semicolons, so no value may contain one, and none follows the last statement, as that would
 * leave an empty one to run.
 */
const rows = `
  INSERT INTO project (id, worktree, sandboxes, time_created, time_updated) VALUES ('p', '/', '[]', 1, 1);
  INSERT INTO session (id, project_id, slug, directory, title, version, time_created, time_updated)
    VALUES ('${session}', 'p', 'slug', '/', '', '', 1, 1);
  INSERT INTO message (id, session_id, time_created, time_updated, data) VALUES ('${message}', '${session}', 1, 1, '{}')`

/**
 * A new ID each time makes every write an insert, with a text of 440 characters, so the conflict
 * clause for parts in `byHand` never has to update a row.
 */
const part = () => ({
  sessionID: session,
  time: Date.now(),
  part: {
    id: V1.PartID.ascending(),
    sessionID: session,
    messageID: message,
    type: "text" as const,
    text: "What the model wrote. ".repeat(20),
    time: { start: 1, end: 2 },
  },
})

/** Opens a new file with the schema and settings that the server uses. */
const prepare = (file: string) =>
  Effect.gen(function* () {
    const { db } = yield* Database.Service
    for (const statement of rows.split(";")) yield* db.run(statement)
  }).pipe(Effect.provide(Database.layerFromPath(file)), Effect.runPromise)

const byHand = (file: string) => {
  const db = new DatabaseSync(file)
  // Both settings belong to a connection and aren't stored in the file, so this connection has to
  // set its own. The negative size counts KiB, about 64 MB.
  db.exec("PRAGMA synchronous = NORMAL; PRAGMA cache_size = -64000")
  const [begin, commit] = [db.prepare("BEGIN IMMEDIATE"), db.prepare("COMMIT")]
  const sequence = db.prepare(
    "INSERT INTO event_sequence (aggregate_id, seq) VALUES (?, ?) ON CONFLICT (aggregate_id) DO UPDATE SET seq = excluded.seq",
  )
  const event = db.prepare("INSERT INTO event (id, aggregate_id, seq, type, data) VALUES (?, ?, ?, ?, ?)")
  const projected = db.prepare(
    `INSERT INTO part (id, message_id, session_id, time_created, time_updated, data) VALUES (?, ?, ?, ?, ?, ?)
      ON CONFLICT (id) DO UPDATE SET data = excluded.data, time_updated = excluded.time_updated`,
  )
  let seq = 0
  return {
    write: () => {
      const data = part()
      // The three IDs have columns of their own in `part`, so they are left out of its JSON. The
      // event keeps the whole.
      const { id, sessionID, messageID, ...rest } = data.part
      // One transaction holds all three writes, so each event pays for a single commit.
      begin.run()
      projected.run(id, messageID, sessionID, data.time, Date.now(), JSON.stringify(rest))
      sequence.run(session, seq)
      // The number goes up only here, so that the sequence row and the event carry the same one,
      // starting at 0.
      event.run(EventV2.ID.create(), session, seq++, "message.part.updated.1", JSON.stringify(data))
      commit.run()
    },
    close: () => db.close(),
  }
}

export const bench: Bench = async () => {
  const folder = mkdtempSync(join(tmpdir(), "event-"))
  // Each side has its own file, so both grow by the same number of events and neither waits for
  // the other's lock.
  const [served, bare] = [join(folder, "served.db"), join(folder, "bare.db")]
  await prepare(served)
  await prepare(bare)
  const hand = byHand(bare)
  const times = { served: [] as Array<number>, bare: [] as Array<number> }

  const measure = Effect.gen(function* () {
    const { publish } = yield* EventV2.Service
    for (let round = 0; round < ROUNDS; round++) {
      const start = performance.now()
      for (let n = 0; n < EVENTS; n++) yield* publish(V1.Event.PartUpdated, part())
      const middle = performance.now()
      for (let n = 0; n < EVENTS; n++) hand.write()
      // Milliseconds for a round become microseconds for an event: 100 ms over 500 events is 200
      // µs.
      times.served.push(((middle - start) / EVENTS) * 1000)
      times.bare.push(((performance.now() - middle) / EVENTS) * 1000)
    }
  })
  // `provideMerge` keeps a lower layer's services visible, so `measure` gets `EventV2.Service`
  // although the projector is on top, and both work on the one database.
  const services = Projector.layer.pipe(
    Layer.provideMerge(EventV2.layer),
    Layer.provideMerge(Database.layerFromPath(served)),
  )
  await Effect.runPromise(Effect.provide(measure, services))
  hand.close()

  const baseline = ["statements by hand", median(times.bare)] as const
  return [
    { what: "a durable event with its row", value: median(times.served), unit: "µs", baseline, aim: { times: 3 } },
  ]
}

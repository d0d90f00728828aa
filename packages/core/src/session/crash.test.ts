// Kills a server in the middle of its commits and looks at what the next one finds.
import { spawn } from "node:child_process"
import { once } from "node:events"
import { mkdtemp } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { asc } from "drizzle-orm"
import { Effect } from "effect"
import { expect, it, onTestFinished } from "vitest"
import * as Database from "../database.ts"
import { EventSequenceTable, EventTable } from "../event/sql.ts"
import { PartTable, SessionTable } from "./sql.ts"

/**
 * The rounds share one database file, so each new server starts from what the killed one left
 * behind.
 */
const ROUNDS = 5

// Several tasks write the same few parts of three sessions again and again, each time with a higher cost.
const server = `
  import { Effect, Layer } from "effect"
  import * as V1 from "@zodezidez/schema/v1/session"
  import * as Database from "./database.ts"
  import * as EventV2 from "./event.ts"
  import * as Projector from "./session/projector.ts"

  const write = (session) =>
    Effect.gen(function* () {
      const { publish } = yield* EventV2.Service
      const message = session.replace("ses", "msg")
      const info = { id: session, slug: "slug", projectID: "p", directory: "/", title: "", version: "", time: { created: 1, updated: 1 } }
      const user = { id: message, sessionID: session, role: "user", time: { created: 1 }, agent: "build", model: { providerID: "p", modelID: "m" } }
      const { db } = yield* Database.Service
      if ((yield* EventV2.latestSequence(db, session)) < 0) yield* publish(V1.Event.Created, { sessionID: session, info })
      yield* publish(V1.Event.MessageUpdated, { sessionID: session, info: user })
      for (let n = 0; ; n++) {
        const id = session.replace("ses", "prt") + "_" + (n % 4)
        const tokens = { input: n, output: 1, reasoning: 1, cache: { read: 1, write: 1 } }
        const part = { id, sessionID: session, messageID: message, type: "step-finish", reason: "stop", cost: n, tokens }
        yield* publish(V1.Event.PartUpdated, { sessionID: session, time: n, part })
        if (n === 20) process.stdout.write("writing")
        yield* Effect.yieldNow
      }
    })
  const services = Projector.layer.pipe(Layer.provideMerge(EventV2.layer), Layer.provideMerge(Database.layerFromPath(process.env.FILE)))
  const sessions = ["ses_1", "ses_2", "ses_3"]
  await Effect.runPromise(Effect.provide(Effect.forEach(sessions, write, { concurrency: 3 }), services))
`

/**
 * Events come sorted by seq within each session, because the test compares their numbers as a list
 * and lets later events overwrite earlier ones.
 */
const look = Effect.gen(function* () {
  const { db } = yield* Database.Service
  return {
    sequences: yield* db.select().from(EventSequenceTable),
    events: yield* db.select().from(EventTable).orderBy(asc(EventTable.aggregate_id), asc(EventTable.seq)),
    parts: yield* db.select().from(PartTable),
    sessions: yield* db.select().from(SessionTable),
  }
})

it("a killed server leaves every history whole and every row as its last event says", async () => {
  const file = join(await mkdtemp(join(tmpdir(), "crash-")), "test.db")
  const open = <A, E>(effect: Effect.Effect<A, E, Database.Service>) =>
    Effect.runPromise(Effect.provide(effect, Database.layerFromPath(file)))
  // The sessions that the server creates carry the project ID "p", so its row is put in place
  // first.
  await open(
    Effect.flatMap(Database.Service, ({ db }) =>
      db.run("INSERT INTO project (id, worktree, sandboxes, time_created, time_updated) VALUES ('p', '/', '[]', 1, 1)"),
    ),
  )

  let total = 0
  for (let round = 0; round < ROUNDS; round++) {
    // Code given with -e resolves relative imports from the working directory, which is therefore
    // the src folder. Stdout is piped for the "writing" signal, and errors show up in the test's
    // own output.
    const child = spawn(process.execPath, ["--input-type=module", "-e", server], {
      cwd: join(import.meta.dirname, ".."),
      env: { ...process.env, FILE: file },
      stdio: ["ignore", "pipe", "inherit"],
    })
    // Left behind by a failure, it would keep the whole run from ending.
    onTestFinished(() => void child.kill("SIGKILL"))
    // Listens before any waiting, so an early exit is not missed. A server that fails on its own
    // then ends the race below instead of hanging the test.
    const ended = once(child, "exit")
    await Promise.race([once(child.stdout, "data"), ended])
    // "writing" appears once a session has published 21 parts in this round. The random pause lets
    // the kill land at a different point of the work each time.
    await new Promise((resolve) => setTimeout(resolve, Math.random() * 100))
    child.kill("SIGKILL")
    // A null code with the signal shows that the server was still running when it was killed, and
    // had not crashed or finished by itself.
    expect(await ended).toEqual([null, "SIGKILL"])

    const { sequences, events, parts, sessions } = await open(look)
    // Every round must add events, or the checks below would only look at the previous round's
    // data again.
    expect(events.length).toBeGreaterThan(total)
    total = events.length
    expect(sequences.map(({ aggregate_id }) => aggregate_id)).toEqual(["ses_1", "ses_2", "ses_3"])
    const last = new Map<string, unknown>()
    for (const { aggregate_id, seq } of sequences) {
      const history = events.filter((event) => event.aggregate_id === aggregate_id)
      // Numbers start at 0 and have no gaps: a stored seq of 3 demands exactly 0, 1, 2, 3. A
      // counter ahead of its events, or behind them, fails here.
      expect(history.map((event) => event.seq)).toEqual([...Array(seq + 1).keys()])
      for (const { data } of history) {
        const part = data.part as { id: string } | undefined
        // A later event replaces an earlier one of the same part. Part IDs contain the session's
        // number, so one map serves all three sessions.
        if (part) last.set(part.id, part)
      }
    }
    // Puts the ID columns back into the data, which gives a row the same shape as the part in its
    // event.
    const rows = parts.map(({ id, message_id, session_id, data }) => [
      id,
      { ...data, id, messageID: message_id, sessionID: session_id },
    ])
    expect(Object.fromEntries(rows)).toEqual(Object.fromEntries(last))
    for (const { id, cost, tokens_input } of sessions) {
      const costs = parts.map(({ session_id, data }) =>
        session_id === id && data.type === "step-finish" ? data.cost : 0,
      )
      // A session's cost is the sum of its parts as they are now, not of all events. After n = 5
      // the four parts cost 4, 5, 2 and 3, so 14. Input tokens equal the cost in each part, hence
      // one sum for both.
      const sum = costs.reduce((a, b) => a + b, 0)
      expect([cost, tokens_input]).toEqual([sum, sum])
    }
  }
}, 180_000)

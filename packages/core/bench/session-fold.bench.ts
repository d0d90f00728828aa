// What it costs to commit one event of a step with 20 tool calls together with its folded message, against the same
// statements by hand.

import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { AbsolutePath } from "@zodezidez/schema/base"
import * as Model from "@zodezidez/schema/model"
import { Step, Tool } from "@zodezidez/schema/session-event"
import * as SessionMessage from "@zodezidez/schema/session-message"
import { DateTime, Effect, Schema } from "effect"
import * as Database from "../src/database.ts"
import * as LayerNode from "../src/effect/layer-node.ts"
import * as Event from "../src/event.ts"
import * as Project from "../src/project.ts"
import * as Create from "../src/session/create.ts"
import * as Projector from "../src/session/projector.ts"
import * as SessionStore from "../src/session/store.ts"
import { type Bench, median } from "../src/testing/bench.ts"

const [CALLS, ROUNDS, EVENTS] = [20, 20, 200]
const output = { structured: {}, content: [{ type: "text", text: "What the tool found. ".repeat(50) }] } as const

/**
 * Prepares the statements once and returns just the write, so that preparing is not timed.
 */
const byHand = (db: DatabaseSync, id: string, event: object) => {
  db.exec("PRAGMA synchronous = NORMAL; PRAGMA cache_size = -64000")
  const [begin, commit] = [db.prepare("BEGIN IMMEDIATE"), db.prepare("COMMIT")]
  // Without a WHERE this counts on the table holding one row. The number comes from the table and
  // not from a counter here, since the other side publishes to the same file between these rounds.
  const advance = db.prepare("UPDATE event_sequence SET seq = seq + 1 RETURNING aggregate_id, seq")
  const read = db.prepare("SELECT data FROM session_message WHERE id = ?")
  const write = db.prepare("UPDATE session_message SET data = ?, time_updated = ? WHERE id = ?")
  const append = db.prepare("INSERT INTO event (id, aggregate_id, seq, type, data) VALUES (?, ?, ?, ?, ?)")
  return () => {
    begin.run()
    const { aggregate_id, seq } = advance.get()!
    const message = JSON.parse(read.get(id)!.data as string)
    // The last content item has to be call 20, the one that `event` names. Its output is replaced
    // with an equal one, so the message keeps its size however often this runs. The whole message
    // is parsed and written each time, with 1,050 characters of text for each call's output.
    Object.assign(message.content.at(-1).state, output)
    write.run(JSON.stringify(message), Date.now(), id)
    append.run(Event.ID.create(), aggregate_id!, seq!, "session.next.tool.progress.1", JSON.stringify(event))
    commit.run()
  }
}

const measure = Effect.fnUntraced(function* (directory: string, file: string) {
  const events = yield* Event.Service
  const session = yield* (yield* Create.make)({ location: { directory: AbsolutePath.make(directory) } })
  // All events share one message ID, so that they belong to one step and its message gathers all
  // 20 calls.
  const step = { sessionID: session.id, assistantMessageID: SessionMessage.ID.create(), timestamp: yield* DateTime.now }
  const model = Schema.decodeSync(Model.Ref)({ id: "m", providerID: "p" })
  yield* events.publish(Step.Started, { ...step, agent: "build", model })
  for (let n = 1; n <= CALLS; n++) {
    const call = { ...step, callID: `call_${n}` }
    yield* events.publish(Tool.Input.Started, { ...call, name: "read" })
    yield* events.publish(Tool.Called, {
      ...call,
      tool: "read",
      input: { path: "a.ts" },
      provider: { executed: false },
    })
    yield* events.publish(Tool.Progress, { ...call, ...output })
  }

  const event = { ...step, callID: `call_${CALLS}`, ...output }
  // This second connection opens once the message is there to be read, and the scope closes it
  // even when a round fails.
  const db = yield* Effect.acquireRelease(
    Effect.sync(() => new DatabaseSync(file)),
    (db) => Effect.sync(() => db.close()),
  )
  // An effect is a description that runs anew each time it is yielded, so one value serves all
  // repetitions.
  const sides: ReadonlyArray<Effect.Effect<unknown>> = [
    events.publish(Tool.Progress, event),
    Effect.sync(byHand(db, step.assistantMessageID, event)),
  ]
  const times: [Array<number>, Array<number>] = [[], []]
  // Even rounds publish and odd ones write by hand: 40 rounds give each side 20, or 4,000 events.
  for (let round = 0; round < ROUNDS * 2; round++) {
    const start = performance.now()
    for (let n = 0; n < EVENTS; n++) yield* sides[round % 2]!
    // A round of 50 ms for 200 events is 250 µs for each.
    times[round % 2]!.push(((performance.now() - start) * 1000) / EVENTS)
  }
  const what = `an event of a step with ${CALLS} tool calls`
  const baseline = ["statements by hand", median(times[1])] as const
  return { what, value: median(times[0]), unit: "µs", baseline, aim: { times: 3 } }
}, Effect.scoped)

export const bench: Bench = async () => {
  const directory = mkdtempSync(join(tmpdir(), "session-fold-"))
  const file = join(directory, "bench.db")
  const nodes = LayerNode.group([Database.node, Event.node, Project.node, SessionStore.node, Projector.node])
  // The pair puts a database at `file` in place of the usual one, so that `measure` can open the
  // same file for `byHand`.
  const services = LayerNode.compile(nodes, [[Database.node, Database.layerFromPath(file)]])
  const figure = Effect.runPromise(Effect.provide(measure(directory, file), services))
  // The folder goes on success and failure alike, but not before the effect has settled and its
  // scope has closed the connection.
  return [await figure.finally(() => rmSync(directory, { recursive: true }))]
}

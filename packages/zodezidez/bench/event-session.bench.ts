// Second-generation sessions against the first generation's, in one server: from a prompt to its request in a long session,
// and from a piece of an answer at the provider to its frame on the event stream.

import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { setTimeout as sleep } from "node:timers/promises"
import { type Bench, type Figure, median } from "@zodezidez/core/testing/bench"
import { openSession, projectFor } from "../src/testing/event-session.ts"
import { folder } from "../src/testing/folder.ts"
import * as ModelServer from "../src/testing/model-server.ts"
import { startServer } from "../src/testing/server-process.ts"

const MESSAGES = 1000
const ROUNDS = 30
const CHUNKS = 200
const words = "What was said here. ".repeat(20)

/** Repeats the one turn that each generation has stored, as earlier turns. */
const lengthen = (file: string) => {
  const db = new DatabaseSync(file, { timeout: 5000 })
  const turns = `WITH RECURSIVE turn(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM turn WHERE n < ${MESSAGES / 2 - 1})`
  const earlier = (id: string) => `substr(${id}, 1, 4) || '-' || printf('%04d', 9999 - n) || substr(${id}, 5)`
  const times = "time_created - n * 100000, time_updated"
  const message = `json_replace(data, '$.parentID', ${earlier("data ->> 'parentID'")}, '$.time.created', time_created - n * 100000)`
  db.exec(`
    ${turns} INSERT INTO session_message (id, session_id, type, seq, time_created, time_updated, data)
      SELECT ${earlier("id")}, session_id, type, seq - n * 100, ${times}, data FROM session_message, turn;
    ${turns} INSERT INTO message (id, session_id, time_created, time_updated, data)
      SELECT ${earlier("id")}, session_id, ${times}, ${message} FROM message, turn;
    ${turns} INSERT INTO part (id, message_id, session_id, time_created, time_updated, data)
      SELECT ${earlier("id")}, ${earlier("message_id")}, session_id, ${times}, data FROM part, turn`)
  db.close()
}

const against = (what: string, [first, second]: ReadonlyArray<number>): Figure => ({
  what: `/api session, ${what}`,
  value: second!,
  baseline: ["first generation", first!],
  aim: { times: 1 },
})

/** Every second prompt collects garbage, so the median would be either one that does or one that doesn't. */
const mean = (values: ReadonlyArray<number>) => values.reduce((sum, value) => sum + value, 0) / values.length

export const bench: Bench = async () => {
  let [arrival, length] = [0, 0]
  const model = await ModelServer.start({
    intercept: ({ body }, response) => {
      ;[arrival, length] = [performance.now(), body.messages.length]
      const steps: Array<ModelServer.Step> = [{ text: words }]
      for (let n = 0; body.messages.at(-1).content === "Stream" && n < CHUNKS; n++) {
        // Read when the piece is sent.
        const stamp = Object.defineProperty({ text: "" }, "text", { get: () => `<${performance.now()}>` })
        steps.push({ pause: 5 }, stamp)
      }
      void ModelServer.stream(response, "m", steps, { prompt_tokens: 1, completion_tokens: 1 })
      return true
    },
  })
  const file = join(folder(), "bench.db")
  const server = await startServer({ ZODEZIDEZ_DB: file })
  try {
    const directory = projectFor(model, { limit: { context: 1_000_000, output: 8000 } })
    let { id } = await server.call(directory, "/session", { title: "Named" })
    let session = await openSession(server, directory)
    const sides = [
      (text: string) => server.say(directory, id, text),
      async (text: string) => {
        await session.prompt(text)
        // Asking whether the session is idle would compete with what is measured.
        await sleep(text === "Stream" ? CHUNKS * 7 : 500)
        await session.idle()
      },
    ]

    let delays: Array<number> = []
    const { body } = await server.request(`/event?directory=${encodeURIComponent(directory)}`)
    const measure = (text: string) => {
      const now = performance.now()
      for (const [, sent] of text.matchAll(/"delta":"<([\d.]+)>/g)) delays.push(now - Number(sent))
    }
    // The stream breaks off when the server stops.
    body!
      .pipeThrough(new TextDecoderStream())
      .pipeTo(new WritableStream({ write: measure }))
      .catch(() => {})
    const chunks: Array<Array<number>> = [[], []]
    for (const side of [0, 1, 0, 1, 0, 1]) {
      delays = chunks[side]!
      await sides[side]!("Stream")
    }

    // The long sessions are new ones, so that all their turns are alike.
    await server.client(directory)("DELETE", `/session/${id}`)
    await server.client(directory)("DELETE", `/session/${session.id}`)
    id = (await server.call(directory, "/session", { title: "Named" })).id
    session = await openSession(server, directory)
    for (const say of sides) await say(words)
    lengthen(file)
    const waits: Array<Array<number>> = [[], []]
    for (let round = 0; round <= ROUNDS; round++) {
      // Each goes first in turn, or the same one would collect the garbage of both.
      for (const side of round % 2 === 0 ? [0, 1] : [1, 0]) {
        // What the last turn has changed is still being summed up.
        await sleep(200)
        const start = performance.now()
        await sides[side]!("And now?")
        if (length < MESSAGES) throw new Error(`The request held only ${length} messages`)
        if (round > 0) waits[side]!.push(arrival - start)
      }
    }
    return [
      against("provider chunk to event frame", chunks.map(median)),
      against(`prompt to request, ${MESSAGES} messages`, waits.map(mean)),
    ]
  } finally {
    await Promise.all([server.stop(), model.close()])
  }
}

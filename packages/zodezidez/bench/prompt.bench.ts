// How long users wait for this server: from a prompt to the request at the provider in a long session, and from a piece of
// an answer at the provider's socket to the event that shows it, while ten sessions are at work.

import { execFileSync } from "node:child_process"
import { once } from "node:events"
import { join } from "node:path"
import { Worker } from "node:worker_threads"
import { type Bench, median, percentile } from "@zodezidez/core/testing/bench"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Effect } from "effect"
import { GlobalBus } from "../src/bus/global.ts"
import * as SessionPrompt from "../src/session/prompt.ts"
import * as Session from "../src/session/session.ts"
import { chat } from "../src/testing/chat.ts"
import { folder } from "../src/testing/folder.ts"
import { fillSession, LONG_SESSION } from "../src/testing/long-session.ts"

const model = { providerID: "local", modelID: "m" } as V1.User["model"]

const PROMPTS = 20
const SESSIONS = 10
const CHUNKS = 200

// A provider in a thread of its own. It tells when requests come, and writes into each piece of its answers when that
// left. Titles and all models but "m" get an empty answer.
const provider = `
  import { createServer } from "node:http"
  import { parentPort } from "node:worker_threads"
  import { setTimeout as sleep } from "node:timers/promises"
  import { text } from "node:stream/consumers"
  const server = createServer(async (request, response) => {
    const arrival = process.hrtime.bigint()
    const body = await text(request)
    const isTitle = body.includes("Generate a title")
    if (!isTitle) parentPort.postMessage(arrival)
    const count = !isTitle && body.includes("Stream") ? ${CHUNKS} : 0
    response.writeHead(200, { "content-type": "text/event-stream" })
    const write = (delta, finish_reason = null) =>
      response.write("data: " + JSON.stringify({ id: "c", object: "chat.completion.chunk", created: 0, model: "m", choices: [{ index: 0, delta, finish_reason }] }) + "\\n\\n")
    for (let n = 0; n < count; n++) {
      write({ role: "assistant", content: process.hrtime.bigint() + " " })
      await sleep(10)
    }
    write({ role: "assistant", content: "." })
    write({}, "stop")
    response.end("data: [DONE]\\n\\n")
  }).listen(0, "127.0.0.1", () => parentPort.postMessage("http://127.0.0.1:" + server.address().port + "/v1"))
`

const milliseconds = (from: bigint, to: bigint) => Number(to - from) / 1e6

export const bench: Bench = async () => {
  const worker = new Worker(new URL(`data:text/javascript,${encodeURIComponent(provider)}`))
  const [url] = (await once(worker, "message")) as [string]
  const directory = folder({ "a.ts": "" })
  execFileSync("git", ["init", "--quiet", directory])

  const measure = chat({ url }, { directory, database: join(folder(), "bench.db"), snapshots: "real" }, ({ id, say }) =>
    Effect.gen(function* () {
      yield* fillSession(id, model)
      const waits: Array<number> = []
      for (let n = 0; n <= PROMPTS; n++) {
        // What the last turn has changed is still being summed up.
        yield* Effect.sleep("500 millis")
        const arrival = once(worker, "message")
        const start = process.hrtime.bigint()
        yield* say("And now?")
        const [end] = yield* Effect.promise(() => arrival)
        // The first prompt starts the project's services.
        if (n > 0) waits.push(milliseconds(start, end))
      }

      const delays: Array<number> = []
      const listen = ({ payload }: any) => {
        const sent = payload.type === "message.part.delta" && /^\d+ $/.exec(payload.properties.delta)
        if (sent) delays.push(milliseconds(BigInt(sent[0].trim()), process.hrtime.bigint()))
      }
      GlobalBus.on("event", listen)
      const { create } = yield* Session.Service
      const { prompt } = yield* SessionPrompt.Service
      const stream = Effect.gen(function* () {
        const { id: sessionID } = yield* create()
        yield* prompt({ sessionID, parts: [{ type: "text", text: "Stream" }] })
      })
      yield* Effect.all(
        Array.from({ length: SESSIONS }, () => stream),
        { concurrency: "unbounded" },
      )
      GlobalBus.off("event", listen)
      return { waits, delays }
    }),
  )
  const { waits, delays } = await Effect.runPromise(measure)
  await worker.terminate()
  return [
    { what: `prompt to request, ${LONG_SESSION} messages`, value: median(waits), aim: { most: 50 } },
    { what: `chunk to event, ${SESSIONS} sessions`, value: median(delays), aim: { most: 3 } },
    { what: `chunk to event, ${SESSIONS} sessions, 95 %`, value: percentile(delays, 0.95) },
  ]
}

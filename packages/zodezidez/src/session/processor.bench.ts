// How long a piece of text is on its way from the provider's socket to those who follow the session, while several
// sessions stream at once. The provider runs in a thread of its own and sends the time at which it writes.
import { once } from "node:events"
import { createServer, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { setTimeout as sleep } from "node:timers/promises"
import { isMainThread, parentPort, Worker } from "node:worker_threads"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { Effect, Layer, Logger } from "effect"
import { type Frame, GlobalBus } from "../bus/global.ts"
import * as Provider from "../provider/provider.ts"
import * as Snapshot from "../snapshot/index.ts"
import * as SessionProcessor from "./processor.ts"
import * as Session from "./session.ts"
import { assistantMessage, userMessage, withDatabase } from "./testing.ts"
import { scripted } from "./testing-model.ts"

/**
 * Ten sessions of 300 chunks give 3,000 samples when each chunk arrives as a delta of its own.
 */
const SESSIONS = 10
const CHUNKS = 300
/** Milliseconds between two chunks of one answer. */
const PACE = 10

/**
 * The content of each chunk is the clock in nanoseconds at the moment of writing, which the
 * listener in the other thread subtracts from its own reading of the same monotonic clock.
 */
const stream = async (response: ServerResponse) => {
  const write = (choice: object) =>
    response.write(
      `data: ${JSON.stringify({ id: "c", created: 0, model: "m", choices: [{ index: 0, ...choice }] })}\n\n`,
    )
  response.writeHead(200, { "content-type": "text/event-stream" })
  for (let chunk = 0; chunk < CHUNKS; chunk++) {
    await sleep(PACE)
    write({ delta: { role: "assistant", content: String(process.hrtime.bigint()) } })
  }
  write({ delta: {}, finish_reason: "stop" })
  response.end("data: [DONE]\n\n")
}

// The worker loads this same module, and only there does a server start. Port 0 lets the system
// choose, so the port is known and sent only after "listening".
if (!isMainThread) {
  const server = createServer((_, response) => void stream(response)).listen(0, "127.0.0.1")
  await once(server, "listening")
  parentPort?.postMessage((server.address() as AddressInfo).port)
}

const answer = Effect.gen(function* () {
  const sessions = yield* Session.Service
  const processors = yield* SessionProcessor.Service
  const model = yield* Provider.Service.use((providers) => providers.getModel("local", "m"))
  const { id: sessionID } = yield* sessions.create()
  const user = yield* sessions.updateMessage(userMessage(sessionID))
  const message = yield* sessions.updateMessage(assistantMessage(user))
  const processor = yield* processors.create({ assistantMessage: message, sessionID, model })
  const agent = { name: "build", mode: "primary" as const, permission: [], options: {} }
  const messages = [{ role: "user" as const, content: "Hello" }]
  yield* processor.process({ user, sessionID, model, agent, system: [], messages, tools: {} })
})

export const bench = async () => {
  const worker = new Worker(import.meta.filename)
  const [port] = (await once(worker, "message")) as [number]
  const times: Array<number> = []
  // Counts on one whole chunk per delta: two joined timestamps would still parse, as one huge
  // number, and spoil the sample.
  const listener = ({ payload }: Frame) => {
    const { type, properties } = payload as { type: string; properties: { delta: string } }
    if (type === "message.part.delta") times.push(Number(process.hrtime.bigint() - BigInt(properties.delta)) / 1e6)
  }
  GlobalBus.on("event", listener)
  // Snapshots are replaced by a stub that returns nothing, so their cost stays out of the measured
  // time.
  const services = withDatabase(LayerNode.group([SessionProcessor.node, Session.node, Provider.node]), [
    ...scripted({ url: `http://127.0.0.1:${port}/v1` }),
    [Snapshot.node, Layer.mock(Snapshot.Service, { track: () => Effect.undefined })],
  ])
  // The services are provided around all the copies rather than within each, so the sessions share
  // one processor service and one database, as concurrent sessions would. Without loggers no log
  // output slows them down.
  await Effect.replicateEffect(answer, SESSIONS, { concurrency: "unbounded" }).pipe(
    Effect.provide(services),
    Effect.provide(Logger.layer([])),
    Effect.runPromise,
  )
  GlobalBus.off("event", listener)
  await worker.terminate()
  // The comparison function is needed because a plain sort would order numbers as text.
  times.sort((a, b) => a - b)
  // Picks by rank: of 3,000 sorted samples the median is at index 1,500 and the 99% mark at 2,970.
  // There must be at least one sample.
  const at = (share: number) => times[Math.floor(times.length * share)]!.toFixed(2)
  return [
    `from the provider's socket to the event, ${SESSIONS} sessions: median ${at(0.5)} ms, 99% within ${at(0.99)} ms`,
  ]
}

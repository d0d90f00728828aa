// How long a piece of an answer is on its way from the provider to the clients of the event stream, while many sessions
// are at work, and how much memory the server needs for it. Server, provider and clients each have their own process or
// thread, as in real life.

import { fork } from "node:child_process"
import { once } from "node:events"
import { get, type IncomingMessage } from "node:http"
import { Worker } from "node:worker_threads"
import { type Bench, median, percentile } from "@zodezidez/core/testing/bench"
import { folder } from "../src/testing/folder.ts"

const SESSIONS = 50
const STREAMS = 10
const CHUNKS = 200
/** Milliseconds between two chunks of one answer: a fast model. */
const PACE = 20

/** Writes into each piece of its answers when that left. */
const provider = `
  import { createServer } from "node:http"
  import { parentPort } from "node:worker_threads"
  import { setTimeout as sleep } from "node:timers/promises"
  createServer(async (request, response) => {
    request.resume()
    response.writeHead(200, { "content-type": "text/event-stream" })
    const write = (delta, finish_reason = null) =>
      response.write("data: " + JSON.stringify({ id: "c", object: "chat.completion.chunk", created: 0, model: "m", choices: [{ index: 0, delta, finish_reason }] }) + "\\n\\n")
    for (let n = 0; n < ${CHUNKS}; n++) {
      await sleep(${PACE})
      write({ role: "assistant", content: "<" + process.hrtime.bigint() + ">" })
    }
    write({}, "stop")
    response.end("data: [DONE]\\n\\n")
  }).listen(0, "127.0.0.1", function () { parentPort.postMessage("http://127.0.0.1:" + this.address().port + "/v1") })
`

/** Tells its address, and on every message the most memory that it has used so far. */
const serve = async () => {
  const { listen } = await import("../src/server/server.ts")
  const { url } = await listen({ hostname: "127.0.0.1", port: 0 })
  process.on("message", () => process.send?.(Math.round(process.resourceUsage().maxRSS / 1024)))
  process.once("disconnect", () => process.exit())
  process.send?.(url.href)
}
if (process.argv[2] === "serve-streams") await serve()

interface Follower {
  /** In milliseconds, one for each piece of text that arrived. */
  readonly delays: Array<number>
  /** When every session has answered. */
  readonly ended: Promise<void>
}

const follow = async (url: URL): Promise<Follower> => {
  const [response] = (await once(get(url), "response")) as [IncomingMessage]
  response.setEncoding("utf8")
  const delays: Array<number> = []
  const read = async () => {
    let rest = ""
    let idle = 0
    for await (const text of response) {
      const now = process.hrtime.bigint()
      const frames = (rest + text).split("\n\n")
      rest = frames.pop()!
      for (const frame of frames) {
        const { type, properties } = JSON.parse(frame.slice("data: ".length))
        if (type === "session.idle") idle++
        if (type !== "message.part.delta") continue
        for (const [, sent] of properties.delta.matchAll(/<(\d+)>/g)) delays.push(Number(now - BigInt(sent)) / 1e6)
      }
      if (idle === SESSIONS) return
    }
    throw new Error("The event stream ended early")
  }
  return { delays, ended: read() }
}

export const bench: Bench = async () => {
  const worker = new Worker(new URL(`data:text/javascript,${encodeURIComponent(provider)}`))
  const [baseURL] = (await once(worker, "message")) as [string]
  const settings = {
    provider: { local: { options: { baseURL, apiKey: "none" }, models: { m: {} } } },
    model: "local/m",
  }
  const directory = folder({ "zodezidez.json": JSON.stringify(settings) })

  const server = fork(import.meta.filename, ["serve-streams"])
  const told = () =>
    new Promise<any>((resolve, reject) => {
      server.once("message", resolve)
      server.once("exit", (code) => reject(new Error(`The server ended with ${code}`)))
    })
  const address: string = await told()
  const memory = () => {
    server.send("memory")
    return told()
  }
  const at = (path: string) => new URL(`${path}?directory=${encodeURIComponent(directory)}`, address)
  const post = async (path: string, body: object) => {
    const headers = { "content-type": "application/json" }
    const response = await fetch(at(path), { method: "POST", headers, body: JSON.stringify(body) })
    if (!response.ok) throw new Error(`${path}: ${response.status} ${await response.text()}`)
    return response.text()
  }

  const followers = await Promise.all(Array.from({ length: STREAMS }, () => follow(at("/event"))))
  const before = await memory()
  const prompt = async (_: unknown, n: number) => {
    const { id } = JSON.parse(await post("/session", { title: `Session ${n}` }))
    await post(`/session/${id}/prompt_async`, { parts: [{ type: "text", text: "Hello" }] })
  }
  await Promise.all(Array.from({ length: SESSIONS }, prompt))
  await Promise.all(followers.map(({ ended }) => ended))
  const peak = await memory()
  server.disconnect()
  await worker.terminate()

  const delays = followers.flatMap((follower) => follower.delays)
  const expected = SESSIONS * STREAMS * CHUNKS
  if (delays.length !== expected) throw new Error(`${delays.length} of ${expected} pieces arrived`)
  const load = `${SESSIONS} sessions into ${STREAMS} event streams`
  return [
    { what: `${load}, provider to client`, value: median(delays) },
    { what: `${load}, provider to client, 95 %`, value: percentile(delays, 0.95) },
    { what: `${load}, peak memory`, value: peak, unit: "MB", baseline: ["before", before] },
  ]
}

// How much later a chunk arrives through the personal gateway than directly, with 50 streams at once. The gateway runs
// in a process of its own, as it does in the app.

import { fork } from "node:child_process"
import { once } from "node:events"
import { mkdtempSync } from "node:fs"
import { createServer, request } from "node:http"
import type { AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { type Bench, median } from "@zodezidez/core/testing/bench"
import { startAccount } from "../app/account.ts"
import { submitSignInForm } from "../testing/endpoint.ts"
import { createTestShell } from "../testing/shell.ts"

/**
 * Measures the delay of streamed chunks twice, once straight from a local endpoint and once
 * through the gateway, and compares the medians. The endpoint and the reader share the parent
 * process, so both read the same `performance.now()` clock, while a forked child runs only the
 * account service with its gateway.
 */
const STREAMS = 50
const CHUNKS = 150
const PAUSE_MS = 20

/** Each chunk carries the time at which it left. */
const startTimedEndpoint = async () => {
  const server = createServer(async ({ url }, response) => {
    if (url === "/models") return void response.end('{"data":[{"id":"m"}]}')
    response.writeHead(200, { "Content-Type": "text/event-stream" })
    // Staggers the streams within one pause, so that they don't all write at the same moment.
    await sleep(Math.random() * PAUSE_MS)
    for (let chunk = 0; chunk < CHUNKS; chunk++) {
      await sleep(PAUSE_MS)
      response.write(`data: {"choices":[{"delta":{"content":"${performance.now()}"}}],"usage":null}\n\n`)
    }
    response.end()
  }).listen(0, "127.0.0.1")
  await once(server, "listening")
  return { server, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
}

const measure = async (base: string, token: string) => {
  const delays: number[] = []
  const stream = async () => {
    const headers = { Authorization: `Bearer ${token}` }
    const [answer] = await once(request(`${base}/chat/completions`, { method: "POST", headers }).end("{}"), "response")
    answer.on("data", (chunk: Buffer) => {
      // The time stamp is the only number in a chunk, and one read may hold several chunks. A
      // stamp of 1200.5 read at 1202 adds a delay of 1.5 ms.
      for (const [sent] of String(chunk).matchAll(/[\d.]+/g)) delays.push(performance.now() - Number(sent))
    })
    await once(answer, "end")
  }
  await Promise.all(Array.from({ length: STREAMS }, stream))
  // 50 streams of 150 chunks must give 7,500 delays, or the median would rest on an incomplete
  // run.
  if (delays.length !== STREAMS * CHUNKS) throw new Error(`Only ${delays.length} chunks came`)
  return median(delays)
}

export const bench: Bench = async () => {
  const { server, url } = await startTimedEndpoint()
  // Forks this same module with the endpoint's address as its argument, which makes
  // `import.meta.main` true there and runs the block at the end.
  const child = fork(import.meta.filename, [url])
  try {
    const [{ gatewayUrl, token }] = await once(child, "message")
    const direct = await measure(url, "")
    const relayed = await measure(`${gatewayUrl}/v1`, token)
    const what = `a chunk through the gateway, ${STREAMS} streams`
    return [{ what, value: relayed, baseline: ["direct", direct], aim: { more: 1 } }]
  } finally {
    child.kill()
    server.close()
  }
}

if (import.meta.main) {
  const shell = createTestShell({ userData: mkdtempSync(join(tmpdir(), "gateway-")) })
  const { account } = await startAccount(shell, {}, () => {})
  await account.startVeltoSignIn()
  // The sign-in has to be started first, as that is what puts the form's address into
  // `openedUrls`.
  await submitSignInForm(shell.seen.openedUrls[0]!, { address: process.argv[2]! })
  process.send?.({ gatewayUrl: account.gatewayUrl, token: await account.getVeltoToken() })
}

/** What the shell adds to the browser: to its start, and to a round trip over a bare WebSocket. */

import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import { type Bench, type Figure, median } from "@zodezidez/core/testing/bench"
import { WebSocketServer } from "ws"
import { builtEnvironment, ensureBuilt } from "../../../scripts/build/index.ts"
import { createPeer } from "../../bridge/peer.ts"
import type { HostCalls, PageCalls } from "../../bridge/shell-wire.ts"
import { evaluate } from "../../main/shell/browser/devtools.ts"
import { APP_ORIGIN } from "../../main/shell/browser/install-app.ts"
import { openApp } from "../../main/shell/browser/open-app.ts"
import { loadMemory } from "../../main/shell/memory.ts"
import { manifestText } from "../../main/shell/page/manifest.ts"
import { serveFile } from "../../main/shell/page/serve-files.ts"
import { hasAppWindow, NO_APP_WINDOW } from "../testing/app.ts"
import { createMachine, type Machine } from "../testing/host.ts"
import { pageWith, REPORT_TIME, startWithHost } from "./timed-start.ts"

/**
 * Two comparisons share one machine and its browser profile. For the start, launches with the host
 * alternate with launches by `openWithoutHost`, which opens the same kind of window on a small
 * server of its own. For the round trip, that server is opened once more with the real bridge
 * script, and `roundTrips` runs in its page over both the bridge and a plain socket. Both trips
 * thus end in the same process and differ only in the bridge's work.
 */
const STARTS = 7
const manifest = manifestText(true)

/** The same browser and profile without the host. Its server echoes bare messages, and requests of the bridge. */
async function openWithoutHost(machine: Machine, bridgeScript: string) {
  const files = { root: pageWith(""), bridgeScript, manifest }
  // Settles at the first request for the page's script, and later requests can't change the time.
  const scriptAsked = Promise.withResolvers<number>()
  const server = createServer((request, response) => {
    if (request.url === "/page.js") scriptAsked.resolve(performance.now())
    void serveFile(request, response, files)
  })
  new WebSocketServer({ server }).on("connection", (socket, { url }) => {
    // The handler gives back the first argument of a request, so a bridge call returns the bytes
    // it sent, as the plain echo does.
    const peer = createPeer<Pick<HostCalls, "request">, PageCalls>({
      send: (bytes) => socket.send(bytes),
      handlers: { request: (_, [value]) => value },
      onNoticeFailed: console.error,
    })
    // A `Buffer` can be a window into a larger block of memory, so the offset and length are
    // needed to pass on just this message.
    socket.on("message", (data: Buffer) =>
      url === "/echo" ? socket.send(data) : peer.receive(new Uint8Array(data.buffer, data.byteOffset, data.length)),
    )
  })
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(server.listen(0, "127.0.0.1"), "listening")
  const setup = {
    program: machine.desktop.env.RADAD_BROWSER,
    profile: join(machine.userData, "session"),
    port: (server.address() as AddressInfo).port,
    signal: new AbortController().signal,
  }
  const memory = loadMemory(machine.userData)
  const started = performance.now()
  const page = await openApp(setup, { url: `${APP_ORIGIN}/index.html`, manifest, unframed: true, memory })
  // Both ends are read from Node's clock, and the end is the moment of the request, however long
  // `openApp` itself takes.
  const time = (await scriptAsked.promise) - started
  return { ...page, time, close: () => page.browser.close().then(() => void server.close()) }
}

/** Runs in the page. */
async function roundTrips(size: number, count: number, rounds: number) {
  // This function reaches the page as text, so it can use only its parameters and the page's
  // globals.
  const socket = new WebSocket("ws://zodezidez.localhost/echo")
  socket.binaryType = "arraybuffer"
  await new Promise((resolve) => socket.addEventListener("open", resolve))
  const bytes = new Uint8Array(size)
  const bare = () =>
    new Promise((resolve) => {
      socket.onmessage = resolve
      socket.send(bytes)
    })
  // Trips run one after another and are averaged: 200 trips in 50 ms make 0.25 ms each, a length
  // that a single reading of the clock would catch poorly.
  const timeOf = async (trip: () => Promise<unknown>) => {
    const started = performance.now()
    for (let done = 0; done < count; done++) await trip()
    return (performance.now() - started) / count
  }
  const times: [number[], number[]] = [[], []]
  for (let round = 0; round < rounds; round++) {
    times[0].push(await timeOf(() => veltoDesktop.saveBrowserScreenshot(bytes)))
    times[1].push(await timeOf(bare))
  }
  return times
}

export const bench: Bench = async () => {
  if (!hasAppWindow) return NO_APP_WINDOW
  const machine = await createMachine()
  const built = await ensureBuilt()
  // Reports only after the bridge has answered a call, so the hosted time includes connecting to
  // the host.
  const page = pageWith(`veltoDesktop.getPlatform().then(() => ${REPORT_TIME})`)
  const env = builtEnvironment({ ...built, page })
  // An empty script stands in for the bridge, so the bare start loads a file in its place but runs
  // nothing.
  const noScript = join(pageWith(""), "page.js")
  // The first start installs.
  await startWithHost(machine, env)
  const [hosted, bare]: [number[], number[]] = [[], []]
  for (let round = 0; round < STARTS; round++) {
    hosted.push(await startWithHost(machine, env))
    const empty = await openWithoutHost(machine, noScript)
    bare.push(empty.time)
    // The next start uses the same profile, so this browser has to be gone first.
    await empty.close()
  }
  const baseline = ["the browser alone", median(bare)] as const
  const figures: Figure[] = [
    { what: "start to the first bridge answer", value: median(hosted), baseline, aim: { more: 300 } },
  ]

  const echo = await openWithoutHost(machine, join(built.host, "bridge.js"))
  // The page may still be loading when it is first reached, and `veltoDesktop` exists only after
  // the bridge script has run.
  await evaluate(echo.session, `document.readyState === "complete" || new Promise((done) => onload = () => done())`)
  // The numbers are bytes, trips in a round, and rounds. In the template below the array turns
  // into `16,200,9`, which reads as the arguments of the call.
  for (const [name, ...work] of [
    ["small", 16, 200, 9],
    ["20 MiB", 20 * 2 ** 20, 1, 7],
  ]) {
    const [bridge, socket] = ((await evaluate(echo.session, `(${roundTrips})(${work})`)) as number[][]).map(median)
    const what = `bridge round trip, ${name}`
    figures.push({ what, value: bridge!, baseline: ["bare WebSocket", socket!], aim: { times: 1.5 } })
  }
  await echo.close()
  machine.remove()
  return figures
}

/*
 * Runs a real page server on a loopback port over a temporary folder and checks it from outside,
 * with `fetch` and a WebSocket client. The tests share that one server, and `onSocket` collects
 * the follow-up ticket of each admitted connection for later use.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterAll, beforeAll, expect, test } from "vitest"
import { WebSocket } from "ws"
import { type PageServer, startPageServer } from "./page-server.ts"

const OWN = "isolated-app://own"
const nextTickets: string[] = []
let server: PageServer

// `beside.js` lies next to the page's root, not in it: it serves as the bridge script and as the
// file that no path may reach.
beforeAll(async () => {
  const folder = mkdtempSync(join(tmpdir(), "page-"))
  const root = join(folder, "page")
  mkdirSync(join(root, "assets"), { recursive: true })
  writeFileSync(join(root, "index.html"), `<head><script type="module" src="a.js"></script></head>`)
  writeFileSync(join(root, "sound.mp3"), "0123456789")
  writeFileSync(join(folder, "beside.js"), "")
  server = await startPageServer({
    files: { root, bridgeScript: join(folder, "beside.js"), manifest: "{}" },
    ready: Promise.resolve(),
    isTrusted: (origin) => origin === OWN,
    onSocket: ({ nextTicket }) => nextTickets.push(nextTicket),
  })
})
// Also ends the admitted sockets, which the tests leave open.
afterAll(() => server.close())

const get = (path: string, headers = {}) => fetch(`http://127.0.0.1:${server.port}${path}`, { headers })

/**
 * The ticket travels as the WebSocket subprotocol. A refused upgrade has its connection destroyed,
 * which the client reports as an error.
 */
const isAdmitted = (origin: string | undefined, ticket: string) =>
  new Promise<boolean>((resolve) => {
    const socket = new WebSocket(`ws://127.0.0.1:${server.port}/bridge`, ticket, origin ? { origin } : {})
    socket.on("open", () => resolve(true)).on("error", () => resolve(false))
  })

// The order matters: the origin is checked before the ticket is taken, so the three refusals leave
// it usable for the first success.
test("the socket needs both the origin and a ticket, and a ticket works once", async () => {
  const ticket = server.ticketed("").replace("#ticket=", "")
  for (const origin of [undefined, "null", "http://127.0.0.1"]) expect(await isAdmitted(origin, ticket)).toBe(false)
  expect(await isAdmitted(OWN, "guessed")).toBe(false)
  expect(await isAdmitted(OWN, ticket)).toBe(true)
  expect(await isAdmitted(OWN, ticket)).toBe(false)
  expect(await isAdmitted(OWN, nextTickets[0]!)).toBe(true)
})

test("the page gets the bridge script first, and refuses to be framed", async () => {
  const response = await get("/index.html")
  expect(await response.text()).toMatch(/^<head><script src="\/bridge.js"><\/script><script type="module"/)
  expect(response.headers.get("content-security-policy")).toBe("frame-ancestors 'none'")
})

// The slash is encoded because `fetch` would resolve a plain `/../` before sending it.
test.each(["/", "/assets", "/missing.js", "/..%2Fbeside.js"])("%s is not found", async (path) => {
  const response = await get(path)
  expect([response.status, await response.text()]).toEqual([404, "Not found"])
})

// The file has ten bytes, numbered 0 to 9. `-3` asks for the last three, so it starts at 10 - 3 =
// 7; `20-` starts past the end and gets the whole file with status 200.
test.each([
  ["2-4", "234", "bytes 2-4/10"],
  ["8-", "89", "bytes 8-9/10"],
  ["-3", "789", "bytes 7-9/10"],
  ["20-", "0123456789", null],
])("the range %s is %s", async (range, text, named) => {
  const response = await get("/sound.mp3", { range: `bytes=${range}` })
  expect([response.status, await response.text(), response.headers.get("content-range")]).toEqual([
    named ? 206 : 200,
    text,
    named,
  ])
})

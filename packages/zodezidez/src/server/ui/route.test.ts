/*
 * Checks the web UI's route from both ends. Most cases send requests through a running server,
 * which passes them on to an outside origin that records what it receives. The policy and the
 * serving of a build's own files are called directly, with hand-made pages and tables. The cases
 * share the server and the origin, so the origin's answers and records are reset before each one.
 */
import { createHash } from "node:crypto"
import { join } from "node:path"
import * as NodeFileSystem from "@effect/platform-node/NodeFileSystem"
import { Effect, FileSystem } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import { afterAll, beforeEach, expect, it, vi } from "vitest"
import { folder } from "../../testing/folder.ts"
import { startService } from "../../testing/outside-service.ts"
import { serve } from "../../testing/server.ts"
import { serveEmbeddedUIEffect, type Table } from "./embedded.ts"
import { cspForHtml, DEFAULT_POLICY } from "./policy.ts"

vi.stubEnv("ZODEZIDEZ_SERVER_PASSWORD", "secret")
const { request, url } = await serve()
const origin = await startService()
afterAll(origin.close)
// The first case unsets the address, so it is put back here. The route reads it on each request,
// which is why a change needs no new server.
beforeEach(() => {
  origin.reset()
  vi.stubEnv("ZODEZIDEZ_WEB_UI_URL", origin.url)
})

const token = btoa("zodezidez:secret")
const headers = { authorization: `Basic ${token}` }
/**
 * The theme script comes second, in upper case, in single quotes and with letters outside ASCII.
 * The hash below therefore holds only if the right tag is found and its text is hashed as UTF-8.
 */
const page = `<script>other()</script><SCRIPT id='qz-theme-preload-script'>тема()</SCRIPT>`
const hash = createHash("sha256").update("тема()").digest("base64")
/**
 * Written out instead of taken from `cspForHtml`, so that a changed directive shows up here.
 */
const pagePolicy = `default-src 'self'; script-src 'self' 'wasm-unsafe-eval' 'sha256-${hash}'; style-src 'self' 'unsafe-inline'; img-src 'self' data: https: blob:; font-src 'self' data:; media-src 'self' data:; connect-src * data: blob:`

const seen = async (answer: Response) => [
  answer.status,
  answer.headers.get("content-security-policy"),
  await answer.text(),
]
const notFound = [404, null, '{"error":"Not Found"}']

it("knows no other path without a UI, and asks for the password first", async () => {
  vi.stubEnv("ZODEZIDEZ_WEB_UI_URL", undefined)
  for (const path of ["/", "/no/such"]) expect(await seen(await request(path, { headers }))).toEqual(notFound)
  expect((await request("/no/such")).status).toBe(401)
  expect(await seen(await request("/site.webmanifest"))).toEqual(notFound)
})

it("answers with the hosted page, whose origin never sees the password", async () => {
  origin.on("/chat", () => new Response(page, { headers: { "content-type": "text/html" } }))
  // The token travels in four places: three headers and the query. `x-kept` shows that other
  // headers still get through.
  const revealing = { ...headers, cookie: `a=${token}`, referer: `${url}?auth_token=${token}`, "x-kept": "1" }
  expect(await seen(await request(`/chat?auth_token=${token}`, { headers: revealing }))).toEqual([
    200,
    pagePolicy,
    page,
  ])
  expect(origin.requests).toMatchObject([{ headers: { host: new URL(origin.url).host, "x-kept": "1" } }])
  expect(JSON.stringify(origin.requests)).not.toContain(token)
})

it("passes bodies and statuses on, and stays with its origin", async () => {
  origin.on("/form", ({ body }) => Response.json(body, { status: 418 }))
  const posted = await request("/form", { method: "POST", headers, body: '{"a":1}' })
  expect(posted.headers.get("content-type")).toBe("application/json")
  expect(await seen(posted)).toEqual([418, DEFAULT_POLICY, '{"a":1}'])
  origin.on("/cached", () => new Response(null, { status: 304 }))
  expect((await request("/cached", { headers })).status).toBe(304)
  await fetch(`${url}/127.0.0.1:1/elsewhere`, { headers })
  expect(origin.requests).toHaveLength(3)
})

it.each([
  `<script id="qz-theme-preload-script" src ="a.js">x</script>`,
  `<script id ="qz-theme-preload-script">x</script>`,
  `<script data-id="qz-theme-preload-script">x</script>`,
])("admits no inline script for %s", (html) => expect(cspForHtml(html)).toBe(DEFAULT_POLICY))

it("serves a build's own files, and its index page for other paths", async () => {
  const root = folder({ "index.html": page, "a.css": "a{}" })
  const table = Object.fromEntries(["index.html", "a.css", "gone.js"].map((name) => [name, join(root, name)]))
  const ask = (path: string, files: Table = table) =>
    Effect.flatMap(FileSystem.FileSystem, (fs) => serveEmbeddedUIEffect(path, fs, files))
      .pipe(Effect.provide(NodeFileSystem.layer), Effect.runPromise)
      .then((answer) => seen(HttpServerResponse.toWeb(answer)))
  // `constructor` exists on every plain object but is no key of the table's own, and `../a.css` is
  // looked up as it stands, not resolved. Both fall back to the index page.
  for (const path of ["/", "/constructor", "/../a.css"]) expect(await ask(path)).toEqual([200, pagePolicy, page])
  expect(await ask("/a.css")).toEqual([200, null, "a{}"])
  // `gone.js` is in the table but not on disk, and the empty table lacks even an index page.
  expect([await ask("/gone.js"), await ask("/", {})]).toEqual([notFound, notFound])
})

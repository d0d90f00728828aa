/*
 * Runs real shells behind the terminal routes and talks to them over WebSockets. `project` makes a
 * folder with a client and a way to start scripts in it, `connect` gathers what a terminal sends,
 * and `upgrade` opens a bare socket that can stop reading. Scripts wait at `read`, which keeps a
 * terminal alive until a test sends a newline, so tests can line up their clients before more
 * output comes. The tests follow a terminal's life, the replay for late clients, a client that
 * lags behind, and tickets, which need a second server with a password.
 */
import { randomBytes } from "node:crypto"
import { existsSync } from "node:fs"
import { get } from "node:http"
import type { Socket } from "node:net"
import { join } from "node:path"
import { eventually } from "@zodezidez/core/testing/eventually"
import { afterEach, describe, expect, it, vi } from "vitest"
import { folder } from "../../testing/folder.ts"
import { serve } from "../../testing/server.ts"
import * as Server from "../server.ts"

const { client, follow, url } = await serve()
// A test that sets the server's password would otherwise change the tests after it.
afterEach(() => vi.unstubAllEnvs())

const project = (files = {}) => {
  const directory = folder(files)
  const call = client(directory)
  const create = async (script: string, input = {}): Promise<any> =>
    (await call("POST", "/pty", { command: "/bin/sh", args: ["-c", script], ...input })).body
  return { directory, call, create }
}

/** A client that keeps what it hears. `ended` has the close code, or 1006 when it was not let in. */
const connect = (
  id: string,
  query: Record<string, string> | string,
  headers: Record<string, string> = {},
  server = url,
) => {
  // A string is used as it stands, so one that begins with its own question mark reaches the
  // server as `connect??ticket=...`.
  const search = typeof query === "string" ? query : new URLSearchParams(query)
  const target = new URL(`/pty/${id}/connect?${search}`, server)
  // The standard type of the constructor knows no headers, hence the cast.
  const socket = new WebSocket(target, { headers } as any)
  // With the default, a Blob, the bytes could not be read synchronously in the handler below.
  socket.binaryType = "arraybuffer"
  const frames: Array<string> = []
  let cursor: number | undefined
  socket.onmessage = ({ data }) => {
    // Text frames are output. Binary frames carry one leading byte and then JSON with the cursor,
    // so decoding starts at index 1.
    if (typeof data === "string") frames.push(data)
    else cursor = JSON.parse(Buffer.from(data).toString("utf8", 1)).cursor
  }
  // Made at once, so that a close is kept even when the test asks for it much later.
  const ended = new Promise<readonly [number, string]>((resolve) => {
    socket.onclose = ({ code, reason }) => resolve([code, reason])
  })
  const text = () => frames.join("")
  // The cursor frame tells that the client is attached. Sending input before it could let output
  // pass that the client was meant to see.
  const ready = () => eventually(() => expect(cursor).toBeDefined())
  return { socket, frames, text, ended, ready, cursor: () => cursor }
}

/** The bare connection of a client, which can leave off reading. */
const upgrade = (path: string) =>
  new Promise<Socket>((resolve) => {
    // The handshake of a WebSocket asks for a random key of 16 bytes in base64.
    const key = randomBytes(16).toString("base64")
    const headers = { connection: "upgrade", upgrade: "websocket", "sec-websocket-version": "13" }
    get(new URL(path, url), { headers: { ...headers, "sec-websocket-key": key } }).on("upgrade", (_, socket) =>
      resolve(socket),
    )
  })

describe("terminals", () => {
  it("run in the project, with the variables that plugins add, until they end", async () => {
    // The plugin sets `A` and `CWD` and leaves `B` alone, which shows below who wins over whom.
    const { directory, call, create } = project({
      ".zodezidez/plugin/env.ts": `export const env = () => ({
        "shell.env": ({ cwd }, output) => { Object.assign(output.env, { A: "plugin", CWD: cwd }) } })`,
    })
    const { frames } = await follow(`/event?directory=${directory}`)
    // `A` is sent as "own" but arrives as "plugin", so plugins have the last word; `B` stays as
    // sent.
    const info = await create('echo "$A $B $CWD"; read x', { env: { A: "own", B: "kept" }, title: "Build" })
    expect(info).toMatchObject({ title: "Build", cwd: directory, status: "running" })
    await eventually(() => expect(frames.map(({ type }) => type)).toContain("pty.created"))

    const client = connect(info.id, { directory })
    await eventually(() => expect(client.text()).toContain(`plugin kept ${directory}`))
    expect(await call("GET", "/pty")).toMatchObject({ status: 200, body: [info] })
    const size = { rows: 11, cols: 99 }
    // The size is accepted but is no part of the answer, which differs from the first one in its
    // title only.
    expect((await call("PUT", `/pty/${info.id}`, { title: "Tests", size })).body).toEqual({ ...info, title: "Tests" })
    // The newline satisfies `read`, the script ends, and the client sees a normal close.
    client.socket.send("\n")
    expect(await client.ended).toEqual([1000, ""])

    // An ended terminal is forgotten, so reading and removing it both answer 404.
    const message = `PTY session not found: ${info.id}`
    const missing = { status: 404, body: { _tag: "PtyNotFoundError", ptyID: info.id, message } }
    expect(await call("GET", `/pty/${info.id}`)).toMatchObject(missing)
    expect(await call("DELETE", `/pty/${info.id}`)).toMatchObject(missing)
    expect((await call("GET", "/pty")).body).toEqual([])
  })

  it("give a client that comes back what it missed", async () => {
    const { directory, create } = project()
    // `printf` pads "end" to a width of 70,000, which gives 69,997 spaces and then the word.
    const { id } = await create("printf %70000s end; read x; printf more; read y")
    // A cursor that is not a number does not turn the client away; it still gets all the output.
    const first = connect(id, { directory, cursor: "abc" })
    await first.ready()
    await eventually(() => expect(first.text()).toHaveLength(70_000))

    const second = connect(id, { directory })
    // Output from position 69,997 on is just "end". A cursor of -1 skips what has been and hears
    // only what comes.
    const [late, live] = [connect(id, { directory, cursor: "69997" }), connect(id, { directory, cursor: "-1" })]
    await Promise.all([second, late, live].map((client) => client.ready()))
    // The replay is cut into frames: 65,536 and 4,464 characters make the 70,000.
    expect(second.frames.map((frame) => frame.length)).toEqual([65_536, 4464])
    expect([late.text(), late.cursor(), live.text(), live.cursor()]).toEqual(["end", 70_000, "", 70_000])
    // Input may come as bytes too. The terminal echoes the newline as "\r\n", and then "more"
    // follows.
    late.socket.send(new TextEncoder().encode("\n"))
    // This byte alone is not valid UTF-8. It must neither end the connection nor show up in the
    // output.
    late.socket.send(Uint8Array.of(0x80))
    await eventually(() => expect(live.text()).toBe("\r\nmore"))
    expect(late.text()).toBe("end\r\nmore")
  })

  it("end with the project's instance", async () => {
    const { directory, call, create } = project()
    const { id } = await create("read x")
    const client = connect(id, { directory })
    await client.ready()
    await call("POST", "/instance/dispose")
    expect(await client.ended).toEqual([1000, ""])
    expect((await call("GET", "/pty")).body).toEqual([])
  })

  it("lose a client that does not read, and no other", { timeout: 300_000 }, async () => {
    const { directory, create } = project()
    // Turns 80 million zero bytes into as many letters, far more than a client that has stopped
    // reading takes in.
    const { id } = await create("read x; head -c 80000000 /dev/zero | tr '\\0' x; printf end; read y")
    const idle = await upgrade(`/pty/${id}/connect?directory=${directory}`)
    // From here on the socket takes nothing, so output for it piles up on the sending side.
    idle.pause()
    const busy = connect(id, { directory })
    await busy.ready()
    // However long a busy machine takes for so much.
    const complete = new Promise<void>((resolve) => {
      busy.socket.addEventListener("message", ({ data }) => String(data).endsWith("end") && resolve())
    })
    busy.socket.send("\n")
    // Also goes on when the busy client is cut off, so that the length check below fails instead
    // of the test hanging.
    await Promise.race([complete, busy.ended])
    // The echoed newline is 2 characters and "end" is 3, which makes 80,000,005 in all.
    expect(busy.text()).toHaveLength("\r\n".length + 80_000_000 + "end".length)

    let received = 0
    idle.on("data", (data) => {
      received += data.length
    })
    idle.resume()
    // A connection that is cut may report an error first. Without a listener that error would be
    // thrown and fail the test.
    await new Promise((resolve) => idle.on("error", () => {}).on("close", resolve))
    // Reading again yields only what was on its way before the cut, less than the whole output.
    expect(received).toBeLessThan(80_000_000)
  })
})

describe("a connection to a terminal", () => {
  it("may be opened with a ticket in place of the password, once", async () => {
    // Set before the second server starts, so that this one asks for a password.
    vi.stubEnv("ZODEZIDEZ_SERVER_PASSWORD", "secret")
    const server = await Server.listen({ hostname: "127.0.0.1", port: 0 })
    const { directory } = project()
    // Sends each request with the password. Only the WebSockets further down go without it.
    const call = async (path: string, headers = {}, body?: unknown) => {
      const Authorization = `Basic ${btoa("zodezidez:secret")}`
      const response = await fetch(new URL(`${path}?directory=${directory}`, server.url), {
        method: "POST",
        headers: { Authorization, "content-type": "application/json", ...headers },
        body: JSON.stringify(body),
      })
      return { status: response.status, body: (await response.json()) as any }
    }
    const { id } = (await call("/pty", {}, {})).body
    const refused = { _tag: "PtyForbiddenError", message: "Invalid PTY connect token request" }
    // The password alone is not enough for a ticket; the request needs the extra header as well.
    expect(await call(`/pty/${id}/connect-token`)).toEqual({ status: 403, body: refused })
    const { ticket, expires_in } = (await call(`/pty/${id}/connect-token`, { "x-zodezidez-ticket": "1" })).body
    expect(expires_in).toBe(60)

    const open = (query: Record<string, string>, headers = {}) =>
      connect(id, { directory, ...query }, headers, server.url)
    // Turned away are a client with nothing to show, an invented ticket, the same behind a doubled
    // question mark, and a real ticket from a foreign origin.
    for (const client of [
      open({}),
      open({ ticket: "made-up" }),
      connect(id, `?ticket=made-up&directory=${directory}`, {}, server.url),
      open({ ticket }, { Origin: "https://evil.example" }),
    ]) {
      expect((await client.ended)[0]).toBe(1006)
    }
    // The ticket still works, so the refusal for the origin has not used it up. The next attempt
    // with it fails, because this one has.
    const client = open({ ticket })
    await client.ready()
    expect((await open({ ticket }).ended)[0]).toBe(1006)

    // Stopping the server closes open terminals with a code and a reason, so clients can tell it
    // from a script that ended.
    await server.stop(true)
    expect(await client.ended).toEqual([1001, "server closing"])
  })

  it("boots nothing for a ticket that nobody has issued", async () => {
    const { directory } = project({
      ".zodezidez/plugin/boot.ts": `import { writeFileSync } from "node:fs"
        export const boot = ({ directory }) => { writeFileSync(directory + "/booted", "") }`,
    })
    // Booting the project would load the plugin, which writes a file. That the file is missing
    // shows that the ticket was refused before any instance was started.
    expect((await connect("pty_1", { directory, ticket: "made-up" }).ended)[0]).toBe(1006)
    expect(existsSync(join(directory, "booted"))).toBe(false)
  })
})

/*
 * Runs the MCP service against real child processes and HTTP servers. `project` makes a project
 * from server entries, and its `run` executes effects there; connections last from one `run` to
 * the next, so a test can change something in one and look at it in another. What happens outside
 * the awaited effect, such as a process ending or a notification arriving, is polled for with
 * `waitFor`.
 */
import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { it } from "@effect/vitest"
import type { CallToolResult } from "@modelcontextprotocol/sdk/types.js"
import { waitFor } from "@zodezidez/core/testing/eventually"
import { isRunning } from "@zodezidez/core/testing/is-running"
import { Effect, Fiber, Logger } from "effect"
import { expect, vi } from "vitest"
import { project, published, server, stdioServer } from "../testing/mcp/project.ts"
import { legacyServer, remoteServer, sessionServer, silentServer } from "../testing/mcp/remote-server.ts"
import * as MCP from "./index.ts"

const { add, clients, connect, disconnect, getPrompt, instructions, prompts, readResource, resources, status, tools } =
  MCP.use

/** The answer of a tool of the test's server. */
const call = Effect.fnUntraced(function* (key: string) {
  // The key is the name that models use; the server itself knows the tool by `def.name`.
  const { def, client } = (yield* tools())[key]!
  const { content } = (yield* Effect.promise(() => client.callTool({ name: def.name }))) as CallToolResult
  return JSON.parse((content[0] as { text: string }).text)
})

/**
 * Processes end some time after the call that ends them, so this polls until none of them runs.
 */
const gone = (pids: ReadonlyArray<number>) => waitFor(() => expect(pids.filter(isRunning)).toEqual([]))

/**
 * Never speaks the protocol, so connecting can only time out, and ignores SIGTERM, so a polite
 * request does not end it.
 */
const silent = (timeout: number) => ({
  type: "local" as const,
  command: [process.execPath, "-e", "process.on('SIGTERM', () => {}); setInterval(() => {}, 1000)"],
  timeout,
})

it.live("offers what a local server has", () =>
  Effect.gen(function* () {
    // `untyped` has no `type` to connect by, and the status below leaves it out, while `off` is
    // listed as disabled.
    const entries = { "my.server": stdioServer, off: { ...stdioServer, enabled: false }, untyped: { enabled: true } }
    const { run, directory } = project(entries)
    yield* run(
      Effect.gen(function* () {
        expect(yield* status()).toEqual({ "my.server": { status: "connected" }, off: { status: "disabled" } })
        const keys = Object.keys(yield* tools())
        expect(keys).toContain("my_server_start_children")
        expect(yield* instructions()).toEqual([{ name: "my.server", instructions: "Be kind.", tools: keys }])
        // The project directory is the one root that `createClient` gives to servers.
        expect(yield* call("my_server_roots")).toEqual({ roots: [{ uri: pathToFileURL(directory).href }] })

        expect(yield* prompts()).toEqual({ "my_server:say_hello": { name: "say hello", client: "my.server" } })
        expect(yield* getPrompt("my.server", "say hello")).toMatchObject({ messages: [{ role: "user" }] })
        // Resource keys keep the server's dot, unlike tool and prompt keys, since they are escaped
        // and not made plain.
        expect(Object.keys(yield* resources())).toEqual(["my.server:notes://all"])
        expect(yield* resources("off")).toEqual({})
        expect(yield* readResource("my.server", "notes://all")).toMatchObject({ contents: [{ text: "a note" }] })
        // An unknown resource and, below, a server that is off both give undefined instead of
        // failing.
        expect(yield* readResource("my.server", "notes://none")).toBeUndefined()
        expect(yield* getPrompt("off", "say hello")).toBeUndefined()

        expect(yield* call("my_server_grow")).toBe("ok")
        const changed = ["mcp.tools.changed", { server: "my.server" }]
        // The server's notice comes on its own, not with the answer to the call, so it may be
        // later than that.
        yield* waitFor(() => expect(published).toContainEqual(changed))
        expect(yield* tools()).toHaveProperty("my_server_grown")
        // Every plain object inherits `constructor`, so a lookup that doesn't ask for own
        // properties would take it for a configured server.
        expect(yield* Effect.flip(connect("constructor"))).toMatchObject({ _tag: "MCP.NotFoundError" })
      }),
    )
  }).pipe(Effect.provide(server())),
)

it.live("keeps servers apart whose names look alike to a model", () =>
  Effect.gen(function* () {
    // Both names have four letters that become underscores, so `roots` would be `_____roots` for
    // each. The first server keeps that key; the second gets four digits of its name's hash, which
    // makes `_____e34f_roots`.
    const { run } = project({ прод: stdioServer, тест: stdioServer })
    yield* run(
      Effect.gen(function* () {
        const offered = yield* tools()
        expect(offered._____roots).toMatchObject({
          client: (yield* clients()).прод,
          def: { description: "прод: roots" },
        })
        expect(offered._____e34f_roots).toMatchObject({ client: (yield* clients()).тест })
        // The instructions must name the tools by the same marked keys, or a model would be told
        // of tools that it can't call.
        expect((yield* instructions()).flatMap((server) => server.tools).sort()).toEqual(Object.keys(offered).sort())
      }),
    )
  }).pipe(Effect.provide(server())),
)

it.live("keeps this server's secrets from local servers, and gives them their own", () =>
  Effect.gen(function* () {
    // Set before the server starts, because a process gets its environment when it is spawned.
    vi.stubEnv("ZODEZIDEZ_SERVER_PASSWORD", "secret")
    vi.stubEnv("ZODEZIDEZ_API_KEY", "secret")
    const environment = { ZODEZIDEZ_API_KEY: "given" }
    const { run } = project({ a: { ...stdioServer, environment } })
    const variables = yield* run(call("a_environment"))
    // The entry's own value wins over the one of this process, and ordinary variables such as
    // `HOME` still get through.
    expect(variables).toMatchObject({ ZODEZIDEZ_API_KEY: "given", HOME: process.env.HOME })
    expect(variables).not.toHaveProperty("ZODEZIDEZ_SERVER_PASSWORD")
    vi.unstubAllEnvs()
  }).pipe(Effect.provide(server())),
)

it.live("survives a server that is killed in the middle of a call", () =>
  Effect.gen(function* () {
    const { run } = project({ a: stdioServer, b: stdioServer })
    yield* run(
      Effect.gen(function* () {
        const { server: pid, children } = yield* call("a_start_children")
        // The call has to be under way when the server dies, so it runs in a fiber of its own, and
        // the sleep gives it time to reach the server.
        const hanging = yield* Effect.forkChild(Effect.exit(call("a_hang")), { startImmediately: true })
        yield* Effect.sleep(50)
        // SIGKILL can't be caught, so the server has no chance to clean up or to answer.
        process.kill(pid, "SIGKILL")
        // The pending call ends with the connection instead of waiting for its time-out.
        expect(String(yield* Fiber.join(hanging))).toContain("Connection closed")
        expect(yield* status()).toEqual({
          a: { status: "failed", error: "Connection closed" },
          b: { status: "connected" },
        })
        expect(published).toContainEqual(["mcp.tools.changed", { server: "a" }])
        expect(yield* call("b_grow")).toBe("ok")
        // Only the first child is expected to go by itself. The test ends the second, and
        // `process.kill` throws if that one is already gone.
        yield* gone([children[0]])
        process.kill(children[1])

        // A failed server is not given up for good: connecting again starts a new process, which
        // answers.
        yield* connect("a")
        expect(yield* call("a_grow")).toBe("ok")
      }),
    )
  }).pipe(Effect.provide(server())),
)

it.live("ends a local server with all that it started", () =>
  Effect.gen(function* () {
    const { run, dispose } = project({ a: stdioServer })
    // An effect and not a result: each `yield* pids` below asks the server that runs at that
    // moment for new children.
    const pids = run(Effect.map(call("a_start_children"), ({ server, children }) => [server, ...children]))
    const first = yield* pids
    yield* run(disconnect("a"))
    expect(yield* run(status())).toEqual({ a: { status: "disabled" } })
    yield* gone(first)

    yield* run(connect("a"))
    const second = yield* pids
    // The new entry takes the place of a running server. Its program can't be started, yet the old
    // processes have to end all the same.
    yield* run(add("a", { type: "local", command: ["no-such-program"] }))
    expect(yield* run(status())).toEqual({ a: { status: "failed", error: "spawn no-such-program ENOENT" } })
    yield* gone(second)

    yield* run(add("a", stdioServer))
    const third = yield* pids
    // The third way to end a server, after disconnecting and replacing it: the project itself
    // goes.
    yield* dispose
    yield* gone(third)
  }).pipe(Effect.provide(server())),
)

it.live("reaches remote servers over both transports, and says why it can't", () =>
  Effect.gen(function* () {
    const [modern, legacy] = [yield* remoteServer, yield* legacyServer]
    const remote = (url: string) => ({ type: "remote" as const, url, headers: { "X-Key": "k" } })
    // `connectRemote` tries streamable HTTP first and server-sent events second. `odd` fails
    // before either, as its address can't be parsed; `gone` fails at both and keeps the message of
    // the last, hence "SSE error".
    const { run } = project({
      modern: remote(modern.url.href),
      legacy: remote(legacy.url.href),
      odd: remote("no address"),
      gone: remote("http://127.0.0.1:1/"),
    })
    expect(yield* run(status())).toEqual({
      modern: { status: "connected" },
      legacy: { status: "connected" },
      odd: { status: "failed", error: 'Invalid MCP URL for "odd"' },
      gone: { status: "failed", error: expect.stringContaining("SSE error") },
    })
    expect(Object.keys(yield* run(tools()))).toEqual(["modern_greet", "legacy_greet"])
    const keys = [...modern.requests, ...legacy.requests].map(({ headers }) => headers["x-key"])
    // A request without the header would add undefined to the set, so this holds for every request
    // of both servers.
    expect(new Set(keys)).toEqual(new Set(["k"]))
  }).pipe(Effect.scoped, Effect.provide(server())),
)

it.live("goes on with remote servers that were restarted, and says so when one is gone", () =>
  Effect.gen(function* () {
    const [modern, legacy] = [yield* sessionServer, yield* legacyServer]
    const remote = ({ url }: { readonly url: URL }) => ({ type: "remote" as const, url: url.href })
    const { run } = project({ modern: remote(modern), legacy: remote(legacy) })
    const connected = { modern: { status: "connected" }, legacy: { status: "connected" } }
    // A step that is under way holds the tools as they were.
    const held = yield* run(tools())
    const greet = (key: string) => {
      // Takes the client from the tools listed at the start, so the calls below show that an old
      // reference still works after a reconnection.
      const { def, client } = held[key]!
      return Effect.promise(() => client.callTool({ name: def.name }))
    }
    // Two calls go to `modern` at once, so both may find its session lost at the same time. The
    // effect runs anew each time it is yielded.
    const greetAll = Effect.all([greet("modern_greet"), greet("modern_greet"), greet("legacy_greet")], {
      concurrency: "unbounded",
    })
    const hello = { content: [{ type: "text", text: "hello" }] }

    // After the break, the first round begins with tool calls and the second with a status query,
    // so either has to cope with it.
    for (const first of [greetAll, run(status())]) {
      modern.restart()
      // Fetched before the stream is cut, to have the client whose transport is watched below.
      const { legacy: client } = yield* run(clients())
      legacy.cutOff()
      // A call that is under way when the stream breaks may have been heard, and is not repeated.
      yield* waitFor(() => expect(client!.transport).toBeUndefined())
      yield* first
      expect(yield* greetAll).toEqual([hello, hello, hello])
      expect(yield* run(status())).toEqual(connected)
    }

    // Now nothing listens at the address, so reconnecting is refused, and the other server must
    // stay connected.
    modern.close()
    expect(yield* run(status())).toEqual({
      ...connected,
      modern: { status: "failed", error: expect.stringContaining("ECONNREFUSED") },
    })
    yield* modern.reopen
    // Asking for the status is enough to bring the server back; nobody calls `connect`.
    expect(yield* run(status())).toEqual(connected)
  }).pipe(Effect.scoped, Effect.provide(server())),
)

it.live("waits for a silent server as long as its time-out, and no other project does", () =>
  Effect.gen(function* () {
    const { url } = yield* silentServer
    const local = project({ silent: silent(400), good: stdioServer })
    const remote = project({ silent: { type: "remote", url: url.href, timeout: 400 } })
    // Ten minutes, far longer than the test may take, so this project is still waiting when the
    // others are done.
    const patient = project({ silent: { type: "remote", url: url.href, timeout: 600_000 } })
    const waiting = yield* Effect.forkChild(patient.run(status()), { startImmediately: true })
    const [inLocal, inRemote] = yield* Effect.all([local.run(status()), remote.run(status())], { concurrency: 2 })
    const failed = { silent: { status: "failed", error: "Operation timed out after 400ms" } }
    // The good server's connection is reported beside the failure: one server's time-out doesn't
    // spoil the others of its project.
    expect(inLocal).toEqual({ ...failed, good: { status: "connected" } })
    expect(inRemote).toEqual(failed)
    // A fiber that still runs has no exit to poll. The two projects therefore finished without
    // waiting for this one.
    expect(waiting.pollUnsafe()).toBeUndefined()
    yield* local.dispose
  }).pipe(Effect.scoped, Effect.provide(server())),
)

it.live("takes servers that only come late", () =>
  Effect.gen(function* () {
    const remote = yield* remoteServer
    remote.close()
    // The shell takes `sh` as its own name and the rest as `"$@"`; `exec` then puts the server in
    // the shell's place, with the same process and pipes. It answers after a second at the
    // earliest, so an attempt cut off at 400 ms can't succeed.
    const command = ["/bin/sh", "-c", 'sleep 1; exec "$@"', "sh", ...stdioServer.command]
    const { run, dispose } = project({
      local: { type: "local", command, timeout: 400 },
      remote: { type: "remote", url: remote.url.href },
    })
    // Neither server is ready yet: one still sleeps and the other's port is closed.
    expect(yield* run(tools())).toEqual({})
    yield* remote.reopen
    const keys = Effect.delay(Effect.map(run(tools()), Object.keys), 100)
    const isThere = (found: ReadonlyArray<string>) =>
      ["local_roots", "remote_greet"].every((key) => found.includes(key))
    // Asks again every 100 ms or so, up to 200 times more, and stops as soon as both tools are
    // there.
    expect(yield* Effect.repeat(keys, { times: 200, until: isThere })).toSatisfy(isThere)
    expect(yield* run(status())).toEqual({ local: { status: "connected" }, remote: { status: "connected" } })
    yield* dispose
  }).pipe(Effect.scoped, Effect.provide(server())),
)

it.live("logs the last words of a server that does not come up", () =>
  Effect.gen(function* () {
    // The doubled backslash leaves `\n` for the child's own source, which turns it into a line
    // break.
    const script = "process.stderr.write('a\\nno key'); process.exit(1)"
    const { run } = project({ a: { type: "local", command: [process.execPath, "-e", script] } })
    const logged: Array<unknown> = []
    // Collects messages in an array, so that the comparison below also shows that nothing else was
    // logged.
    const logger = Logger.layer([Logger.make(({ message }) => void logged.push(message))])
    expect(yield* run(status()).pipe(Effect.provide(logger))).toMatchObject({ a: { status: "failed" } })
    expect(logged).toEqual([["server unavailable", expect.objectContaining({ key: "a", stderr: "a\nno key" })]])
  }).pipe(Effect.provide(server())),
)

it.live("ends a server that is still being connected when its project goes", () =>
  Effect.gen(function* () {
    // Leaves its process id in the working directory, which is the project's, and then never
    // answers, so the connection stays unfinished.
    const script = "require('fs').writeFileSync('pid', String(process.pid)); setInterval(() => {}, 1000)"
    const { run, dispose, directory } = project({ a: { type: "local", command: [process.execPath, "-e", script] } })
    const file = join(directory, "pid")
    const starting = yield* Effect.forkChild(run(status()))
    // The file can exist before its content does, so an empty one counts as not yet written.
    while (!existsSync(file) || !readFileSync(file, "utf8")) yield* Effect.sleep(10)
    yield* dispose
    // Disposal ends the waiting attempt as well: the status comes back as failed long before the
    // default time-out of 30 seconds.
    expect(yield* Fiber.join(starting)).toEqual({ a: { status: "failed", error: expect.stringContaining("closed") } })
    yield* gone([Number(readFileSync(file, "utf8"))])
  }).pipe(Effect.provide(server())),
)

// What the location API does with the environment of its process, across a restart, and at the end.
import { once } from "node:events"
import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs"
import { createServer, type RequestListener } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import { Path } from "@zodezidez/core/global"
import { writeFiles } from "@zodezidez/core/testing/git-repository"
import { expect, it, onTestFinished, vi } from "vitest"
import { folder } from "../testing/folder.ts"
import { startServer } from "../testing/server-process.ts"

// Each test boots a real server process, one test three in a row, which is far more than the
// default limit of vitest leaves time for.
vi.setConfig({ testTimeout: 120_000 })

/**
 * The kill is registered as soon as the server runs, so a failed expectation leaves no process
 * behind. For a test that has stopped its server itself, this is a second stop, which has to do no
 * harm.
 */
const start = async (environment?: NodeJS.ProcessEnv) => {
  const server = await startServer(environment)
  onTestFinished(async () => void (await server.stop("SIGKILL")))
  return server
}

/** Of all servers that this file has started. */
const log = () =>
  readdirSync(Path.log)
    .map((name) => readFileSync(join(Path.log, name), "utf8"))
    .join("")

/**
 * Port 0 lets the system pick a free port, and it can only be read once the server listens. At the
 * end the connections are dropped by force, because an answer that is still held back would keep
 * the server from closing.
 */
const gateway = async (answer: RequestListener) => {
  const server = createServer(answer)
  await once(server.listen(0, "127.0.0.1"), "listening")
  onTestFinished(() => void server.close().closeAllConnections())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

/** A plugin file that leaves a mark beside itself when it is imported. */
const marking = (plugin: string) =>
  `import { writeFileSync } from "node:fs"\nwriteFileSync(import.meta.filename + ".ran", "")\nexport default ${plugin}`

it("answers with skills while the gateway is silent, then lists its models as far as the policies allow", async () => {
  // One promise tells the test that the gateway was asked, the other holds the answer back until
  // the test lets it go.
  const asked = Promise.withResolvers<void>()
  const answer = Promise.withResolvers<void>()
  const address = await gateway(async (_, response) => {
    asked.resolve()
    await answer.promise
    response.end(JSON.stringify({ data: [{ id: "large" }] }))
  })
  const policy = (effect: string) =>
    JSON.stringify({ experimental: { policies: [{ action: "provider.use", effect, resource: "*" }] } })
  const config = folder()
  const server = await start({ ZODEZIDEZ_GATEWAY_URL: address, ZODEZIDEZ_API_KEY: "k", RODEZARUR_OZIRUZ_IDI: config })
  // From here on the server's request hangs at the gateway, so what follows is sure to run while
  // the models are still unknown.
  await asked.promise

  const call = server.client(folder())
  // Not awaited on purpose: this call may stay open until the gateway has answered, while the
  // skills below must come through.
  const models = call("GET", "/api/model")
  expect((await call("POST", "/api/skill/refresh")).body.data).toMatchObject([{ name: "customize-zodezidez" }])
  // Had the skills waited for the feed, they would have come after it was given up.
  expect(log()).not.toContain("no model catalogue")
  // The gateway names nothing but an id, so the context limit of 128,000 in the list is one that
  // the server has filled in.
  answer.resolve()
  expect((await models).body.data).toMatchObject([
    { providerID: "zodezidez", id: "large", limit: { context: 128_000 } },
  ])

  // The project allows what the config folder denies, and its list stays empty: a project can't
  // lift such a denial.
  writeFiles(config, { "zodezidez.json": policy("deny") })
  expect((await server.client(folder({ "zodezidez.json": policy("allow") }))("GET", "/api/model")).body.data).toEqual(
    [],
  )
})

it("signs in through a plugin and is still connected after a restart; a pure server imports no plugin", async () => {
  // The first plugin throws in its setup, which must cost neither the server nor the second
  // plugin. The second one makes its address from the input, so the team "t" gives a path of "/t",
  // and takes no code but "good".
  const directory = folder({
    ".zodezidez/plugin/a-throws.js": marking('{ id: "throws", setup() { throw new Error("No") } }'),
    ".zodezidez/plugin/b-signs-in.js": marking(`{
      id: "signs-in",
      setup: (host) => host.integration.transform(({ method }) => method.update({
        integrationID: "acme",
        method: { id: "web", type: "oauth", label: "Web" },
        authorize: async ({ team }) => ({
          url: "https://example.com/" + team, instructions: "Paste the code", mode: "code",
          callback: async (code) => code === "good" ? { access: "a", refresh: "r", expires: 1 } : Promise.reject(new Error("Wrong")),
        }),
      })),
    }`),
  })
  // Undefined means that no such integration is known, an empty list that it is known but has no
  // credential. The polls and the check on the pure server below depend on that difference.
  const connections = async (server: Awaited<ReturnType<typeof start>>) =>
    (await server.client(directory)("GET", "/api/integration/acme")).body.data?.connections

  const first = await start()
  const call = first.client(directory)
  // Waits until the plugin has registered its integration; an attempt begun earlier could find no
  // method "web".
  await expect.poll(() => connections(first)).toEqual([])
  const begin = async () => {
    const { body } = await call("POST", "/api/integration/acme/connect/oauth", {
      methodID: "web",
      inputs: { team: "t" },
      label: "Mine",
    })
    expect(body.data).toMatchObject({ url: "https://example.com/t", mode: "code" })
    return `/api/integration/attempt/${body.data.attemptID}`
  }
  // Two attempts are open side by side, so that the one spent on a wrong code shows nothing about
  // the other.
  const [refused, attempt] = [await begin(), await begin()]
  expect((await call("POST", `${refused}/complete`, { code: "bad" })).body.kind).toBe("integration_authorization")
  // A missing code is refused without ending the attempt: the same one is completed by the next
  // call.
  expect(await call("POST", `${attempt}/complete`, {})).toMatchObject({
    status: 400,
    body: { kind: "integration_code_required" },
  })
  expect((await call("POST", `${attempt}/complete`, { code: "good" })).status).toBe(204)
  expect((await call("GET", attempt)).body.data.status).toBe("complete")
  expect(log()).toMatch(/skipped plugin.*a-throws\.js/)
  // The first process has ended before the second starts, so the connection found there can only
  // come from what was stored.
  await first.stop()

  const second = await start()
  await expect.poll(() => connections(second)).toMatchObject([{ type: "credential", label: "Mine" }])
  const [{ id }] = await connections(second)
  expect((await second.client(directory)("DELETE", `/api/credential/${id}`)).status).toBe(204)
  expect(await connections(second)).toEqual([])
  await second.stop()

  // The marks tell which plugin files were imported. Removing one that doesn't exist would throw,
  // so the loop also proves that both files had been imported before the pure server starts.
  const marks = ["a-throws", "b-signs-in"].map((name) => join(directory, `.zodezidez/plugin/${name}.js.ran`))
  for (const mark of marks) rmSync(mark)
  const pure = await start({ ZODEZIDEZ_PURE: "1" })
  // Not an empty list but nothing at all, since the plugin that brings "acme" was never loaded.
  expect(await connections(pure)).toBeUndefined()
  // The loader would have been at work while these boot.
  for (let n = 0; n < 5; n++) await pure.client(folder())("GET", "/api/model")
  // Both marks were removed above, so one that exists now would have been left by the pure server.
  expect(marks.filter(existsSync)).toEqual([])
})

it("with a password, opens terminals for tickets, boots nothing for a made-up one, and ends with a socket open", async () => {
  const server = await start({ ZODEZIDEZ_SERVER_PASSWORD: "secret" })
  // Sent without credentials, to see the refusal as a client gets it: status, challenge and body.
  const refused = await server.request("/api/health")
  expect([refused.status, refused.headers.get("www-authenticate"), await refused.text()]).toEqual([
    401,
    'Basic realm="Secure Area"',
    '{"_tag":"UnauthorizedError","message":"Authentication required"}',
  ])

  // The last parameter is the value of a header that asking for a ticket requires: "1" is
  // accepted, and the "0" passed further down is forbidden.
  const call = async (directory: string, method: string, path: string, body?: object, ticket = "1") => {
    const headers = {
      authorization: `Basic ${btoa("zodezidez:secret")}`,
      "content-type": "application/json",
      "x-zodezidez-ticket": ticket,
    }
    const response = await server.request(`/api/pty${path}?location[directory]=${directory}`, {
      method,
      headers,
      body: body ? JSON.stringify(body) : null,
    })
    return (await response.json()) as any
  }
  const run = async (directory: string, script: string) =>
    (await call(directory, "POST", "", { command: "/bin/sh", args: ["-c", script] })).data.id
  // A WebSocket made this way can't carry the password in a header, so the ticket in its address
  // stands in for it. The wait for the close begins at once, else a close that comes before the
  // test looks for it would be missed.
  const connect = async (directory: string, id: string) => {
    const { ticket } = (await call(directory, "POST", `/${id}/connect-token`)).data
    const path = `/api/pty/${id}/connect?location[directory]=${directory}&ticket=${ticket}`
    const socket = new WebSocket(new URL(path, server.url))
    const received: Array<unknown> = []
    socket.onmessage = ({ data }) => received.push(data)
    return { path, received, closed: once(socket, "close").then(([{ code, reason }]) => [code, reason]) }
  }

  // The instance refuses this document.
  const newer = folder({ "zodezidez.json": JSON.stringify({ providers: {} }) })
  // The script ends at once, but its terminal can still be read with its exit code and still hands
  // out tickets.
  const exited = await run(newer, "exit 3")
  await expect
    .poll(async () => (await call(newer, "GET", `/${exited}`)).data)
    .toMatchObject({ status: "exited", exitCode: 3 })
  const late = await connect(newer, exited)
  expect(await late.closed).toEqual([4404, "session exited"])
  // The ticket in this path was spent on the socket above. The answer is 403, not the 401 of a
  // request without a password, because on this path the ticket is what counts.
  expect((await server.request(late.path)).status).toBe(403)
  expect((await call(newer, "POST", `/${exited}/connect-token`, undefined, "0"))._tag).toBe("ForbiddenError")

  // The plugin would leave its mark if this folder were ever booted; the last line of the test
  // looks for it.
  const foreign = folder({ ".zodezidez/plugin/x.js": marking('{ id: "x", setup() {} }') })
  expect(
    (await server.request(`/api/pty/${exited}/connect?location[directory]=${foreign}&ticket=made-up`)).status,
  ).toBe(403)

  const hook = 'export default async () => ({ "shell.env": async (_, { env }) => { env.WORD = "from a plugin" } })'
  const older = folder({ "hook.js": hook, "zodezidez.json": JSON.stringify({ plugin: ["./hook.js"] }) })
  // After the echo, "cat" waits for input and keeps the terminal running, so its socket is still
  // open when the server is told to stop.
  const open = await connect(older, await run(older, 'echo "$WORD"; cat'))
  await expect.poll(() => open.received.join("")).toContain("from a plugin")
  // The elements are evaluated in order: the process first ends with code 0, then the close that
  // the socket received is read.
  expect([await server.stop("SIGTERM"), await open.closed]).toEqual([0, [1001, "server closing"]])
  // Shows that the log names a folder that was booted; without this, the absence of the other
  // folder below would prove nothing.
  expect(log()).toContain(older)
  expect([log().includes(foreign), existsSync(join(foreign, ".zodezidez/plugin/x.js.ran"))]).toEqual([false, false])
})

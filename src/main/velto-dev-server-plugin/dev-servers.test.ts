import { existsSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import * as ModelServer from "@zodezidez/agent-server/testing/model-server"
import { isRunning } from "@zodezidez/core/testing/is-running"
import { expect, it, onTestFinished, vi } from "vitest"
import { ensureBuilt } from "../../../scripts/build/index.ts"
import { createLocalServer } from "../server/local-server.ts"
import { request } from "../server/request.ts"
import { createProject, runTools } from "../server/testing/agent.ts"
import { testNeeds } from "../server/testing/needs.ts"
import { createDevServers, type LaunchContext } from "./dev-servers.ts"

process.env.npm_config_update_notifier = "false"

/** Gives a project a dev server that notes its process id, runs this code and stays. */
const devScript = (directory: string, code: string) => {
  const pids = join(directory, "pids")
  writeFileSync(join(directory, "package.json"), JSON.stringify({ scripts: { dev: "node dev.cjs" } }))
  // The interval keeps the script alive after its code has run. The id noted is the script's own,
  // not npm's, so the tests see whether the whole process tree ended.
  const note = `require("node:fs").appendFileSync("pids", process.pid + " "); setInterval(() => {}, 1000)`
  writeFileSync(join(directory, "dev.cjs"), `${note}; ${code}`)
  return () => (existsSync(pids) ? readFileSync(pids, "utf8").trim().split(" ").map(Number) : [])
}

const setUp = (code: string, given: Partial<LaunchContext> = {}) => {
  const directory = mkdtempSync(join(tmpdir(), "project-"))
  // Each set-up has its own registry, so the session "s" of one never meets that of another.
  const own = createDevServers().owner()
  onTestFinished(own.releaseAll)
  const context = { sessionID: "s", directory, abort: new AbortController().signal, ask: async () => {}, ...given }
  return { ...own, run: () => own.run(context), pids: devScript(directory, code) }
}

/**
 * The comma after the first address matches the URL pattern too and is cut off afterwards. As more
 * text follows, the address counts at once, without the two seconds of silence.
 */
const announce = `console.error("Loopback: http://127.0.0.1:81/a, http://[::1]:81/a")`

it("reports an address printed in two coloured pieces whole; the server ends with its chat, or with the agent server", async () => {
  const local = createLocalServer(testNeeds((await ensureBuilt(["server"])).server).needs)
  const [server, model] = await Promise.all([local.ensureLocalServer(), ModelServer.start()])
  onTestFinished(local.stopServer)
  onTestFinished(model.close)
  const directory = createProject(model)
  // A script that sees the agent server's password or key exits before it prints. Otherwise the
  // port comes as "51" and, 200 ms later, "73": the second piece cancels the wait that would have
  // reported port 51.
  const pids = devScript(
    directory,
    `if (process.env.ZODEZIDEZ_SERVER_PASSWORD || process.env.ZODEZIDEZ_API_KEY) process.exit(9)
    process.stdout.write("Local: \\x1b[36mhttp://localhost:\\x1b[1m51")
    setTimeout(() => console.log("73\\x1b[22m/\\x1b[39m"), 200)`,
  )
  const chat = () => runTools({ server, model, directory }, [["radad_run_dev_server", {}]])

  const { sessionID, results } = await chat()
  expect(results).toEqual([expect.stringMatching(/^Dev server URL: http:\/\/localhost:5173\/\n\n/)])
  expect(JSON.stringify(model.requests[0]?.body.messages)).toContain("Never start a duplicate dev server.")
  await chat()
  expect(pids().map(isRunning)).toEqual([true, true])

  await request(server, `/session/${sessionID}`, { method: "DELETE", query: { directory } })
  // Deleting the first session ends its server alone; the second chat's runs on until the agent
  // server stops.
  await expect.poll(() => pids().map(isRunning)).toEqual([false, true])
  await local.stopServer()
  await expect.poll(() => pids().map(isRunning)).toEqual([false, false])
}, 120_000)

it("reads an address whole that comes in pieces and ends the output", async () => {
  const { run } = setUp(
    `const pieces = ["at http://localhost\\x1b[1;3", "2m:\\x1b[", "1m51", "73\\x1b[2", "2m/a"]
    setInterval(() => process.stdout.write(pieces.shift() ?? ""), 400)`,
  )
  expect(await run()).toBe("http://localhost:5173/a")
})

it("asks once and starts one process for two calls, which outlives their abort", async () => {
  const [ask, call] = [vi.fn(async () => {}), new AbortController()]
  const { run, pids } = setUp(announce, { ask, abort: call.signal })
  // The second call comes while the first still asks for permission, and joins its launch.
  expect(await Promise.all([run(), run()])).toEqual(["http://127.0.0.1:81/a", "http://127.0.0.1:81/a"])
  call.abort()
  // Once the address is known, the abort signal is no longer listened to, so this call gets the
  // same server.
  await run()
  expect(ask).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ permission: "bash", patterns: ["npm run dev"] }),
  )
  expect(pids().map(isRunning)).toEqual([true])
})

it("starts another after the server has exited by itself", async () => {
  const { run, pids } = setUp(announce)
  await run()
  process.kill(pids()[0]!)
  // Until the exit has been noticed, `run` still answers with the old address, so it is called
  // again until a second process id appears.
  await expect.poll(() => run().then(pids)).toHaveLength(2)
})

it("tells why a server ended before it had an address", async () => {
  // The address printed is no loopback one, so it is passed over and only quoted in the error's
  // output.
  const { run } = setUp(`console.log("no config at http://10.0.0.1/"); process.exit(1)`)
  await expect(run()).rejects.toThrow(/exited before printing a loopback URL \(code 1, signal none\)\.\n\n.*no config/s)
})

it("kills a server that ignores SIGTERM when its start is cancelled", async () => {
  const call = new AbortController()
  // The id is noted a second time once the handler is in place, so two entries mean that SIGTERM
  // is already ignored.
  const { run, pids } = setUp(
    `process.on("SIGTERM", () => {}); require("node:fs").appendFileSync("pids", process.pid + " ")`,
    { abort: call.signal },
  )
  const failure = run().catch((error: Error) => error.message)
  await expect.poll(pids).toHaveLength(2)
  call.abort()
  // The failure arrives only after the launch has stopped its server, which may take the four
  // seconds of grace.
  expect(await failure).toBe("Starting the dev server was cancelled.")
  await expect.poll(() => isRunning(pids()[0])).toBe(false)
})

it("starts nothing when permission is refused, or the session is deleted while it is asked for", async () => {
  const refused = setUp(announce, { ask: () => Promise.reject(new Error("refused")) })
  await expect(refused.run()).rejects.toThrow("refused")
  // The session is released from within its own permission request, when it is owned but has no
  // server yet. The launch finds it gone after the answer and throws before anything is spawned.
  const deleted: ReturnType<typeof setUp> = setUp(announce, { ask: () => deleted.release("s") })
  await expect(deleted.run()).rejects.toThrow("The dev server launch was cancelled because its session was deleted.")
  expect([...refused.pids(), ...deleted.pids()]).toEqual([])
})

/*
 * Takes the local server through start, sudden exit, change of token, stop and failure, with real
 * child processes. `setUp` joins the recorded needs of `testNeeds` to a test shell, whose pages
 * collect the statuses that the server broadcasts. Tests that need a working server run the built
 * bundle, which is made once beforehand. The others run a one-line script from `childThat`, which
 * can exit or stay unhealthy at will.
 */
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import * as ModelServer from "@zodezidez/agent-server/testing/model-server"
import { isRunning } from "@zodezidez/core/testing/is-running"
import { beforeAll, expect, it, onTestFinished, vi } from "vitest"
import { ensureBuilt } from "../../../scripts/build/index.ts"
import { broadcaster } from "../ipc/register.ts"
import { createTestShell, type TestPage } from "../testing/shell.ts"
import { createLocalServer } from "./local-server.ts"
import { request } from "./request.ts"
import { createProject, runTools } from "./testing/agent.ts"
import { testNeeds } from "./testing/needs.ts"

let bundle: string

beforeAll(async () => {
  bundle = (await ensureBuilt(["server"])).server
}, 120_000)

const setUp = (...args: Parameters<typeof testNeeds>) => {
  const { needs, seen } = testNeeds(...args)
  const shell = createTestShell()
  const server = createLocalServer({ ...needs, broadcast: broadcaster(shell) })
  // Registered at once, so that a test that fails halfway leaves no child running.
  onTestFinished(server.stopServer)
  return { ...server, seen, openPage: shell.openPage }
}

/** A server folder whose child does this with each message. */
const childThat = (onMessage: string) => {
  const folder = mkdtempSync(join(tmpdir(), "child-"))
  writeFileSync(join(folder, "sidecar.js"), `process.on("message", (message) => { ${onMessage} })`)
  return folder
}

const statuses = (page: TestPage) => page.pushed<{ status: string }>("agent:event").map(({ status }) => status)

it("starts one child for ten callers, and another after it was killed", async () => {
  const { ensureLocalServer, openPage, seen } = setUp(bundle)
  const pages = Array.from({ length: 10 }, () => openPage())
  // All ten calls are made before the first is awaited, so nine of them meet a start that is under
  // way. Each must get the same handle, not just an equal one.
  const handles = await Promise.all(pages.map(ensureLocalServer))
  const [first, page] = [handles[0]!, pages[0]!]
  expect([seen.children.length, new Set(handles).size]).toEqual([1, 1])
  for (const each of pages) expect(statuses(each)).toEqual(["starting", "ready"])
  expect((await request(first, "/global/health")).status).toBe(200)
  expect((await request({ ...first, password: "another" }, "/global/health")).status).toBe(401)

  // The window has been reloaded, so another page than the one that began the start must learn of it.
  page.destroy()
  const reloaded = openPage()
  seen.children[0]!.kill("SIGKILL")
  // This page opened after the server was ready, so the loss is the only status it has seen.
  await expect.poll(() => statuses(reloaded)).toEqual(["unavailable"])
  expect(seen.subscriptionStops).toBe(1)
  expect(seen.diagnostics).toContainEqual({ event: "sidecar", code: "sidecar-server-exited", level: "error" })

  const second = await ensureLocalServer()
  expect(seen.children).toHaveLength(2)
  // Each start makes its own password, so the old handle can't be used with the new server.
  expect(second.password).not.toBe(first.password)
})

it("keeps a server for its own token and stops it, quietly, for another", async () => {
  const { ensureLocalServer, stopServerWithOtherToken, openPage, seen } = setUp(bundle)
  const page = openPage()
  await ensureLocalServer(page)
  const exits: unknown[] = []
  seen.children[0]!.on("exit", (code) => exits.push(code))
  await stopServerWithOtherToken("token")
  // The running server was started with this very token, so the call leaves it alone.
  expect(exits).toEqual([])
  await stopServerWithOtherToken("another")
  // Code 0 means that the child ended by itself when asked. A killed one would have no exit code.
  expect(exits).toEqual([0])
  // A stop that was asked for is not reported as "unavailable", unlike the kill in the test above.
  expect(statuses(page)).toEqual(["starting", "ready"])
})

it("ends with the agent's commands, also one that ignores the polite signal", async () => {
  const model = await ModelServer.start()
  onTestFinished(model.close)
  const { ensureLocalServer, stopServer } = setUp(bundle)
  const directory = createProject(model)
  const server = await ensureLocalServer()
  // The shell ignores TERM and loops until it is killed outright. Its process id is written under
  // another name and then renamed, so that `pid` is never seen half written.
  const command = "trap '' TERM; echo $$ > new; mv new pid; while :; do sleep 0.1; done"
  // The server goes away during this turn, so its failure is expected. It is caught here, before
  // the stop, to avoid an unhandled rejection.
  const turn = runTools({ server, model, directory }, [["bash", { command, description: "Wait" }]]).catch(() => {})
  const pid = () => (existsSync(join(directory, "pid")) ? Number(readFileSync(join(directory, "pid"), "utf8")) : 0)
  // Stopping any earlier could come before the command has started, and would then prove nothing.
  await expect.poll(pid).toBeGreaterThan(0)
  await stopServer()
  await turn
  expect(isRunning(pid())).toBe(false)
})

it("fails with the child's own message when the server can't start", async () => {
  // An array is valid JSON, so it gets past the parser and fails only as not being an object.
  vi.stubEnv("ZODEZIDEZ_CONFIG_CONTENT", "[]")
  onTestFinished(() => void vi.unstubAllEnvs())
  const { ensureLocalServer, openPage } = setUp(bundle)
  const page = openPage()
  const message = "ZODEZIDEZ_CONFIG_CONTENT must be a JSON object"
  await expect(ensureLocalServer(page)).rejects.toThrow(message)
  expect(page.pushed("agent:event").at(-1)).toEqual({ type: "server", status: "unavailable", message })
})

it("starts without limits when the model list fails, and names the code of a child that exits", async () => {
  // The message is written synchronously before the exit, so the file is complete once the start
  // has failed.
  const folder = childThat(
    `require("node:fs").writeFileSync(__dirname + "/sent", JSON.stringify(message)); process.exit(3)`,
  )
  const { ensureLocalServer } = setUp(folder, { getModelLimits: () => Promise.reject(new Error("offline")) })
  await expect(ensureLocalServer()).rejects.toThrow("Встроенный служебный процесс zodezidez завершился с кодом 3")
  // The failed model list does not stop the start: the command still goes out, with an empty list.
  expect(JSON.parse(readFileSync(join(folder, "sent"), "utf8"))).toMatchObject({ veltoToken: "token", modelLimits: [] })
})

it.each([
  ["obeys", `if (message.type === "stop") process.exit()`],
  ["ignores", ""],
])("cancels a start whose child is never healthy and %s the stop", async (_, onStop) => {
  // The child claims to be ready on port 1, where no health check succeeds, so the start hangs in
  // its wait for health. The variant that ignores the stop lives on until it is killed after the
  // timeout.
  const folder = childThat(`${onStop}; process.send({ type: "ready", port: 1 })`)
  const { ensureLocalServer, stopServer, openPage, seen } = setUp(folder)
  const page = openPage()
  // The start is rejected while `stopServer` is still awaited, so the handler must already be
  // attached.
  const failure = ensureLocalServer(page).catch((error: Error) => error.message)
  // Once the child exists, the stop meets a start that is under way.
  await expect.poll(() => seen.children).toHaveLength(1)
  await stopServer()
  expect(await failure).toBe("Запуск встроенного сервера отменён")
  expect(statuses(page)).toEqual(["starting"])
  // Polled, because after a forced kill the stop completes without waiting for the exit.
  await expect.poll(() => isRunning(seen.children[0]!.pid)).toBe(false)
})

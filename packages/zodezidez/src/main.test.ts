/*
 * Runs `main.ts` as a real child process and judges it from outside, by its output, its exit code
 * and its answers over HTTP. The tests that talk to a server read its address from its first
 * output, since no port is fixed. One stops the server with a signal that it handles, one kills it
 * during an answer and starts another on the same directory, and one passes options with which it
 * can't start.
 */
import { spawn } from "node:child_process"
import { once } from "node:events"
import { join } from "node:path"
import { text } from "node:stream/consumers"
import { eventually } from "@zodezidez/core/testing/eventually"
import { expect, it, onTestFinished } from "vitest"
import { isStep, told } from "./testing/chat.ts"
import { folder } from "./testing/folder.ts"
import * as ModelServer from "./testing/model-server.ts"

const start = (...args: ReadonlyArray<string>) => {
  const child = spawn(process.execPath, [join(import.meta.dirname, "main.ts"), ...args], { stdio: "pipe" })
  onTestFinished(() => void child.kill("SIGKILL"))
  return child
}

it("serves until it is told to stop, and says where", async () => {
  const child = start("--hostname", "127.0.0.1")
  // Collecting begins before the first chunk is awaited, so that the whole output can be compared
  // at the end.
  const said = text(child.stdout)
  const [line] = await once(child.stdout, "data")
  const health = await fetch(new URL("/global/health", `${line}`.trim()))
  expect(await health.json()).toMatchObject({ healthy: true })
  child.kill("SIGTERM")
  // Code 0 and no signal mean that the process ended itself through its own handler; without one,
  // SIGTERM would give `[null, "SIGTERM"]`.
  expect(await once(child, "exit")).toEqual([0, null])
  expect(await said).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/\n$/)
})

it("killed in the middle of an answer, has the conversation when it is started again, and goes on", async () => {
  const models = await ModelServer.start()
  onTestFinished(models.close)
  const provider = { local: { options: { baseURL: models.url, apiKey: "secret" }, models: { m: {} } } }
  const directory = folder({ "zodezidez.json": JSON.stringify({ model: "local/m", provider }) })

  const serve = async () => {
    const child = start()
    const [line] = await once(child.stdout, "data")
    const call = async (path: string, body?: object) => {
      const url = new URL(`${path}?directory=${directory}`, `${line}`.trim())
      const headers = { "content-type": "application/json" }
      // Without a body this is a GET. An empty object is truthy, so `{}` still makes a POST.
      const response = await fetch(url, body && { method: "POST", headers, body: JSON.stringify(body) })
      return response.json() as Promise<any>
    }
    return { child, call }
  }
  const prompt = (text: string) => ({ parts: [{ type: "text", text }] })

  const first = await serve()
  const { id } = await first.call("/session", {})
  const path = `/session/${id}/message`
  // The endless pause keeps the answer unfinished until the kill.
  models.reply([{ text: "Well, " }, { pause: Number.POSITIVE_INFINITY }], { matches: isStep })
  // The expectation is attached before the kill, so the broken request already has a handler when
  // it rejects.
  const cutOff = expect(first.call(path, prompt("Speak"))).rejects.toThrow()
  // The text itself is stored once it is complete.
  await eventually(async () => expect((await first.call(path)).flatMap(told)).toEqual(["Speak", ""]))
  first.child.kill("SIGKILL")
  await cutOff

  // Nothing of the first process's memory is left, so what this one knows of the session comes
  // from storage.
  const second = await serve()
  models.reply([{ text: "Where was I?" }], { matches: isStep })
  expect(told(await second.call(path, prompt("Go on")))).toEqual(["Where was I?"])
  expect((await second.call(path)).flatMap(told)).toEqual(["Speak", "", "Go on", "Where was I?"])
}, 120_000)

// 70000 has five digits but exceeds 65,535; `--color` is unknown to `parseArgs`; 256 is too large
// for a part of an IPv4 address, so listening fails.
it.each([
  ["Not a port: 70000", ["--port", "70000"]],
  ["--color", ["--color"]],
  ["The server can't start", ["--hostname", "256.0.0.1"]],
])("says why it does not start: %s", async (reason, args) => {
  const child = start(...args)
  const complaint = text(child.stderr)
  expect(await once(child, "exit")).toEqual([1, null])
  expect(await complaint).toContain(reason)
})

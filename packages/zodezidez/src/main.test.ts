import { spawn } from "node:child_process"
import { once } from "node:events"
import { join } from "node:path"
import { text } from "node:stream/consumers"
import { expect, it, onTestFinished } from "vitest"

const start = (...args: ReadonlyArray<string>) => {
  const child = spawn(process.execPath, [join(import.meta.dirname, "main.ts"), ...args], { stdio: "pipe" })
  onTestFinished(() => void child.kill("SIGKILL"))
  return child
}

it("serves until it is told to stop, and says where", async () => {
  const child = start("--hostname", "127.0.0.1")
  const said = text(child.stdout)
  const [line] = await once(child.stdout, "data")
  const health = await fetch(new URL("/global/health", `${line}`.trim()))
  expect(await health.json()).toMatchObject({ healthy: true })
  child.kill("SIGTERM")
  expect(await once(child, "exit")).toEqual([0, null])
  expect(await said).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/\n$/)
})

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

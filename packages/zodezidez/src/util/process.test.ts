/*
 * Starts real children, namely Node itself, `sh` and small Unix tools, and checks what callers see
 * of their output, failures, environment and end. Most tests go through `run` or its wrappers;
 * those about signals hold the child from `spawn`, since they need its state while it lives. The
 * timing tests first wait for a sign from the child, so that the abort can't come too early.
 */
import { existsSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { afterEach, expect, it, vi } from "vitest"
import * as Process from "./process.ts"

const node = process.execPath
const script = (source: string) => [node, "-e", source]

afterEach(() => vi.unstubAllEnvs())

it("collects both outputs whole and fails for a code other than 0", async () => {
  // A million characters are far more than a pipe usually holds, so this only ends if the output
  // is read while the child still runs.
  const large = await Process.text(script("process.stdout.write('x'.repeat(1e6)); process.stderr.write('e')"))
  expect([large.code, large.text.length, large.stderr.toString()]).toEqual([0, 1e6, "e"])

  const failing = ["sh", "-c", "echo bad >&2; exit 2"]
  const error = await Process.run(failing).catch((error: unknown) => error)
  expect(error).toBeInstanceOf(Process.RunFailedError)
  // The words of the command are joined by spaces without quoting, and the trimmed error output
  // follows on a new line.
  expect(error).toMatchObject({ code: 2, message: "Command failed with code 2: sh -c echo bad >&2; exit 2\nbad" })
  expect(await Process.run(failing, { nothrow: true })).toMatchObject({ code: 2 })
})

it("splits output into lines without the empty ones", async () => {
  // `printf` itself turns the escapes into line ends. Splitting gives "a", "", "b" and "", of
  // which two remain.
  expect(await Process.lines(["printf", "a\\r\\n\\r\\nb\\n"])).toEqual(["a", "b"])
  // With a shell the single string is a whole command line, so `&&` works.
  expect(await Process.lines(["echo a && echo b"], { shell: true })).toEqual(["a", "b"])
})

it("reports a program that can't be started, and only to those who wait for it", async () => {
  const missing = ["no-such-program-here"]
  await expect(Process.run(missing)).rejects.toThrow("ENOENT")
  const result = await Process.run(missing, { nothrow: true })
  expect([result.code, result.stdout.length, result.stderr.toString()]).toEqual([
    1,
    0,
    "spawn no-such-program-here ENOENT",
  ])
  // Nobody awaits this exit. The pause lets the launch error arrive, and an unhandled rejection
  // would then fail the test run.
  Process.spawn(missing)
  await sleep(50)
  expect(() => Process.spawn([])).toThrow("Command is required")
})

it("gives children the user's environment, never the server's secrets unless they are asked for", async () => {
  vi.stubEnv("ZODEZIDEZ_SERVER_PASSWORD", "secret")
  const print = script(
    "process.stdout.write(JSON.stringify([process.env.ZODEZIDEZ_SERVER_PASSWORD ?? null, process.env.OWN ?? null, 'HOME' in process.env]))",
  )
  const seen = async (env?: Process.RunOptions["env"]) => JSON.parse((await Process.text(print, { env })).text)
  expect(await seen()).toEqual([null, null, true])
  expect(await seen({ OWN: "1", ZODEZIDEZ_SERVER_PASSWORD: "given" })).toEqual(["given", "1", true])
  // Null differs from leaving `env` out: not even HOME is inherited.
  expect(await seen(null)).toEqual([null, null, false])
})

it("ends an aborted child, by force when it ignores the signal", async () => {
  const controller = new AbortController()
  const child = Process.spawn(
    script("process.on('SIGTERM', () => {}); console.log('up'); setInterval(() => {}, 1000)"),
    {
      stdout: "pipe",
      abort: controller.signal,
      timeout: 200,
    },
  )
  // The child prints only after its SIGTERM handler is set, so the abort can't kill it before it
  // ignores the signal.
  await new Promise((resolve) => child.stdout!.once("data", resolve))
  controller.abort()
  await sleep(100)
  // At about 100 of the 200 milliseconds SIGTERM has had no effect and SIGKILL is still to come.
  expect(child.signalCode).toBeNull()
  expect(await child.exited).toBe(1)
  expect(child.signalCode).toBe("SIGKILL")
  expect(() => Process.spawn(["true"], { abort: controller.signal })).toThrow("aborted")
})

it("returns after an abort although a process that the child left behind holds the output open", async () => {
  const controller = new AbortController()
  const started = join(temporaryFolder(), "started")
  // `sh -c` takes the argument after the script as `$0`, here the path to touch. The sleeper
  // inherits the output pipe and outlives the shell.
  const command = ["sh", "-c", 'setsid sleep 120 & echo $!; touch "$0"', started]
  const running = Process.run(command, { abort: controller.signal, nothrow: true })
  await expect.poll(() => existsSync(started)).toBe(true)
  controller.abort()
  const { stdout } = await running
  // The output read before the abort holds the sleeper's process id. It is ended here, or it would
  // stay for two minutes.
  process.kill(Number(stdout.toString()))
})

it("stops a running child and leaves an ended one alone", async () => {
  const child = Process.spawn(["sleep", "20"])
  await Process.stop(child)
  expect(await child.exited).toBe(1)
  await Process.stop(child)
})

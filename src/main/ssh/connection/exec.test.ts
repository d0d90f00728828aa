import { existsSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { isRunning } from "@zodezidez/core/testing/is-running"
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest"
import { testService } from "../testing/service.ts"
import { HINDERING_START_UP, hasSshd, NO_SSHD, startTestHost, type TestHost } from "../testing/test-host.ts"
import { connectRequest } from "../workspaces/request.ts"
import { type Connection, connectedClient } from "./connection.ts"
import { exec } from "./exec.ts"
import { shellQuote } from "./quote.ts"

describe.skipIf(!hasSshd)(`a remote command (${NO_SSHD})`, () => {
  let host: TestHost
  let connection: Connection

  beforeAll(async () => {
    host = await startTestHost()
    writeFileSync(join(host.home, ".bashrc"), HINDERING_START_UP)
    connection = await connectedClient(connectRequest(host.fields("/a")).access)
  })
  afterAll(() => host?.close())

  /** Starts a child that would go on for long, and then does `rest`. */
  function withChild(rest: string) {
    const file = join(temporaryFolder(), "pid")
    const pid = () => (existsSync(file) ? Number(readFileSync(file, "utf8")) : 0)
    return { pid, command: `sleep 600 & echo $! > ${file}; ${rest}` }
  }

  /** Answers how many logins have begun. */
  function startUpFiles({ home }: TestHost, rest: string) {
    writeFileSync(join(home, ".bashrc"), `cd; echo >> starts; ${rest}`)
    return () => (existsSync(join(home, "starts")) ? readFileSync(join(home, "starts"), "utf8").length : 0)
  }

  it("gets its values and input unchanged, and answers without what start-up files print and ask", async () => {
    const value = `it's "$(x)" $& \\ \n ю`
    const input = "ю".repeat(2_000_000)
    const result = await exec(connection, `cat; printf %s ${shellQuote(value)} >&2; exit 3`, { input })
    expect([result.exitCode, result.stdout.equals(Buffer.from(input)), String(result.stderr)]).toEqual([3, true, value])
  })

  it("starts no login shell but the first, until the host has ended that", async () => {
    const own = await startTestHost()
    onTestFinished(own.close)
    const starts = startUpFiles(own, "for i in $(seq 100); do sleep 0.05; done >/dev/null 2>&1 &")
    const open = await connectedClient(connectRequest(own.fields("/a")).access)
    for (let round = 0; round < 3; round++) await exec(open, "cat", { input: "x" })
    const group = String((await exec(open, "ps -o pgid= -p $$")).stdout)
    expect(starts()).toBe(1)
    process.kill(-group, "SIGKILL")
    expect(String((await exec(open, "echo again")).stdout)).toBe("again\n")
    expect(starts()).toBe(2)
    // The shell that has ended another takes the next command.
    await exec(open, "yes", { maxBytes: 1 })
    await exec(open, "true")
    expect(starts()).toBe(3)
  })

  it("hears nothing of what start-up files have left running", async () => {
    const own = await startTestHost()
    onTestFinished(own.close)
    writeFileSync(join(own.home, ".bashrc"), "{ sleep 2; echo late; echo late >&2; } &")
    const open = await connectedClient(connectRequest(own.fields("/a")).access)
    for (const end = Date.now() + 4000; Date.now() < end; ) {
      const { stdout, stderr } = await exec(open, "sleep 0.1")
      expect(String(stdout) + stderr).toBe("")
    }
  })

  it("hears nothing of what an earlier one has left running, whatever that has closed", async () => {
    const program = "spawn('sh', ['-c', 'sleep 1; echo late; echo late >&2'], { stdio: 'inherit' }).unref()"
    await exec(connection, `${shellQuote(process.execPath)} -e ${shellQuote(`child_process.${program}`)}`)
    const { stdout, stderr } = await exec(connection, "sleep 2")
    expect(String(stdout) + stderr).toBe("")
  })

  it("takes no input for another command, also where the host can't read it", async () => {
    const own = await startTestHost()
    onTestFinished(own.close)
    const open = await connectedClient(connectRequest(own.fields("/a")).access)
    writeFileSync(join(own.bin, "head"), "#!/bin/sh\nexit 1\n", { mode: 0o755 })
    await exec(open, "cat", { input: " touch ~/taken\nmark 0\n" })
    expect(String((await exec(open, "ls ~")).stdout)).toBe("")
  })

  it.each(["/dev/null", "&-"])("is answered where start-up files have turned the errors away to %s", async (away) => {
    const own = await startTestHost()
    onTestFinished(own.close)
    writeFileSync(join(own.home, ".bashrc"), `exec 2>${away}`)
    const open = await connectedClient(connectRequest(own.fields("/a")).access)
    for (const text of ["one", "two"]) expect(String((await exec(open, `echo ${text}`)).stdout)).toBe(`${text}\n`)
  })

  it.each(["", "</dev/null >/dev/null 2>&1 9>&-"])(
    "is ended without what an earlier one has left running %s",
    async (away) => {
      const left = Number((await exec(connection, `sleep 600 ${away} & echo $!`)).stdout)
      onTestFinished(() => void process.kill(left))
      await expect(exec(connection, "sleep 600", { timeoutMs: 50 })).rejects.toThrow("не завершилась вовремя")
      expect(isRunning(left)).toBe(true)
    },
  )

  it("is ended with its children when cancelled, and gives its channel back", async () => {
    // More than a connection may have at once.
    for (let round = 0; round < 11; round++) {
      const { pid, command } = withChild("wait")
      const cancel = new AbortController()
      const failed = expect(exec(connection, command, { signal: cancel.signal })).rejects.toThrow("Aborted")
      await expect.poll(pid).toBeGreaterThan(0)
      cancel.abort()
      await failed
      await expect.poll(() => isRunning(pid())).toBe(false)
    }
  })

  it("is killed when it ignores the polite signal, also once the connection is closed", async () => {
    const own = await connectedClient(connectRequest(host.fields("/a")).access)
    const { pid, command } = withChild("wait")
    const cancel = new AbortController()
    const failed = expect(exec(own, `trap '' TERM; ${command}`, { signal: cancel.signal })).rejects.toThrow("Aborted")
    await expect.poll(pid).toBeGreaterThan(0)
    cancel.abort()
    await failed
    own.end()
    await expect.poll(() => isRunning(pid())).toBe(false)
  })

  it("fails where the login shell is fish, which refuses it and exits with 0", async ({ skip }) => {
    skip(!existsSync("/usr/bin/fish") && process.env.CI !== "true", "this test needs fish")
    const fish = await startTestHost({ settings: ['ForceCommand exec fish -c "$SSH_ORIGINAL_COMMAND"'] })
    onTestFinished(fish.close)
    const message = "Пользователю SSH-сервера нужна POSIX-совместимая оболочка входа, например bash или zsh."
    expect(await testService().connect(fish.fields(fish.home))).toEqual({ status: "unavailable", message })
  })

  it.each([
    // Such a login may also be a slow one.
    ["cat >> taken", 15_000],
    ["exec cat >> taken", 0],
    ["exit", 0],
  ])("fails where a start-up file has %j, and gives it nothing to run", async (startUp, patienceMs) => {
    const own = await startTestHost()
    onTestFinished(own.close)
    const starts = startUpFiles(own, `touch taken; ${startUp}`)
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
    onTestFinished(() => void vi.useRealTimers())
    const answer = testService().connect(own.fields(own.home))
    await expect.poll(starts).toBeGreaterThan(0)
    vi.advanceTimersByTime(10_000)
    await expect.poll(starts).toBeGreaterThan(1)
    vi.advanceTimersByTime(patienceMs)
    expect(await answer).toMatchObject({ message: expect.stringMatching(/^Файлы запуска оболочки/) })
    expect(readFileSync(join(own.home, "taken"), "utf8")).toMatch(/^\n*$/)
  })

  it("waits for a first login that takes longer than the others", async () => {
    const own = await startTestHost()
    onTestFinished(own.close)
    const starts = startUpFiles(own, "test $(wc -l < starts) != 1 || until test -e warm; do sleep 0.1; done")
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
    onTestFinished(() => void vi.useRealTimers())
    const answer = testService().connect(own.fields(own.home))
    await expect.poll(starts).toBe(1)
    vi.advanceTimersByTime(20_000)
    await expect.poll(starts).toBe(2)
    // For the other login to be answered.
    await sleep(1000)
    writeFileSync(join(own.home, "warm"), "")
    expect(await answer).toMatchObject({ status: "ready" })
  })

  it("is ended at 16 MiB of output", async () => {
    const { pid, command } = withChild("yes")
    const { stdout, isCutOff } = await exec(connection, command)
    expect([stdout.length, isCutOff]).toEqual([16 * 1024 * 1024, true])
    await expect.poll(() => isRunning(pid())).toBe(false)
  })

  it("fails with its connection, so that half an output is no answer", async () => {
    const { pid, command } = withChild("wait")
    const failed = expect(exec(connection, command)).rejects.toThrow("SSH-соединение прервано")
    await expect.poll(pid).toBeGreaterThan(0)
    host.cutConnections()
    await failed
    process.kill(pid())
    await expect(exec(connection, "true")).rejects.toThrow("SSH-соединение прервано")
  })
})

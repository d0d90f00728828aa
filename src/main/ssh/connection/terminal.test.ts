/*
 * Opens terminals on a test host whose bash start-up files ask questions, change the folder,
 * replace the shell or start a program. `openTerminal` writes those files before the terminal
 * starts and gathers all its output in one string, which the tests poll while they type as a user
 * would. They check that the shell ends up in the project's folder, and that a program gets only
 * the user's own keys.
 */
import { readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { describe, expect, it, onTestFinished, vi } from "vitest"
import { testService } from "../testing/service.ts"
import { hasRemoteTerminal, hasSshd, startTestHost } from "../testing/test-host.ts"

async function openTerminal(startUp: string, folder = temporaryFolder()) {
  const host = await startTestHost({ shell: "/bin/bash" })
  onTestFinished(host.close)
  writeFileSync(join(host.home, ".bashrc"), `PS1='# '; ${startUp}`)
  // A login bash reads .profile rather than .bashrc, so both kinds of shell run the same text.
  writeFileSync(join(host.home, ".profile"), ". ~/.bashrc")
  const service = testService()
  const terminal = (await service.terminal(await service.add(host.fields(folder))))!
  onTestFinished(terminal.kill)
  let printed = ""
  terminal.onData((text) => {
    printed += text
  })
  return { host, folder, terminal, printed: () => printed }
}

describe.skipIf(!hasSshd || !hasRemoteTerminal)("a terminal (these tests need root and OpenSSH's sshd)", () => {
  // Start-up text, what to wait for, and the reply. `read -n 1` takes "c" without Enter. `test !
  // -t 1 ||` keeps shells without a terminal out of the rest.
  it.each([
    ["read -n 1 -p 'Key?' key", "Key?", "c"],
    ["read -p 'Name?' name", "Name?", "root\r"],
    ["cd /", "# ", ""],
    ["test ! -t 1 || exec bash --norc", "# ", ""],
    ["test ! -t 1 || { sleep 11; exec bash --norc; }", "# ", ""],
    ["case $- in *i*) exec bash --norc ;; esac", "# ", ""],
  ])("is open and in the project where .bashrc has %j", async (startUp, asked, answer) => {
    const { folder, terminal, printed } = await openTerminal(startUp)
    await expect.poll(printed).toContain(asked)
    // Nothing else gets into a line that the user begins at once.
    terminal.write(`${answer}pw`)
    await expect
      .poll(() => {
        // The first round completes "pwd". Later ones send just "d", so the folder isn't printed
        // if anything came in between.
        terminal.write("d\r")
        return printed()
      })
      .toContain(`${folder}\r\n`)
  })

  it("says so when its folder is gone, and ends", async () => {
    const folder = temporaryFolder()
    // The folder is there while the project is added, and goes once a shell starts with a terminal
    // as its output.
    const { terminal, printed } = await openTerminal(`test ! -t 1 || rmdir ${folder}`, folder)
    const exited = new Promise((resolve) => terminal.onExit(resolve))
    expect(await exited).toEqual({ exitCode: 1 })
    expect(printed()).toContain("Папка проекта не найдена\r\n")
  })

  it.each([
    ["opens tmux, with work that was begun there", "test ! -t 1 || { printf '\\033[?1049h'; program; }", []],
    ["starts a shell whose prompt is no sign", "bind 'set enable-bracketed-paste off'", ["cd /", "program"]],
  ])("types nothing into a program where .bashrc %s", async (_, startUp, lines) => {
    // Set before the terminal opens, since timers that were started earlier would stay real.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
    onTestFinished(() => void vi.useRealTimers())
    const { host, terminal, printed } = await openTerminal(
      `program() { printf '\\033[?2004h'; exec cat > ~/typed; }; ${startUp}`,
    )
    vi.advanceTimersByTime(10_000)
    for (const line of lines) terminal.write(`${line}\r`)
    await expect.poll(printed).toContain("\x1b[?2004h")
    terminal.write("mine\r")
    // `cat` has saved all that was typed into the program, so a single extra key would show here.
    await expect.poll(() => readFileSync(join(host.home, "typed"), "utf8")).toBe("mine\n")
  })
})

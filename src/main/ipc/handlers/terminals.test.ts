/*
 * Drives the terminal channels from a test page, using real local shells where sizing, output and
 * exit codes matter and a scripted terminal where the test must decide when an SSH terminal
 * arrives or what it prints. Each channel test gets its own shell, terminals and page from one
 * set-up, and reads the events pushed to that page as text or as exits. The last two tests bypass
 * the channels and exercise a local terminal and the choice of shell program directly.
 */
import { setTimeout as sleep } from "node:timers/promises"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { afterEach, expect, onTestFinished, test, vi } from "vitest"
import type { SshWorkspaceView } from "../../../bridge/records/ssh.ts"
import type { TerminalEvent } from "../../../bridge/records/terminal.ts"
import type { Terminal } from "../../terminals/contract.ts"
import { PAUSE_AT } from "../../terminals/flow-control.ts"
import { openLocalTerminal, shellCommand } from "../../terminals/local-terminal.ts"
import { createTerminals } from "../../terminals/terminals.ts"
import { createTestShell, type TestPage } from "../../testing/shell.ts"
import { registerIpc } from "../register.ts"
import { createWorkspaces } from "../workspaces.ts"
import { terminalHandlers } from "./terminals.ts"

// The stubs change the environment of the whole process, so a SHELL such as /gone/sh would
// otherwise still be set when the next test begins.
afterEach(() => void vi.unstubAllEnvs())

/**
 * The fake SSH service takes no arguments, so this ID only has to select the SSH branch.
 */
const ssh = { kind: "ssh", workspaceID: "w" }

const setUp = () => {
  vi.stubEnv("SHELL", "/bin/sh")
  // The sub folder must exist, because one test opens a shell in it.
  const directory = temporaryFolder({ "sub/a": "" })
  // Left pending, so that a test can resolve it before a start or in the middle of one.
  const remote = Promise.withResolvers<Terminal>()
  const sshWorkspaces = {
    // The remote path equals the local folder on purpose: clearing that folder must then tell the
    // two kinds apart by something other than the path.
    workspace: async () => ({ remotePath: directory as string }) as SshWorkspaceView,
    terminal: () => remote.promise,
  }
  const shell = createTestShell()
  const terminals = createTerminals()
  // Real shells are started here, and this keeps them from outliving a test, even one that fails.
  onTestFinished(terminals.stopAll)
  const workspaces = createWorkspaces({ sshWorkspaces, writeDiagnostic() {} })
  registerIpc(shell, [terminalHandlers({ terminals, workspaces, sshWorkspaces })])
  // The page is opened after registerIpc, which serves only the pages that appear from then on.
  return { shell, terminals, remote, directory, workspace: { kind: "local", directory }, page: shell.openPage() }
}

/**
 * Here onData is a mock so that a test can take the listener it was given and print through it.
 */
const scriptedTerminal = () => ({
  write() {},
  resize() {},
  pause: vi.fn(),
  resume: vi.fn(),
  kill: vi.fn(),
  onData: vi.fn<Terminal["onData"]>(),
  onExit() {},
})

const events = (page: TestPage) => page.pushed<TerminalEvent>("terminal:event")
const output = (page: TestPage) => events(page).reduce((text, it) => text + ("data" in it ? it.data : ""), "")
const exits = (page: TestPage) => events(page).filter(({ type }) => type === "terminal-exit")

test("overlapping starts share one shell, which is sized, written to and reports its exit", async () => {
  const { shell, page, workspace, directory } = setUp()
  const start = () => page.request("terminal:start", { workspace })
  // Both requests are under way before either has answered. The single exit expected below shows
  // that they got one shell, not two.
  expect(await Promise.all([start(), start()])).toEqual([true, true])
  // Terminals are looked up by page and ID together, so another page does not reach this one under
  // the same default ID.
  expect(await shell.openPage().request("terminal:write", { data: "x" })).toBe(false)
  expect(await page.request("terminal:resize", { cols: Number.NaN, rows: 1 })).toBe(false)
  // A blank ID, an absent ID and "default" all name the same terminal. Fractions are cut off, so
  // 100.7 by 30.2 becomes 100 by 30, which stty prints with the rows first: "30 100".
  expect(await page.request("terminal:resize", { id: " ", cols: 100.7, rows: 30.2 })).toBe(true)
  await page.request("terminal:write", { id: "default", data: 'echo "$(stty size) $TERM $FORCE_COLOR $PWD"; exit 3\n' })
  await expect.poll(() => exits(page)).toEqual([{ id: "default", type: "terminal-exit", code: 3 }])
  expect(output(page)).toContain(`30 100 xterm-256color 1 ${directory}`)
  expect(await page.request("terminal:write", { data: "x" })).toBe(false)
})

test("a stopped shell says nothing to its successor", async () => {
  const { page, workspace } = setUp()
  await page.request("terminal:start", { id: "t", workspace })
  await page.request("terminal:stop", "t")
  await page.request("terminal:start", { id: "t", workspace })
  await page.request("terminal:write", { id: "t", data: "exit 7\n" })
  // Both shells ran under the ID "t", so an exit reported for the first one would show up here as
  // a second entry.
  await expect.poll(() => exits(page)).toEqual([{ id: "t", type: "terminal-exit", code: 7 }])
})

test.each([
  ["its page goes", (page: TestPage) => page.destroy()],
  ["it is stopped", (page: TestPage) => page.request("terminal:stop")],
])("a terminal is killed when %s while it is being made", async (_, end) => {
  const { page, remote } = setUp()
  // Not awaited: the start hangs on the pending remote terminal, which leaves room to end it
  // before that terminal exists.
  const started = page.request("terminal:start", { workspace: ssh })
  await end(page)
  const terminal = scriptedTerminal()
  remote.resolve(terminal)
  // The terminal arrives after its owner has gone or stopped it, so the start answers false and
  // the newcomer is killed instead of being left running.
  expect(await started).toBe(false)
  expect(terminal.kill).toHaveBeenCalledOnce()
})

test("a start that failed leaves its id free", async () => {
  const { page, workspace } = setUp()
  await expect(page.request("terminal:start", { workspace: {} })).rejects.toThrow("Некорректная ссылка на проект")
  // With no workspace record at all the answer is false, whereas a record that cannot be resolved,
  // as above, rejects.
  expect(await page.request("terminal:start", {})).toBe(false)
  const gone = { kind: "local", directory: `${workspace.directory}/gone` }
  await expect(page.request("terminal:start", { workspace: gone })).rejects.toThrow("Папка проекта не найдена")
  vi.stubEnv("SHELL", "/gone/sh")
  await expect(page.request("terminal:start", { workspace })).rejects.toThrow("Оболочка «/gone/sh»")
  vi.stubEnv("SHELL", "/bin/sh")
  // The attempts above used this same default ID, so a failure that kept it occupied would show
  // here.
  expect(await page.request("terminal:start", { workspace })).toBe(true)
})

test("clearing a folder spares an SSH terminal at the same path", async () => {
  const { page, terminals, remote, directory } = setUp()
  const terminal = scriptedTerminal()
  remote.resolve(terminal)
  await page.request("terminal:start", { id: "remote", workspace: ssh })
  await page.request("terminal:start", { id: "below", workspace: { kind: "local", directory: `${directory}/sub` } })
  await terminals.killWithin(directory)
  // Waiting for the local shell's exit first gives the check on the SSH terminal its meaning: by
  // then the clearing has taken effect.
  await expect.poll(() => exits(page)).toMatchObject([{ id: "below" }])
  expect(terminal.kill).not.toHaveBeenCalled()
})

test("a flood waits for the page's acknowledgement, but not for a page that is gone", async () => {
  const { page, remote } = setUp()
  const terminal = scriptedTerminal()
  remote.resolve(terminal)
  await page.request("terminal:start", { id: "t", workspace: ssh })
  // Calls the listener that the terminals registered last, as if the shell had printed this many
  // characters.
  const print = (length: number) => terminal.onData.mock.lastCall?.[0]("x".repeat(length))
  const calls = () => [terminal.pause.mock.calls.length, terminal.resume.mock.calls.length]

  // Nothing is outstanding yet, so this must not count as credit. If it did, the pause below would
  // come 5000 characters late.
  page.acknowledgeTerminal("t", 5000)
  print(PAUSE_AT - 1)
  expect(calls()).toEqual([0, 0])
  // This brings the unacknowledged output to exactly PAUSE_AT, which already pauses. The
  // acknowledgement for another ID that follows must not resume it.
  print(1)
  page.acknowledgeTerminal("other", PAUSE_AT)
  expect(calls()).toEqual([1, 0])
  page.acknowledgeTerminal("t", PAUSE_AT)
  expect(calls()).toEqual([1, 1])
  print(PAUSE_AT)
  // The second flood has paused the terminal again. Nobody is left to acknowledge it, so the
  // page's end must both resume and kill it.
  page.destroy()
  expect(calls()).toEqual([2, 2])
  expect(terminal.kill).toHaveBeenCalledOnce()
})

test("a paused shell is not read, and its last words come when it ends", async () => {
  vi.stubEnv("SHELL", "/bin/sh")
  const terminal = await openLocalTerminal(temporaryFolder())
  onTestFinished(terminal.kill)
  let text = ""
  terminal.onData((data) => {
    text += data
  })
  const exited = new Promise((resolve) => terminal.onExit(resolve))
  terminal.pause()
  terminal.write("echo $((6 * 7))\n")
  // Gives the shell time to run the command, so that the empty text is due to the pause and not to
  // a slow start.
  await sleep(100)
  expect(text).toBe("")
  terminal.write("exit\n")
  await exited
  // The terminal's echo of the typed line contains only "6 * 7", so "42" proves that the command's
  // own output was delivered before the exit was reported.
  expect(text).toContain("42")
})

test.each([
  ["linux", { SHELL: "/bin/fish" }, true, "/bin/fish"],
  ["darwin", { SHELL: "" }, true, "/bin/zsh"],
  ["linux", {}, false, "/bin/sh"],
  ["win32", { SHELL: "/bin/fish" }, true, "powershell.exe"],
] as const)("the shell on %s with %j", (platform, env, hasZsh, program) => {
  // The lookup gives the same answer whatever it is asked, so the result does not depend on the
  // shells installed on the machine that runs the tests.
  expect(shellCommand(platform, env, () => hasZsh).program).toBe(program)
})

// Git, files, worktrees and terminals of a local project, through the bridge of the real page.
import { existsSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { at, repository, temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { isRunning } from "@zodezidez/core/testing/is-running"
import { afterAll, beforeAll, expect, test } from "vitest"
import type { TerminalEvent } from "../bridge/records/terminal.ts"
import type { WorkspaceTarget } from "../bridge/records/workspace.ts"
import { DEVICE_URL, scriptedGh } from "../main/git/testing/scripted-gh.ts"
import { PAUSE_AT } from "../main/terminals/flow-control.ts"
import { hasAppWindow } from "./testing/app.ts"
import { type SignedInApp, startSignedIn } from "./testing/signed-in.ts"

/**
 * The array lives in the page as a global. Callbacks given to `evaluate` are sent there and run
 * there, so this name resolves only inside them; a use in the test process itself would throw.
 */
declare const terminalEvents: TerminalEvent[]

let gh: ReturnType<typeof scriptedGh>
/**
 * One app serves the whole run and `terminalEvents` is not emptied between tests, so a new test
 * needs terminal ids that no earlier one has used.
 */
let it: SignedInApp

beforeAll(async () => {
  it = await startSignedIn({ blankPage: true, env: { SHELL: "/bin/sh" } })
  // Needs the machine's folder, so the app has to be started first.
  gh = scriptedGh({}, it.app.machine.desktop.folder)
  await it.app.page.evaluate(() => {
    // The array must exist before the listener below is subscribed, because the listener pushes
    // into it.
    Object.assign(window, { terminalEvents: [] })
    veltoDesktop.onTerminalEvent((event) => terminalEvents.push(event))
  })
})
// `it` stays undefined when the start fails; the optional call keeps that first error from being
// buried under a second one.
afterAll(() => it?.close())

const openProject = (files: Parameters<typeof repository>[0]) => {
  const project = repository(files)
  return { project, workspace: { kind: "local", directory: project.path } as WorkspaceTarget }
}

/**
 * Joins the output received so far for one terminal, in order of arrival. Events without data,
 * such as an exit, add an empty string. The id goes in as an argument because the callback cannot
 * see variables of the test process.
 */
const terminalOutput = (id: string) =>
  it.app.page.evaluate((of) => terminalEvents.map((e) => (e.id === of && "data" in e ? e.data : "")).join(""), id)
const hasExited = (id: string) =>
  it.app.page.evaluate((of) => terminalEvents.some((e) => e.id === of && e.type === "terminal-exit"), id)

test("a file is staged, committed past the user's hook, and pushed", async () => {
  const { project, workspace } = openProject({ "README.md": "" })
  const origin = at(temporaryFolder())
  origin.git("init", "--bare")
  project.git("remote", "add", "origin", origin.path)
  // Git aborts the commit when this script exits with a nonzero code. The script names the staged
  // `.ts` files on stderr, so with `a.ts` and `b.txt` staged it says "checked a.ts". A second call
  // replaces the text and the file stays executable, as the mode is applied when it is created.
  const hook = (code: number) => {
    const script = `#!/bin/sh\necho "checked $(git diff --cached --name-only -- '*.ts')" >&2\nexit ${code}\n`
    writeFileSync(join(project.path, ".git/hooks/pre-commit"), script, { mode: 0o755 })
  }
  project.write({ "a.ts": "1\n", "b.txt": "" })
  await it.bridge.applyGitChange({ workspace, action: "stage", path: ["a.ts", "b.txt"] })

  hook(1)
  const commit = () => it.bridge.commitGitChanges({ workspace, message: "Второй" })
  // The hook's own words must reach the user behind the app's prefix, or nobody could tell why the
  // commit was refused.
  await expect(commit()).rejects.toThrow("Не удалось создать Git-коммит: checked a.ts")
  hook(0)
  await commit()
  expect(await it.bridge.getGitReview(workspace)).toMatchObject({ staged: [], changes: [], hasUnpushedCommits: true })

  await it.bridge.pushGitChanges({ workspace })
  // `@{upstream}` resolves only for a branch that tracks another. The push named neither remote
  // nor branch, so it must have set the tracking itself.
  expect(project.git("rev-parse", "--abbrev-ref", "@{upstream}")).toMatch(/^origin\//)
  expect(origin.git("log", "--all", "-1", "--format=%s")).toBe("Второй")
  expect((await it.bridge.getGitReview(workspace)).hasUnpushedCommits).toBe(false)
})

test("discarding takes the named file only, and a damaged index fails the review", async () => {
  // Read as a Git pattern, `[id].txt` matches one letter, `i` or `d`, and so would take `i.txt` as
  // well. The discard has to use the name literally, which the untouched "edited" in `i.txt`
  // proves.
  const { project, workspace } = openProject({ "[id].txt": "old", "i.txt": "old" })
  project.write({ "[id].txt": "edited", "i.txt": "edited" })
  await it.bridge.applyGitChange({ workspace, action: "discard", path: "[id].txt" })
  expect([project.text("[id].txt"), project.text("i.txt")]).toEqual(["old", "edited"])
  expect(await it.bridge.listVcsDiff(workspace)).toMatchObject([
    { file: "i.txt", patch: expect.stringMatching("edited") },
  ])

  // Comes last, as Git cannot work in this repository afterwards. The review has to reject: an
  // empty result would look like a project without changes.
  project.write({ ".git/index": "damaged" })
  await expect(it.bridge.getGitReview(workspace)).rejects.toThrow("index")
})

test("a worktree is made, reset with its terminal and chats, and removed", async () => {
  const { bridge, project } = it
  const create = () => bridge.createGitWorktree({ workspace: it.workspace, name: "topic" })
  // Two requests for one name at the same moment must share a result; the listing below then holds
  // a single worktree.
  const [created, again] = await Promise.all([create(), create()])
  expect(again).toEqual(created)
  const { workspace, directory } = created
  // Asked from the linked copy, the listing still names the main folder as primary and the asking
  // one as current.
  expect(await bridge.listGitWorktrees(workspace)).toMatchObject({
    primary: { workspace: it.workspace },
    worktrees: [{ directory, branch: created.branch }],
    currentWorkspace: workspace,
  })

  it.endpoint.reply([{ text: "Готово" }])
  const model = { modelID: "test-model", providerID: "zodezidez" }
  const chat = await bridge.sendPrompt({ workspace, messageID: "msg_1", prompt: "Привет", ...model })
  await expect.poll(async () => JSON.stringify(await bridge.listMessages({ workspace, ...chat }))).toContain("Готово")
  const overview = async () => JSON.stringify(await bridge.getChatOverview())
  expect(await overview()).toContain(chat.sessionID)
  await bridge.startTerminal({ id: "primary", workspace: it.workspace })
  await bridge.startTerminal({ id: "linked", workspace })
  // One write to `README.md` and one new file make the two changes awaited below, which also shows
  // that this shell runs in the worktree's folder.
  await bridge.writeTerminal({ id: "linked", data: "echo changed > README.md; echo > new.txt\n" })
  await expect.poll(async () => (await bridge.getGitReview(workspace)).changes).toHaveLength(2)

  await expect(bridge.removeGitWorktree(it.workspace)).rejects.toThrow(
    "Можно изменить только подключённую рабочую копию Git",
  )
  // A locked worktree must be refused before anything is stopped, hence the check that the linked
  // terminal is still alive.
  project.git("worktree", "lock", directory)
  await expect(bridge.resetGitWorktree(workspace)).rejects.toThrow("Нельзя изменить заблокированную рабочую копию Git")
  project.git("worktree", "unlock", directory)
  expect(await hasExited("linked")).toBe(false)

  expect(await bridge.resetGitWorktree(workspace)).toBe(true)
  // The exit reaches the page as an event of its own, possibly after the reset has answered, so it
  // is polled for. The terminal of the main folder must survive.
  await expect.poll(() => hasExited("linked")).toBe(true)
  expect(await hasExited("primary")).toBe(false)
  // An archived chat is kept, but leaves the overview.
  expect(await overview()).not.toContain(chat.sessionID)
  expect(await bridge.listChats(workspace)).toHaveLength(1)
  expect(await bridge.getGitReview(workspace)).toMatchObject({ staged: [], changes: [] })

  expect(await bridge.removeGitWorktree(workspace)).toBe(true)
  expect(existsSync(directory)).toBe(false)
  expect(await bridge.getChatContextUsage({ workspace, sessionID: chat.sessionID })).toBeUndefined()
})

test("a link does not lead out of the project, and a Windows-1251 file is not saved over", async () => {
  // Not valid UTF-8: 0xcf opens a two-byte sequence, and 0xf0 cannot continue it.
  const windows1251 = Buffer.from([0xcf, 0xf0, 0xe8, 0xe2, 0xe5, 0xf2])
  const { project, workspace } = openProject({ "old.txt": windows1251 })
  const outside = at(temporaryFolder({ secret: "kept" }))
  // The path `link/secret` has no `..` and looks like a path inside the project; the way out shows
  // only once the link is resolved.
  symlinkSync(outside.path, join(project.path, "link"))

  const refusal = { status: "unavailable", message: "Файл находится вне проекта" }
  expect(await it.bridge.readProjectFile({ workspace, path: "link/secret" })).toEqual(refusal)
  expect(await it.bridge.writeProjectFile({ workspace, path: "link/secret", content: "x" })).toEqual(refusal)
  expect(outside.text("secret")).toBe("kept")

  expect(await it.bridge.writeProjectFile({ workspace, path: "old.txt", content: "x" })).toEqual({
    status: "unavailable",
    message: "Файл не в кодировке UTF-8: сохранение повредило бы его",
  })
  // Compared as bytes, since decoding to text could hide a change.
  expect(project.read("old.txt")).toEqual(windows1251)
})

test("a folder is picked, and a file is imported into it and revealed", async () => {
  const { project, workspace } = openProject({ a: "" })
  expect(await it.bridge.selectDirectory()).toBe("")
  const link = join(temporaryFolder({}), "link")
  symlinkSync(project.path, link)
  // The picker answers with the link, yet the project's real path is expected back.
  it.app.answerPicker(link)
  expect(await it.bridge.selectDirectory()).toBe(project.path)
  const files = [{ name: "b", data: new Uint8Array([104, 105]) }]
  expect(await it.bridge.importProjectFiles({ workspace, files })).toEqual({ imported: ["b"], skipped: [] })
  expect(project.text("b")).toBe("hi")
  expect(await it.bridge.revealProjectFile({ workspace, path: "b" })).toBe(true)
  await expect.poll(it.app.revealed).toEqual([`file://${project.path}/b`])
})

test("a flood waits until the page has taken it, and loses nothing", async () => {
  const id = "flood"
  const total = 8 * PAUSE_AT
  await it.bridge.startTerminal({ id, workspace: it.workspace })
  // `tr` turns the zero bytes into octal 132, which is `Z`. The command as echoed by the terminal
  // has no capital Z, so counting that letter later gives the flood alone.
  await it.bridge.writeTerminal({ id, data: `head -c ${total} /dev/zero | tr '\\0' '\\132'; exit\n` })
  await expect.poll(async () => (await terminalOutput(id)).length).toBeGreaterThanOrEqual(PAUSE_AT)
  // Meanwhile an unchecked flood would come to its end.
  await it.bridge.getGitReview(it.workspace)
  // With nothing acknowledged, the output has to stop between one and two times `PAUSE_AT`, though
  // eight times as much was asked for.
  expect((await terminalOutput(id)).length).toBeLessThan(2 * PAUSE_AT)

  // Acknowledges what has already come, then subscribes for the rest. Both happen in one
  // synchronous callback, so no event can slip between them or be counted twice.
  await it.app.page.evaluate((of) => {
    const take = (event: TerminalEvent) => {
      if (event.id === of && "data" in event) window.veltoShell?.acknowledgeTerminalOutput(of, event.data.length)
    }
    terminalEvents.forEach(take)
    veltoDesktop.onTerminalEvent(take)
  }, id)
  await expect.poll(() => hasExited(id)).toBe(true)
  expect((await terminalOutput(id)).replace(/[^Z]/g, "").length).toBe(total)
})

// Closes the window or page that the other tests work through, so it has to stay the last one.
test("the GitHub sign-in answers its code, and ends with the window like its shells", async () => {
  expect(await it.bridge.startGitHubLogin()).toEqual({ status: "waiting", code: "ABCD-1234" })
  await expect.poll(it.app.openedUrls).toContain(DEVICE_URL)
  await it.bridge.startTerminal({ id: "last", workspace: it.workspace })
  await it.bridge.writeTerminal({ id: "last", data: "echo pid=$$.\n" })
  // The echoed command reads `pid=$$.` and does not match the digits. The dot after the number
  // rules out a half-received one. Without a match the result is NaN, which keeps the poll going.
  const shellPid = async () => Number(/pid=(\d+)\./.exec(await terminalOutput("last"))?.[1])
  await expect.poll(shellPid).toBeGreaterThan(0)
  const pids = [gh.calls("auth")[0]?.pid, await shellPid()]
  // Both must be seen running first; otherwise the final check would pass for processes that never
  // started.
  expect(pids.map(isRunning)).toEqual([true, true])

  // The timer lets `evaluate` return before the window goes; closing directly could cut the call
  // off.
  if (hasAppWindow) await it.app.page.evaluate(() => void setTimeout(() => veltoDesktop.closeWindow()))
  else await it.app.page.close()
  await expect.poll(() => pids.map(isRunning)).toEqual([false, false])
})
